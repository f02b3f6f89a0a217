#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "common_audio/audio_file/audio_file_reader_mac.h"
#include "common_audio/resampler/push_resampler.h"

namespace VoctaRTC {

// An audio file, mono or stereo, that plays again and again, in whatever format is asked for.
class LoopingFile {
 public:
  // Returns null when it can't be read.
  static std::unique_ptr<LoopingFile> Open(const char* path);

  void Rewind() { reader_.AudioFileRewind(); }
  // Writes the next 10 ms to `samples`, which has room for AudioFrame::kMaxSamples. Returns false when they
  // can't be converted.
  bool Read(int sample_rate_hz, int channels, int16_t* samples);

 private:
  AudioFileReaderMac reader_;
  PushResampler resampler_;
  std::vector<int16_t> block_;
};

}  // namespace VoctaRTC
