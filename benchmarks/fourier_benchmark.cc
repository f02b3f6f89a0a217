// RealFourier beside FFTW in single precision, which has measured its best plan before the clock starts.
#include <benchmark/benchmark.h>
#include <fftw3.h>

#include <complex>

#include "benchmarks/comparison.h"
#include "common_audio/real_fourier.h"

namespace {

using VoctaRTC::RealFourier;

class Ours {
 public:
  explicit Ours(int order) : transform_(RealFourier::Create(order)) {}
  void Forward(float* samples, std::complex<float>* bins) { transform_->Forward(samples, bins); }
  void Inverse(std::complex<float>* bins, float* samples) { transform_->Inverse(bins, samples); }

 private:
  const std::unique_ptr<RealFourier> transform_;
};

class Fftw {
 public:
  explicit Fftw(int order) : length_(1 << order) {
    const auto samples = RealFourier::AllocRealBuffer(length_);
    const auto bins = RealFourier::AllocCplxBuffer(length_ / 2 + 1);
    forward_ = fftwf_plan_dft_r2c_1d(length_, samples.get(), Bins(bins.get()), FFTW_MEASURE);
    inverse_ = fftwf_plan_dft_c2r_1d(length_, Bins(bins.get()), samples.get(), FFTW_MEASURE);
  }
  ~Fftw() {
    fftwf_destroy_plan(forward_);
    fftwf_destroy_plan(inverse_);
  }
  void Forward(float* samples, std::complex<float>* bins) {
    fftwf_execute_dft_r2c(forward_, samples, Bins(bins));
  }
  // Scaled, as ours is.
  void Inverse(std::complex<float>* bins, float* samples) {
    fftwf_execute_dft_c2r(inverse_, Bins(bins), samples);
    const float scale = 1.0f / static_cast<float>(length_);
    for (int i = 0; i < length_; ++i) samples[i] *= scale;
  }

 private:
  static fftwf_complex* Bins(std::complex<float>* bins) { return reinterpret_cast<fftwf_complex*>(bins); }

  const int length_;
  fftwf_plan forward_;
  fftwf_plan inverse_;
};

template <typename Transform>
void Run(benchmark::State& state, bool inverse) {
  const int length = static_cast<int>(state.range(0));
  Transform transform(RealFourier::FftOrder(length));
  const auto samples = RealFourier::AllocRealBuffer(length);
  const auto bins = RealFourier::AllocCplxBuffer(length / 2 + 1);
  for (int i = 0; i < length; ++i) samples[i] = static_cast<float>(i % 17 - 8);
  transform.Forward(samples.get(), bins.get());
  for (auto _ : state) {
    if (inverse) {
      transform.Inverse(bins.get(), samples.get());
    } else {
      transform.Forward(samples.get(), bins.get());
    }
    benchmark::ClobberMemory();
  }
}

template <typename Transform>
void Forward(benchmark::State& state) {
  Run<Transform>(state, false);
}
template <typename Transform>
void Inverse(benchmark::State& state) {
  Run<Transform>(state, true);
}

BENCHMARK(Forward<Ours>)->RangeMultiplier(2)->Range(128, 1024);
BENCHMARK(Forward<Fftw>)->RangeMultiplier(2)->Range(128, 1024);
BENCHMARK(Inverse<Ours>)->RangeMultiplier(2)->Range(128, 1024);
BENCHMARK(Inverse<Fftw>)->RangeMultiplier(2)->Range(128, 1024);

using namespace comparison;
const Rows kRows = {
    {"Fourier transform, forward, 128 points / FFTW", "Forward<Ours>/128", "Forward<Fftw>/128", AtMost(1.5)},
    {"Fourier transform, forward, 1024 points / FFTW", "Forward<Ours>/1024", "Forward<Fftw>/1024",
     AtMost(1.5)},
    {"Fourier transform, inverse, 128 points / FFTW", "Inverse<Ours>/128", "Inverse<Fftw>/128", AtMost(1.5)},
    {"Fourier transform, inverse, 1024 points / FFTW", "Inverse<Ours>/1024", "Inverse<Fftw>/1024",
     AtMost(1.5)},
};

}  // namespace
