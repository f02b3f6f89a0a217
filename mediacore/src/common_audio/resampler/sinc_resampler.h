#pragma once

#include <array>
#include <vector>

#include "system_wrappers/containers/aligned_malloc.h"

namespace VoctaRTC {

class SincResamplerCallback {
 public:
  virtual ~SincResamplerCallback() = default;
  // Writes exactly `frames` input samples.
  virtual void Run(int frames, float* destination) = 0;
};

// Resamples a float stream by any ratio with a windowed sinc of 32 taps, kept at 33 sub-sample offsets
// between which it interpolates. Input is pulled through the callback in blocks of `request_frames`.
//
// The input buffer, where r1 is its start and r2 half a kernel further:
//
//   |----------------|----------------------------------------|----------------|
//   r1               r2                                       r3               r4 (+ half a kernel)
//
// Each output is centred on a point between r2 and r4. At r4 the last kernel's worth of input, from r3 on,
// moves to r1 and the callback fills the rest, from r0 on. The first load starts at r2, after half a kernel
// of silence; all later ones a whole kernel after r1.
class SincResampler {
 public:
  static constexpr int kKernelSize = 32;
  static constexpr int kKernelOffsetCount = 32;
  static constexpr int kKernelStorageSize = kKernelSize * (kKernelOffsetCount + 1);

  // `ratio` is the input rate over the output rate; `request_frames` is at least kKernelSize. The callback
  // must outlive the resampler.
  SincResampler(double ratio, int request_frames, SincResamplerCallback* callback);

  void Resample(int frames, float* destination);

  // The number of outputs that one callback's input yields.
  int ChunkSize() const;

  void SetRatio(double ratio);

  // Forgets all input.
  void Flush();

 private:
  using KernelTable = std::array<float, kKernelStorageSize>;

  void BuildWindowAndArguments();
  void BuildKernels();
  void BuildPhases();
  void LoadAt(float* r0);

  double ratio_;
  double virtual_index_ = 0;  // of the next output, in input samples from r2
  bool primed_ = false;
  SincResamplerCallback* const callback_;
  const int request_frames_;
  int block_size_ = 0;  // from r2 to r4
  alignas(32) KernelTable kernels_;
  KernelTable sinc_arguments_;
  KernelTable window_;
  // At a ratio of small numbers the outputs fall on a few places between two inputs, which get kernels of
  // their own.
  int phases_ = 0;
  AlignedPtr<float> phase_kernels_;
  std::vector<float> input_buffer_;
  float* const r1_;
  float* const r2_;
  float* r0_ = nullptr;
  float* r3_ = nullptr;
};

}  // namespace VoctaRTC
