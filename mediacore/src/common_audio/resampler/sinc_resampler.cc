#include "common_audio/resampler/sinc_resampler.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "common_audio/vec8.h"

namespace VoctaRTC {
namespace {

constexpr int kHalfKernel = SincResampler::kKernelSize / 2;

// Where in the input the outputs of one block are taken.
struct Interpolation {
  const float* input;
  const float* kernels;
  int phases;         // kernels for each input sample, of which outputs use one; 0: they lie between two
  double index;       // of the first output
  double last_index;  // as far as the input reaches
  double ratio;
};

using Vec4 = float __attribute__((vector_size(16)));

// The two functions below multiply the input around `index` with the kernel for it and leave eight partial
// sums. This one takes a value between those of the two nearest kernels.
VRTC_INLINE void ConvolveBetweenKernels(const Interpolation& at, double index, Vec8& sums) {
  const int source = static_cast<int>(index);
  const double row = (index - source) * SincResampler::kKernelOffsetCount;
  const int lower_row = static_cast<int>(row);
  const float fraction = static_cast<float>(row - lower_row);

  const float* const input = at.input + source;
  const float* const lower = at.kernels + lower_row * SincResampler::kKernelSize;
  const float* const upper = lower + SincResampler::kKernelSize;
  Vec8 lower_sum = {};
  Vec8 upper_sum = {};
  for (int tap = 0; tap < SincResampler::kKernelSize; tap += 8) {
    const Vec8 samples = Load<Vec8>(input + tap);
    lower_sum += samples * Load<Vec8>(lower + tap);
    upper_sum += samples * Load<Vec8>(upper + tap);
  }
  sums = lower_sum + fraction * (upper_sum - lower_sum);
}

// This one is for an index that is a whole number of phases, but for its rounding.
VRTC_INLINE void ConvolveAtPhase(const Interpolation& at, double index, Vec8& sums) {
  const int source = static_cast<int>(index + 0.5 / at.phases);
  const int phase = static_cast<int>((index - source) * at.phases + 0.5);
  const float* const input = at.input + source;
  const float* const kernel = at.kernels + phase * SincResampler::kKernelSize;
  sums = Vec8{};
  for (int tap = 0; tap < SincResampler::kKernelSize; tap += 8) {
    sums += Load<Vec8>(input + tap) * Load<Vec8>(kernel + tap);
  }
}

VRTC_INLINE Vec4 AddHalves(const Vec8& v) {
  return __builtin_shufflevector(v, v, 0, 1, 2, 3) + __builtin_shufflevector(v, v, 4, 5, 6, 7);
}

// The total of each of four vectors.
VRTC_INLINE Vec4 Totals(const Vec8 (&v)[4]) {
  const Vec4 a = AddHalves(v[0]), b = AddHalves(v[1]), c = AddHalves(v[2]), d = AddHalves(v[3]);
  const Vec4 ab = __builtin_shufflevector(a, b, 0, 4, 1, 5) + __builtin_shufflevector(a, b, 2, 6, 3, 7);
  const Vec4 cd = __builtin_shufflevector(c, d, 0, 4, 1, 5) + __builtin_shufflevector(c, d, 2, 6, 3, 7);
  return __builtin_shufflevector(ab, cd, 0, 1, 4, 5) + __builtin_shufflevector(ab, cd, 2, 3, 6, 7);
}

// Four outputs at a time; what the last four have too many is dropped. `at` is a copy, so that the compiler
// knows that no output changes it.
template <auto kConvolve>
VRTC_INLINE void InterpolateLoop(Interpolation at, int count, float* out) {
  for (int i = 0; i < count; i += 4) {
    Vec8 sums[4];
    for (int k = 0; k < 4; ++k)
      kConvolve(at, std::min(at.index + (i + k) * at.ratio, at.last_index), sums[k]);
    const Vec4 outputs = Totals(sums);
    if (i + 4 <= count) {
      Store(out + i, outputs);
    } else {
      for (int k = 0; i + k < count; ++k) out[i + k] = outputs[k];
    }
  }
}

VRTC_INLINE void InterpolateAny(const Interpolation& at, int count, float* out) {
  if (at.phases > 0) {
    InterpolateLoop<ConvolveAtPhase>(at, count, out);
  } else {
    InterpolateLoop<ConvolveBetweenKernels>(at, count, out);
  }
}

void InterpolatePlain(const Interpolation& at, int count, float* out) { InterpolateAny(at, count, out); }

[[gnu::target("avx2,fma")]] void InterpolateAvx2(const Interpolation& at, int count, float* out) {
  InterpolateAny(at, count, out);
}

void Interpolate(const Interpolation& at, int count, float* out) {
  static const auto best = HasAvx2() ? InterpolateAvx2 : InterpolatePlain;
  best(at, count, out);
}

}  // namespace

SincResampler::SincResampler(double ratio, int request_frames, SincResamplerCallback* callback)
    : ratio_(ratio),
      callback_(callback),
      request_frames_(request_frames),
      input_buffer_(request_frames + kKernelSize),
      r1_(input_buffer_.data()),
      r2_(r1_ + kHalfKernel) {
  Flush();
  BuildWindowAndArguments();
  BuildKernels();
  BuildPhases();
}

void SincResampler::BuildWindowAndArguments() {
  constexpr double kPi = std::numbers::pi;
  for (int offset = 0; offset <= kKernelOffsetCount; ++offset) {
    const double shift = static_cast<double>(offset) / kKernelOffsetCount;
    for (int tap = 0; tap < kKernelSize; ++tap) {
      const int at = offset * kKernelSize + tap;
      sinc_arguments_[at] = static_cast<float>(kPi * (tap - kHalfKernel - shift));
      const double x = (tap - shift) / kKernelSize;
      window_[at] =
          static_cast<float>(0.42 - 0.5 * std::cos(2 * kPi * x) + 0.08 * std::cos(4 * kPi * x));  // Blackman
    }
  }
}

void SincResampler::BuildKernels() {
  // The cut-off lies a little below the lower of the two Nyquist frequencies, to leave room for the slope.
  const double scale = 0.9 / std::max(ratio_, 1.0);
  for (int i = 0; i < kKernelStorageSize; ++i) {
    const double x = sinc_arguments_[i];
    kernels_[i] = static_cast<float>(window_[i] * (x == 0 ? scale : std::sin(scale * x) / x));
  }
}

void SincResampler::BuildPhases() {
  phases_ = 0;
  phase_kernels_.reset();
  if (virtual_index_ != 0) return;  // what follows wouldn't be whole phases

  constexpr int kMaxPhases = 480;
  const auto is_whole = [](double value) { return std::abs(value - std::round(value)) < 1e-9; };
  int phases = 1;
  while (phases <= kMaxPhases && !is_whole(phases * ratio_)) ++phases;
  if (phases > kMaxPhases) return;

  phases_ = phases;
  phase_kernels_ = MakeAligned<float>(phases * kKernelSize, sizeof(Vec8));
  for (int phase = 0; phase < phases; ++phase) {
    const int row = phase * kKernelOffsetCount / phases;
    const float fraction =
        static_cast<float>(phase * kKernelOffsetCount % phases) / static_cast<float>(phases);
    const float* const lower = &kernels_[row * kKernelSize];
    for (int tap = 0; tap < kKernelSize; ++tap) {
      phase_kernels_[phase * kKernelSize + tap] = std::lerp(lower[tap], lower[tap + kKernelSize], fraction);
    }
  }
}

void SincResampler::SetRatio(double ratio) {
  if (std::abs(ratio - ratio_) < std::numeric_limits<double>::epsilon()) return;
  ratio_ = ratio;
  BuildKernels();
  BuildPhases();
}

void SincResampler::Flush() {
  virtual_index_ = 0;
  primed_ = false;
  std::ranges::fill(input_buffer_, 0.0f);
  LoadAt(r2_);
}

void SincResampler::LoadAt(float* r0) {
  r0_ = r0;
  r3_ = r0 + request_frames_ - kKernelSize;
  const float* const r4 = r0 + request_frames_ - kHalfKernel;
  block_size_ = static_cast<int>(r4 - r2_);
}

int SincResampler::ChunkSize() const { return static_cast<int>(block_size_ / ratio_); }

void SincResampler::Resample(int frames, float* destination) {
  if (frames > 0 && !primed_) {
    callback_->Run(request_frames_, r0_);
    primed_ = true;
  }
  while (frames > 0) {
    const int until_end = static_cast<int>(std::ceil((block_size_ - virtual_index_) / ratio_));
    const int count = std::clamp(until_end, 0, frames);
    const float* const kernels = phases_ > 0 ? phase_kernels_.get() : kernels_.data();
    Interpolate({r1_, kernels, phases_, virtual_index_, static_cast<double>(block_size_), ratio_}, count,
                destination);
    virtual_index_ += count * ratio_;
    destination += count;
    frames -= count;
    if (frames == 0) return;

    virtual_index_ -= block_size_;
    std::copy_n(r3_, kKernelSize, r1_);
    if (r0_ == r2_) LoadAt(r1_ + kKernelSize);
    callback_->Run(request_frames_, r0_);
  }
}

}  // namespace VoctaRTC
