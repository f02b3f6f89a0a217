#pragma once

namespace vocta::media {

// Chooses, in calls with many participants, whose picture is received large. The media engine tells it how
// far it is.
class GroupConfStreaming {
 public:
  virtual ~GroupConfStreaming() = default;
  // Only before there is a voice or video engine.
  virtual void enableLargeGroupCall(bool enable) = 0;
  virtual void videoEngineWillStart() = 0;
  virtual void engineStarted() = 0;
  virtual void willTerminate() = 0;
};

}  // namespace vocta::media
