#include "voice_engine/files/looping_file.h"

#include <algorithm>

#include "common_audio/resampler/simple_resampler.h"

namespace VoctaRTC {

std::unique_ptr<LoopingFile> LoopingFile::Open(const char* path) {
  auto file = std::make_unique<LoopingFile>();
  if (!file->reader_.AudioFileOpen(path) || file->reader_.AudioFileChannels() > 2) return nullptr;
  file->block_.resize(file->reader_.AudioFile10msSize());
  return file;
}

bool LoopingFile::Read(int sample_rate_hz, int channels, int16_t* samples) {
  std::ranges::fill(block_, 0);  // the file may be empty
  reader_.AudioFileReadLooped(block_.data());
  const int file_hz = reader_.AudioFileSampleRate();
  return Simple_Resampler::ProcessResample(block_.data(), file_hz / 100,
                                           static_cast<int8_t>(reader_.AudioFileChannels()), file_hz, samples,
                                           0, static_cast<int8_t>(channels), sample_rate_hz, resampler_) > 0;
}

}  // namespace VoctaRTC
