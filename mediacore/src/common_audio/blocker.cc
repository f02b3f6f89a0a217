#include "common_audio/blocker.h"

#include <numeric>

#include "system_wrappers/logging/checks.h"

namespace VoctaRTC {

Blocker::Blocker(size_t chunk_size, size_t block_size, size_t num_input_channels, size_t num_output_channels,
                 const float* window, size_t shift_amount, BlockerCallback* callback)
    : chunk_size_(chunk_size),
      block_size_(block_size),
      num_input_channels_(num_input_channels),
      num_output_channels_(num_output_channels),
      initial_delay_(block_size - std::gcd(chunk_size, shift_amount)),
      input_buffer_(num_input_channels, chunk_size + initial_delay_),
      input_block_(block_size, num_input_channels),
      output_block_(block_size, num_output_channels),
      window_(window, window + block_size),
      shift_amount_(shift_amount),
      callback_(callback) {
  VRTC_CHECK_LE(num_output_channels_, num_input_channels_);
  VRTC_CHECK_LE(shift_amount_, block_size_);
  input_buffer_.MoveReadPositionBackward(initial_delay_);
}

void Blocker::ProcessChunk(const float* const* input, size_t chunk_size, size_t num_input_channels,
                           size_t num_output_channels, float* const* output) {
  VRTC_CHECK_EQ(chunk_size, chunk_size_);
  VRTC_CHECK_EQ(num_input_channels, num_input_channels_);
  VRTC_CHECK_EQ(num_output_channels, num_output_channels_);

  input_buffer_.Write(input, num_input_channels, chunk_size);
  size_t first = frame_offset_;
  for (; first < chunk_size_; first += shift_amount_) {
    input_buffer_.Read(input_block_.channels(), num_input_channels, block_size_);
    input_buffer_.MoveReadPositionBackward(block_size_ - shift_amount_);
    ApplyWindow();
    callback_->ProcessBlock(input_block_.channels(), block_size_, num_input_channels_, num_output_channels_,
                            output_block_.channels());
  }
  frame_offset_ = first - chunk_size_;
}

void Blocker::ApplyWindow() {
  for (size_t channel = 0; channel < num_input_channels_; ++channel) {
    float* const samples = input_block_.channels()[channel];
    for (size_t i = 0; i < block_size_; ++i) samples[i] *= window_[i];
  }
}

}  // namespace VoctaRTC
