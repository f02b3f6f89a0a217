// Trains the networks that guess the upper band of speech, and prints bwe_weights.cc. `make tables` gives it
// the speech, at 16 kHz. Every fifth minute is kept out of the training, to measure on.
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdio>
#include <iterator>
#include <random>
#include <span>
#include <vector>

#include "common_audio/resampler/push_resampler.h"
#include "modules/audio_coding/bandwidth_extension/acm_bwe.h"
#include "modules/audio_coding/bandwidth_extension/bwe_network.h"
#include "modules/audio_coding/bandwidth_extension/linear_prediction.h"

namespace VoctaRTC::acm2 {

// The program runs without them.
const CepstralNetwork kCepstralNetwork = {};
const GainNetwork kGainNetwork = {};

namespace {

constexpr size_t kFrame = AcmBwe::kFrame;
constexpr size_t kDelay = 18;  // of a trip to 8 kHz and back, in samples

struct Example {
  std::array<float, 12> low;
  std::array<float, 20> high;
  std::array<float, 1> gain;
};

// A little noise keeps the envelope within reason where a band is empty.
template <size_t kOrder>
std::array<float, kOrder + 1> Envelope(std::span<const int16_t> samples, float noise) {
  std::array<float, 2 * kFrame> x;
  for (size_t i = 0; i < x.size(); ++i) {
    const double edge = 0.54 - 0.46 * std::cos(2 * M_PI * std::min(i, x.size() - 1 - i) / 319.0);
    x[i] = samples[i] / 32768.0f * static_cast<float>(std::sqrt(edge));
  }
  std::array<float, kOrder + 1> r;
  std::array<float, kOrder + 1> a;
  CalculateAutoCorrelation(x, r);
  r[0] *= 1 + noise;
  LevinsonRecursion(r, a);
  return a;
}

bool IsLoud(std::span<const int16_t> samples) {
  double energy = 0;
  for (const int16_t x : samples) energy += static_cast<double>(x) * x;
  return energy / static_cast<double>(samples.size()) > 100.0 * 100.0;
}

// What the decoder of an 8 kHz codec would give, doubled in rate as in a call.
std::vector<int16_t> ThroughNarrowBand(std::span<const int16_t> speech) {
  PushResampler down;
  AcmBwe up;
  down.InitializeIfNeeded(16000, 8000, 1);
  std::vector<int16_t> result(speech.size());
  std::array<int16_t, kFrame / 2> narrow;
  for (size_t i = 0; i + kFrame <= speech.size(); i += kFrame) {
    down.Resample(&speech[i], kFrame, narrow.data(), narrow.size());
    up.BWE_Resample8k_16k(narrow, std::span(result).subspan(i, kFrame));
  }
  return result;
}

std::vector<Example> Examples(std::span<const int16_t> speech) {
  const std::vector<int16_t> narrow = ThroughNarrowBand(speech);
  std::vector<Example> examples;
  for (size_t i = kDelay; i + 2 * kFrame <= narrow.size(); i += kFrame) {
    const auto window = std::span(narrow).subspan(i, 2 * kFrame);
    if (!IsLoud(window)) continue;
    const auto low = Envelope<12>(window, 1e-5f);
    const auto high = Envelope<20>(speech.subspan(i - kDelay, 2 * kFrame), 1e-4f);
    Example& example = examples.emplace_back();
    Lpc2Cc(std::span(low).subspan<1>(), example.low);
    Lpc2Cc(std::span(high).subspan<1>(), example.high);
    example.gain[0] = FindHbGainByRatio(low, high);
  }
  return examples;
}

// The part of the examples that a network learns to guess.
template <size_t kOutputs>
using Target = std::array<float, kOutputs> Example::*;

template <size_t kSize>
void SetRange(std::span<const Example> examples, Target<kSize> values, float (&min)[kSize],
              float (&max)[kSize]) {
  for (size_t i = 0; i < kSize; ++i) {
    const auto [low, high] =
        std::ranges::minmax(examples, {}, [&](const Example& example) { return (example.*values)[i]; });
    min[i] = (low.*values)[i];
    max[i] = (high.*values)[i];
  }
}

template <size_t kInputs, size_t kHidden, size_t kOutputs>
double MeanSquareError(const BweNetwork<kInputs, kHidden, kOutputs>& network,
                       std::span<const Example> examples, Target<kOutputs> target) {
  double sum = 0;
  for (const Example& example : examples) {
    const auto guess = MapLp2HbByNN(network, example.low);
    for (size_t k = 0; k < kOutputs; ++k) sum += std::pow(guess[k] - (example.*target)[k], 2);
  }
  return sum / static_cast<double>(examples.size());
}

// Adds the gradient of one example's error.
template <size_t kInputs, size_t kHidden, size_t kOutputs>
void AddGradient(const BweNetwork<kInputs, kHidden, kOutputs>& network, const Example& example,
                 Target<kOutputs> target, BweNetwork<kInputs, kHidden, kOutputs>* gradient) {
  std::array<float, kInputs> input;
  for (size_t i = 0; i < kInputs; ++i) {
    input[i] = 2 * (example.low[i] - network.xmin_in[i]) / (network.xmax_in[i] - network.xmin_in[i]) - 1;
  }
  std::array<float, kHidden> hidden;
  for (size_t j = 0; j < kHidden; ++j) {
    float sum = network.b1[j];
    for (size_t i = 0; i < kInputs; ++i) sum += network.IW[j][i] * input[i];
    hidden[j] = std::tanh(sum);
  }
  std::array<float, kHidden> hidden_error = {};
  for (size_t k = 0; k < kOutputs; ++k) {
    float sum = network.b2[k];
    for (size_t j = 0; j < kHidden; ++j) sum += network.LW[k][j] * hidden[j];
    const float half_range = (network.xmax_out[k] - network.xmin_out[k]) / 2;
    const float guess = half_range * (sum + 1) + network.xmin_out[k];
    const float error = (guess - (example.*target)[k]) * half_range;
    gradient->b2[k] += error;
    for (size_t j = 0; j < kHidden; ++j) {
      gradient->LW[k][j] += error * hidden[j];
      hidden_error[j] += error * network.LW[k][j];
    }
  }
  for (size_t j = 0; j < kHidden; ++j) {
    const float error = hidden_error[j] * (1 - hidden[j] * hidden[j]);
    gradient->b1[j] += error;
    for (size_t i = 0; i < kInputs; ++i) gradient->IW[j][i] += error * input[i];
  }
}

// Adam, with steps that get smaller.
template <size_t kInputs, size_t kHidden, size_t kOutputs>
void Train(std::span<Example> examples, Target<kOutputs> target,
           BweNetwork<kInputs, kHidden, kOutputs>* network) {
  constexpr int kEpochs = 60;
  constexpr size_t kBatch = 64;
  using Network = BweNetwork<kInputs, kHidden, kOutputs>;
  using Values = std::array<float, sizeof(Network) / sizeof(float)>;
  std::mt19937 random(1);
  std::normal_distribution<float> small(0, 0.2f);
  for (auto& row : network->IW) std::ranges::generate(row, [&] { return small(random); });
  for (auto& row : network->LW) std::ranges::generate(row, [&] { return small(random); });

  auto values = std::bit_cast<Values>(*network);
  Values mean = {};
  Values variance = {};
  double steps = 0;
  for (int epoch = 0; epoch < kEpochs; ++epoch) {
    std::ranges::shuffle(examples, random);
    const double rate = 0.003 * std::pow(0.01, double(epoch) / kEpochs);
    for (size_t start = 0; start + kBatch <= examples.size(); start += kBatch) {
      Network gradient = {};  // the ranges have none and stay
      for (const Example& example : examples.subspan(start, kBatch)) {
        AddGradient(*network, example, target, &gradient);
      }
      const auto slope = std::bit_cast<Values>(gradient);
      ++steps;
      const double mean_scale = 1 - std::pow(0.9, steps);
      const double variance_scale = 1 - std::pow(0.999, steps);
      for (size_t i = 0; i < values.size(); ++i) {
        const float g = slope[i] / kBatch;
        mean[i] = 0.9f * mean[i] + 0.1f * g;
        variance[i] = 0.999f * variance[i] + 0.001f * g * g;
        values[i] -= static_cast<float>(rate * mean[i] / mean_scale /
                                        (std::sqrt(variance[i] / variance_scale) + 1e-8));
      }
      *network = std::bit_cast<Network>(values);
    }
  }
}

template <size_t kColumns>
void PrintRow(const float (&values)[kColumns]) {
  printf("{");
  for (const float value : values) printf("%.6ff, ", value);
  printf("},\n");
}

template <size_t kRows, size_t kColumns>
void PrintRow(const float (&values)[kRows][kColumns]) {
  printf("{");
  for (const auto& row : values) PrintRow(row);
  printf("},\n");
}

// Trains a network and prints it.
template <size_t kInputs, size_t kHidden, size_t kOutputs>
void Make(const char* definition, BweNetwork<kInputs, kHidden, kOutputs> network, Target<kOutputs> target,
          std::span<Example> training, std::span<const Example> test) {
  SetRange(training, &Example::low, network.xmin_in, network.xmax_in);
  SetRange(training, target, network.xmin_out, network.xmax_out);
  Train(training, target, &network);
  fprintf(stderr, "%s: %zu frames; squared error %.3f, on others %.3f\n", definition, training.size(),
          MeanSquareError(network, training, target), MeanSquareError(network, test, target));
  printf("const %s = {\n", definition);
  PrintRow(network.IW);
  PrintRow(network.b1);
  PrintRow(network.LW);
  PrintRow(network.b2);
  PrintRow(network.xmax_in);
  PrintRow(network.xmin_in);
  PrintRow(network.xmax_out);
  PrintRow(network.xmin_out);
  printf("};\n");
}

int Main() {
  std::vector<int16_t> minute(60 * 16000);
  std::vector<Example> training;
  std::vector<Example> test;
  for (int count = 1; fread(minute.data(), sizeof(int16_t), minute.size(), stdin) == minute.size(); ++count) {
    std::ranges::copy(Examples(minute), std::back_inserter(count % 5 == 0 ? test : training));
  }
  printf(
      "// Written by train_bwe.\n#include \"modules/audio_coding/bandwidth_extension/bwe_network.h\"\n\n"
      "namespace VoctaRTC::acm2 {\n\n// clang-format off\n");
  Make("CepstralNetwork kCepstralNetwork", CepstralNetwork{}, &Example::high, training, test);
  Make("GainNetwork kGainNetwork", GainNetwork{}, &Example::gain, training, test);
  printf("// clang-format on\n\n}  // namespace VoctaRTC::acm2\n");
  return 0;
}

}  // namespace
}  // namespace VoctaRTC::acm2

int main() { return VoctaRTC::acm2::Main(); }
