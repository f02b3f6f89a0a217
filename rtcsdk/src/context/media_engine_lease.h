#pragma once

namespace vocta::rtc {

class IRtcEngineEx;

// Holds the media engine for an object of the application's. A lease is made on any thread but the engine's,
// for which it waits, and ends before the engine.
class MediaEngineLease {
 public:
  explicit MediaEngineLease(IRtcEngineEx& engine);
  MediaEngineLease(const MediaEngineLease&) = delete;
  MediaEngineLease& operator=(const MediaEngineLease&) = delete;
  ~MediaEngineLease();

  // Returns 0 while the media engine is held.
  int error() const { return m_error; }

 private:
  IRtcEngineEx& m_engine;
  const int m_error;
};

}  // namespace vocta::rtc
