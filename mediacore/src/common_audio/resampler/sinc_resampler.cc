#include "common_audio/resampler/sinc_resampler.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <numbers>

// The vectors stay inside this file, so it doesn't matter how they would be passed.
#pragma clang diagnostic ignored "-Wpsabi"

namespace VoctaRTC {
namespace {

constexpr int kHalfKernel = SincResampler::kKernelSize / 2;

// What lies between two input blocks, and where in it the outputs are taken.
struct Interpolation {
  const float* input;
  const float* kernels;
  double index;
  double last_index;
  double ratio;
};

using Vec = float __attribute__((vector_size(32)));

[[gnu::always_inline]] inline Vec Load(const float* data) {
  Vec result;
  memcpy(&result, data, sizeof(result));
  return result;
}

[[gnu::always_inline]] inline float Sum(const Vec& v) {
  const auto four = __builtin_shufflevector(v, v, 0, 1, 2, 3) + __builtin_shufflevector(v, v, 4, 5, 6, 7);
  const auto two = four + __builtin_shufflevector(four, four, 2, 3, 2, 3);
  return two[0] + two[1];
}

// Writes `count` outputs and returns the index of the next one.
[[gnu::always_inline]] inline double InterpolateLoop(const Interpolation& at, int count, float* out) {
  double index = at.index;
  for (int i = 0; i < count; ++i) {
    index = std::min(index, at.last_index);
    const int source = static_cast<int>(index);
    const double row = (index - source) * SincResampler::kKernelOffsetCount;
    const int lower_row = static_cast<int>(row);
    const float fraction = static_cast<float>(row - lower_row);

    const float* const input = at.input + source;
    const float* const lower = at.kernels + lower_row * SincResampler::kKernelSize;
    const float* const upper = lower + SincResampler::kKernelSize;
    Vec lower_sum = {};
    Vec upper_sum = {};
    for (int tap = 0; tap < SincResampler::kKernelSize; tap += 8) {
      const Vec samples = Load(input + tap);
      lower_sum += samples * Load(lower + tap);
      upper_sum += samples * Load(upper + tap);
    }
    out[i] = Sum(lower_sum + fraction * (upper_sum - lower_sum));
    index += at.ratio;
  }
  return index;
}

double InterpolatePlain(const Interpolation& at, int count, float* out) { return InterpolateLoop(at, count, out); }

[[gnu::target("avx2,fma")]] double InterpolateAvx2(const Interpolation& at, int count, float* out) {
  return InterpolateLoop(at, count, out);
}

double Interpolate(const Interpolation& at, int count, float* out) {
  static const auto best =
      __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma") ? InterpolateAvx2 : InterpolatePlain;
  return best(at, count, out);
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
}

void SincResampler::BuildWindowAndArguments() {
  constexpr double kPi = std::numbers::pi;
  for (int offset = 0; offset <= kKernelOffsetCount; ++offset) {
    const double shift = static_cast<double>(offset) / kKernelOffsetCount;
    for (int tap = 0; tap < kKernelSize; ++tap) {
      const int at = offset * kKernelSize + tap;
      sinc_arguments_[at] = static_cast<float>(kPi * (tap - kHalfKernel - shift));
      const double x = (tap - shift) / kKernelSize;
      window_[at] = static_cast<float>(0.42 - 0.5 * std::cos(2 * kPi * x) + 0.08 * std::cos(4 * kPi * x));  // Blackman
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

void SincResampler::SetRatio(double ratio) {
  if (std::abs(ratio - ratio_) < std::numeric_limits<double>::epsilon()) return;
  ratio_ = ratio;
  BuildKernels();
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
    virtual_index_ =
        Interpolate({r1_, kernels_.data(), virtual_index_, static_cast<double>(block_size_), ratio_}, count, destination);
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
