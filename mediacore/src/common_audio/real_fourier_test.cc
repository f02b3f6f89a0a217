#include "common_audio/real_fourier.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>
#include <vector>

#include "common_audio/real_dft.h"

namespace VoctaRTC {
namespace {

std::vector<float> Noise(size_t length) {
  std::mt19937 random(static_cast<unsigned>(length));
  std::normal_distribution<float> normal;
  std::vector<float> samples(length);
  for (float& sample : samples) sample = normal(random);
  return samples;
}

// Straight from the definition.
std::complex<double> Bin(const std::vector<float>& samples, size_t k) {
  std::complex<double> sum;
  for (size_t t = 0; t < samples.size(); ++t) {
    const double turns = static_cast<double>(k * t % samples.size()) / static_cast<double>(samples.size());
    sum += std::polar<double>(1, -2 * std::numbers::pi * turns) * static_cast<double>(samples[t]);
  }
  return sum;
}

TEST(RealFourier, MatchesTheDefinitionAtEveryLength) {
  for (int order = 1; order <= 12; ++order) {
    const size_t length = RealFourier::FftLength(order);
    const double tolerance = 1e-6 * std::sqrt(length);
    const auto samples = Noise(length);
    const auto transform = RealFourier::Create(order);
    std::vector<std::complex<float>> bins(RealFourier::ComplexLength(order));
    transform->Forward(samples.data(), bins.data());

    std::vector<float> packed = samples;
    Vrtc_rdft(length, 1, packed.data(), nullptr, nullptr);
    for (size_t k = 0; k < bins.size(); ++k) {
      const std::complex<double> expected = Bin(samples, k);
      ASSERT_LT(std::abs(expected - std::complex<double>(bins[k])), tolerance) << length << " " << k;
      if (k == 0) {
        ASSERT_NEAR(packed[0], expected.real(), tolerance);
      } else if (k == length / 2) {
        ASSERT_NEAR(packed[1], expected.real(), tolerance);
      } else {
        ASSERT_NEAR(packed[2 * k], expected.real(), tolerance);
        ASSERT_NEAR(packed[2 * k + 1], -expected.imag(), tolerance);
      }
    }

    std::vector<float> back(length);
    transform->Inverse(bins.data(), back.data());
    Vrtc_rdft(length, -1, packed.data(), nullptr, nullptr);
    for (size_t t = 0; t < length; ++t) {
      ASSERT_NEAR(back[t], samples[t], 5e-6);
      ASSERT_NEAR(packed[t] * 2 / static_cast<float>(length), samples[t], 5e-6);
    }
  }
}

TEST(RealFourier, Orders) {
  const struct {
    size_t length;
    int order;
  } kOrders[] = {{1, 0}, {2, 1}, {3, 2}, {256, 8}, {257, 9}};
  for (const auto& row : kOrders) EXPECT_EQ(RealFourier::FftOrder(row.length), row.order);
  EXPECT_DEATH(RealFourier::FftOrder(0), "length > 0U");
  EXPECT_DEATH(RealFourier::Create(0), "fft_order >= 1");
}

}  // namespace
}  // namespace VoctaRTC
