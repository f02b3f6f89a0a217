#pragma once

#include <complex>
#include <cstddef>
#include <memory>

#include "common_audio/blocker.h"
#include "common_audio/real_fourier.h"
#include "system_wrappers/containers/aligned_array.h"

namespace VoctaRTC {

// Hands the spectra of overlapping, windowed blocks of a stream to a callback. For analysis: nothing is
// transformed back, and ProcessChunk leaves `out_chunk` alone.
class LappedTransform {
 public:
  class Callback {
   public:
    virtual ~Callback() = default;
    virtual void ProcessAudioBlock(const std::complex<float>* const* in, size_t num_in_channels,
                                   size_t frames, size_t num_out_channels,
                                   std::complex<float>* const* out) = 0;
  };

  // `window` has `block_length` values, a power of two. The callback must outlive the transform.
  LappedTransform(size_t num_in_channels, size_t num_out_channels, size_t chunk_length, const float* window,
                  size_t block_length, size_t shift_amount, Callback* callback);

  void ProcessChunk(const float* const* in_chunk, float* const* out_chunk);

 private:
  class BlockThunk : public BlockerCallback {
   public:
    explicit BlockThunk(LappedTransform* parent) : parent_(parent) {}
    void ProcessBlock(const float* const* input, size_t num_frames, size_t num_input_channels,
                      size_t num_output_channels, float* const* output) override;

   private:
    LappedTransform* const parent_;
  };

  BlockThunk blocker_callback_;
  const size_t num_in_channels_;
  const size_t num_out_channels_;
  const size_t block_length_;
  const size_t chunk_length_;
  Callback* const block_processor_;
  Blocker blocker_;
  const std::unique_ptr<RealFourier> fft_;
  const size_t cplx_length_;
  AlignedArray<std::complex<float>> cplx_pre_;
  AlignedArray<std::complex<float>> cplx_post_;
};

}  // namespace VoctaRTC
