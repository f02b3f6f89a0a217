#include "common_audio/audio_file/audio_file_pcm_buffer.h"

#include <algorithm>

namespace VoctaRTC {

constexpr int kSpareSamples = 960;  // added when the buffer grows

AudioFilePCMBuffer::AudioFilePCMBuffer(unsigned capacity) : buffer_(capacity) {}

void AudioFilePCMBuffer::Push(const int16_t* samples, int count) {
  std::copy_n(buffer_.begin() + read_offset_, held_, buffer_.begin());
  read_offset_ = 0;
  if (held_ + count > capacity()) buffer_.resize(held_ + count + kSpareSamples);
  std::copy_n(samples, count, buffer_.begin() + held_);
  held_ += count;
}

void AudioFilePCMBuffer::Pop(int16_t* out, int count) {
  std::copy_n(buffer_.begin() + read_offset_, std::min(count, held_), out);
  Discard(count);
}

void AudioFilePCMBuffer::Discard(int count) {
  const int discarded = std::min(count, held_);
  read_offset_ += discarded;
  held_ -= discarded;
}

void AudioFilePCMBuffer::Reset() {
  held_ = 0;
  read_offset_ = 0;
}

bool AudioFilePCMBuffer::dataAvailable(unsigned count) const { return static_cast<unsigned>(held_) >= count; }

}  // namespace VoctaRTC
