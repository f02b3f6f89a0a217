#include "common_audio/audio_ring_buffer.h"

#include "system_wrappers/logging/checks.h"

namespace VoctaRTC {

AudioRingBuffer::AudioRingBuffer(size_t channels, size_t max_frames) {
  for (size_t i = 0; i < channels; ++i) {
    buffers_.emplace_back(Vrtc_CreateBuffer(max_frames, sizeof(float)));
    Vrtc_InitBuffer(buffers_.back().get());
  }
}

void AudioRingBuffer::Write(const float* const* data, size_t channels, size_t frames) {
  VRTC_CHECK_EQ(buffers_.size(), channels);
  for (size_t i = 0; i < channels; ++i) {
    const size_t written = Vrtc_WriteBuffer(buffers_[i].get(), data[i], frames);
    VRTC_CHECK_EQ(written, frames);
  }
}

void AudioRingBuffer::Read(float* const* data, size_t channels, size_t frames) {
  VRTC_CHECK_EQ(buffers_.size(), channels);
  for (size_t i = 0; i < channels; ++i) {
    const size_t read = Vrtc_ReadBuffer(buffers_[i].get(), nullptr, data[i], frames);
    VRTC_CHECK_EQ(read, frames);
  }
}

size_t AudioRingBuffer::ReadFramesAvailable() const { return Vrtc_available_read(buffers_[0].get()); }
size_t AudioRingBuffer::WriteFramesAvailable() const { return Vrtc_available_write(buffers_[0].get()); }

void AudioRingBuffer::MoveReadPositionForward(size_t frames) { MoveReadPosition(static_cast<int>(frames)); }
void AudioRingBuffer::MoveReadPositionBackward(size_t frames) { MoveReadPosition(-static_cast<int>(frames)); }

void AudioRingBuffer::MoveReadPosition(int frames) {
  for (const auto& buffer : buffers_) {
    const int moved = Vrtc_MoveReadPtr(buffer.get(), frames);
    VRTC_CHECK_EQ(moved, frames);
  }
}

}  // namespace VoctaRTC
