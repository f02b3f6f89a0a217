#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "common_audio/audio_frame.h"
#include "common_audio/resampler/push_resampler.h"
#include "modules/audio_processing/audio_processing.h"

namespace VoctaRTC {

// Carries a file's sound from the playing thread into the captured frames, one packet into each. Not
// thread-safe.
class FileMix {
 public:
  FileMix();

  // Returns 0 or an ApmError. The mode counts for all packets that wait.
  int Push(const int16_t* samples, int samples_per_channel, int channels, int sample_rate_hz,
           FileMixMode mode);
  // With a stereo codec, a stereo packet makes a mono frame stereo.
  void Apply(AudioFrame& frame, bool stereo_codec);

 private:
  struct AudioPacket {
    int64_t pushed_ms;
    int samples_per_channel;
    int num_channels;
    int sample_rate_hz;
    std::array<int16_t, 960> data;  // 10 ms of stereo at 48 kHz
  };

  // The packet is valid until the next Push.
  const AudioPacket& TakeOldest();

  std::vector<AudioPacket> ring_;
  size_t oldest_ = 0;
  size_t queued_ = 0;
  bool started_ = false;
  int64_t last_in_time_ms_ = 0;
  FileMixMode mode_ = kFileReplaces;
  PushResampler resampler_;
  std::array<int16_t, AudioFrame::kMaxSamples> converted_ = {};
};

}  // namespace VoctaRTC
