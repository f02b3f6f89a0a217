#pragma once

#include <cstddef>
#include <memory>
#include <vector>

#include "common_audio/ring_buffer.h"

namespace VoctaRTC {

// A ring buffer for planar float audio of several channels. Asking for more frames than there are, or writing
// more than fit, is a programming error and stops the process.
class AudioRingBuffer {
 public:
  AudioRingBuffer(size_t channels, size_t max_frames);

  void Write(const float* const* data, size_t channels, size_t frames);
  void Read(float* const* data, size_t channels, size_t frames);

  size_t ReadFramesAvailable() const;
  size_t WriteFramesAvailable() const;

  void MoveReadPositionForward(size_t frames);
  void MoveReadPositionBackward(size_t frames);

 private:
  struct Free {
    void operator()(RingBuffer* buffer) const { Vrtc_FreeBuffer(buffer); }
  };

  void MoveReadPosition(int frames);

  std::vector<std::unique_ptr<RingBuffer, Free>> buffers_;
};

}  // namespace VoctaRTC
