#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "common_audio/audio_file/audio_file_writer_g7221c.h"
#include "common_audio/audio_frame.h"
#include "common_audio/resampler/push_resampler.h"

namespace VoctaRTC {

// Records up to 10 s of the microphone and writes them levelled, as G.722.1 Annex C at 32 kHz.
class IntroRecorder {
 public:
  explicit IntroRecorder(const G7221cCodec* codec) : writer_(codec) {}

  // Returns -1 when the file can't be written.
  int Start(const char* path);
  void Stop();
  bool is_active() const { return is_active_; }

  // Sound beyond the 10 s is dropped. Returns false when it can't be converted.
  bool Add(const AudioFrame& frame);

 private:
  AudioFileWriterG7221c writer_;
  bool is_active_ = false;
  std::vector<int16_t> samples_;
  std::unique_ptr<PushResampler> resampler_;
};

}  // namespace VoctaRTC
