#pragma once

#include <cstddef>
#include <vector>

#include "common_audio/audio_ring_buffer.h"
#include "common_audio/channel_buffer.h"

namespace VoctaRTC {

class BlockerCallback {
 public:
  virtual ~BlockerCallback() = default;
  virtual void ProcessBlock(const float* const* input, size_t num_frames, size_t num_input_channels,
                            size_t num_output_channels, float* const* output) = 0;
};

// Cuts a stream of equal chunks into windowed blocks, one every `shift_amount` frames, and hands them to the
// callback. The first blocks begin with silence, so that every chunk completes at least one block whenever
// shift_amount <= chunk_size.
//
// This is for analysis: what the callback writes to its output is dropped, and ProcessChunk leaves `output`
// alone.
class Blocker {
 public:
  // Copies `block_size` values of `window`. The callback must outlive the blocker.
  Blocker(size_t chunk_size, size_t block_size, size_t num_input_channels, size_t num_output_channels,
          const float* window, size_t shift_amount, BlockerCallback* callback);

  void ProcessChunk(const float* const* input, size_t chunk_size, size_t num_input_channels,
                    size_t num_output_channels, float* const* output);

  size_t initial_delay() const { return initial_delay_; }

 private:
  void ApplyWindow();

  const size_t chunk_size_;
  const size_t block_size_;
  const size_t num_input_channels_;
  const size_t num_output_channels_;
  const size_t initial_delay_;
  size_t frame_offset_ = 0;  // of the next block in the current chunk
  AudioRingBuffer input_buffer_;
  ChannelBuffer<float> input_block_;
  ChannelBuffer<float> output_block_;
  const std::vector<float> window_;
  const size_t shift_amount_;
  BlockerCallback* const callback_;
};

}  // namespace VoctaRTC
