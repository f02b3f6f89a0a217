/*
 * Runs a stream through a Blocker and a real Fourier transform, channel by channel. ProcessChunk
 * feeds the blocker, which calls back into BlockThunk for the blocks it cuts. The thunk fills one
 * row of `cplx_pre_` for each input channel and then passes all rows to the user's callback in a
 * single call, on the same stack.
 */
#include "common_audio/lapped_transform.h"

#include "system_wrappers/logging/checks.h"

namespace VoctaRTC {

// `fft_` must be ready before `cplx_length_`, which asks it for its order and then sizes the rows
// of both arrays: a block of 128 gives order 7 and 65 bins.
LappedTransform::LappedTransform(size_t num_in_channels, size_t num_out_channels, size_t chunk_length,
                                 const float* window, size_t block_length, size_t shift_amount,
                                 Callback* callback)
    : blocker_callback_(this),
      num_in_channels_(num_in_channels),
      num_out_channels_(num_out_channels),
      block_length_(block_length),
      chunk_length_(chunk_length),
      block_processor_(callback),
      blocker_(chunk_length, block_length, num_in_channels, num_out_channels, window, shift_amount,
               &blocker_callback_),
      fft_(RealFourier::Create(RealFourier::FftOrder(block_length))),
      cplx_length_(RealFourier::ComplexLength(fft_->order())),
      cplx_pre_(static_cast<int32_t>(num_in_channels), cplx_length_, RealFourier::kFftBufferAlignment),
      cplx_post_(static_cast<int32_t>(num_out_channels), cplx_length_, RealFourier::kFftBufferAlignment) {
  VRTC_CHECK(num_in_channels_ > 0 && num_out_channels_ > 0);
  VRTC_CHECK_GT(block_length_, 0u);
  VRTC_CHECK_GT(chunk_length_, 0u);
  VRTC_CHECK(block_processor_);
  // FftOrder rounds up, so a block of 100 would get a transform of 128 values that reads 28 past
  // its end. 100 & 99 is 96, which stops it here.
  VRTC_CHECK_EQ(0u, block_length_ & (block_length_ - 1));  // a power of two
}

void LappedTransform::ProcessChunk(const float* const* in_chunk, float* const* out_chunk) {
  blocker_.ProcessChunk(in_chunk, chunk_length_, num_in_channels_, num_out_channels_, out_chunk);
}

void LappedTransform::BlockThunk::ProcessBlock(const float* const* input, size_t num_frames,
                                               size_t num_input_channels, size_t num_output_channels,
                                               float* const* output) {
  VRTC_CHECK_EQ(num_input_channels, parent_->num_in_channels_);
  VRTC_CHECK_EQ(num_output_channels, parent_->num_out_channels_);
  VRTC_CHECK_EQ(parent_->block_length_, num_frames);

  for (size_t i = 0; i < num_input_channels; ++i) {
    parent_->fft_->Forward(input[i], parent_->cplx_pre_.Row(static_cast<int32_t>(i)));
  }
  // `cplx_post_` is not cleared between blocks here, and what the callback writes there does not
  // reach `output`.
  parent_->block_processor_->ProcessAudioBlock(parent_->cplx_pre_.Array(), num_input_channels,
                                               parent_->cplx_length_, num_output_channels,
                                               parent_->cplx_post_.Array());
}

}  // namespace VoctaRTC
