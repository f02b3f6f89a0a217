/*
 * Widens 8 kHz speech to 16 kHz in two steps: doubling the rate, then adding a synthetic upper
 * band. The second step works on windows of two frames, the previous and the current one. It
 * splits the lower band into a spectral envelope and a residual, predicts the upper envelope, and
 * drives it with the mirrored residual. Overlapping halves of successive windows are added to the
 * previous frame. Filter memories, gain and tail carry over between calls, so the frames of a
 * stream must come in order.
 */
#include "modules/audio_coding/bandwidth_extension/acm_bwe.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "modules/audio_coding/bandwidth_extension/bwe_network.h"
#include "modules/audio_coding/bandwidth_extension/linear_prediction.h"

namespace VoctaRTC::acm2 {
namespace {

// Passes what is below 4 kHz.
constexpr ARMAFilter<9>::Coefficients re_coeff_A = {1.0f,        -1.0923305f,  2.7341287f,
                                                    -2.3219602f, 2.568825f,    -1.5574294f,
                                                    0.90622568f, -0.31868592f, 0.075318843f};
constexpr ARMAFilter<9>::Coefficients re_coeff_B = {0.028845899f, 0.10701666f, 0.24554078f,
                                                    0.3826561f,   0.44314703f, 0.3826561f,
                                                    0.24554078f,  0.10701666f, 0.028845899f};
// Passes what is above 4 kHz.
constexpr ARMAFilter<7>::Coefficients hp_coeff_A = {1.0f,       0.61579299f, 1.9713942f, 1.1104568f,
                                                    1.2396973f, 0.48852503f, 0.23014662f};
constexpr ARMAFilter<7>::Coefficients hp_coeff_B = {0.086202130f, -0.23101638f, 0.42652228f, -0.49685594f,
                                                    0.42652228f,  -0.23101638f, 0.086202130f};

// The rising half of the root of a Hamming window: applied twice, overlapping frames add up.
const std::array<float, AcmBwe::kFrame> ana_syn_window = [] {
  std::array<float, AcmBwe::kFrame> window;
  for (size_t i = 0; i < window.size(); ++i) {
    // The window is applied before analysis and again after synthesis, so its square counts. Where
    // two blocks overlap, the squares add up to about 1.08 throughout.
    window[i] = static_cast<float>(
        std::sqrt(0.54 - 0.46 * std::cos(2 * std::numbers::pi * static_cast<double>(i) / 319)));
  }
  return window;
}();

void ApplyWindow(std::span<float, 2 * AcmBwe::kFrame> block) {
  for (size_t i = 0; i < ana_syn_window.size(); ++i) {
    block[i] *= ana_syn_window[i];
    block[block.size() - 1 - i] *= ana_syn_window[i];
  }
}

float ToFloat(int16_t sample) { return static_cast<float>(sample) / (sample > 0 ? 32767.0f : 32768.0f); }

// The inverse of ToFloat, which scales each sign by its own limit. Adding or subtracting a half
// makes the cast round to nearest, and the bounds keep 1.0 at 32767 and -1.0 at -32768.
int16_t ToInt16(float x) {
  return static_cast<int16_t>(x > 0 ? std::min(x * 32767 + 0.5f, 32767.0f)
                                    : std::max(x * 32768 - 0.5f, -32768.0f));
}

float SumOfMagnitudes(std::span<const float> values) {
  float sum = 0;
  for (const float value : values) sum += std::abs(value);
  return sum;
}

// Mirrors the lower band into the upper one.
void GenerateHbExcitation(std::span<float> residual) {
  // Flipping every second sample shifts the spectrum by half the sample rate, so 1 kHz lands at 7
  // kHz. Blocks advance by 160 samples, an even number, so the signs agree where they overlap.
  for (size_t i = 1; i < residual.size(); i += 2) residual[i] = -residual[i];
}

}  // namespace

// The filters keep references to the coefficients, not copies, so these arrays must outlive every
// AcmBwe.
AcmBwe::AcmBwe() : interpolation_(re_coeff_A, re_coeff_B), high_pass_(hp_coeff_A, hp_coeff_B) {}

int AcmBwe::BWE_Resample8k_16k(std::span<const int16_t> in, std::span<int16_t> out) {
  std::array<float, kFrame> work = {};
  // Dividing by 16384 rather than 32768 doubles the samples, which makes up for the level lost to
  // the zeros between them. The low-pass filter then removes the mirror image that the zeros
  // create above 4 kHz.
  for (size_t i = 0; i < in.size(); ++i) work[2 * i] = static_cast<float>(in[i]) / 16384;
  const auto doubled = std::span(work).first(2 * in.size());
  interpolation_.Process(doubled);
  std::ranges::transform(doubled, out.begin(), ToInt16);
  return static_cast<int>(doubled.size());
}

void AcmBwe::BWE_Extention8k_16k(std::span<const int16_t, kFrame> in, std::span<int16_t, kFrame> out) {
  Block block;
  std::ranges::transform(previous_, block.begin(), ToFloat);
  std::ranges::transform(in, block.begin() + kFrame, ToFloat);
  // Both frames are silent here, so previous_ already equals the new frame and needs no update.
  if (std::ranges::all_of(block, [](float x) { return x == 0; })) {
    std::ranges::fill(out, int16_t{0});
    return;
  }
  ApplyWindow(block);
  const LowLpc low_lpc = AnalyseLowBand(block);
  Residual(low_lpc, &block);

  std::array<float, kLowOrder> low_cepstrum;
  Lpc2Cc(std::span(low_lpc).subspan<1>(), low_cepstrum);
  HighLpc high_lpc;
  Cc2Lpc(FindHbCcByNN(low_cepstrum), high_lpc);
  float widening = 1;  // of the formants' bandwidth
  // The factor is 1 for the leading coefficient and falls to about 0.67 for the twentieth. This
  // draws the poles of the synthesis filter inwards and damps sharp resonances.
  for (float& a : high_lpc) {
    a *= widening;
    widening *= 0.98f;
  }
  // Gain measures the residual, so it must run before the block is mirrored and filtered.
  // Averaging with the last value smooths jumps: from 0 towards 4, the gain goes 2, 3, 3.5.
  gain_ = 0.5f * gain_ + 0.5f * Gain(low_lpc, high_lpc, block);

  GenerateHbExcitation(block);
  high_pass_.Process(block);
  for (float& x : block) x *= gain_;
  Synthesize(high_lpc, &block);
  ApplyWindow(block);

  for (size_t i = 0; i < kFrame; ++i) {
    // The first half of the block covers the previous frame, hence the delay. The sum is made in
    // 32 bits and clamped, so 30000 + 5000 gives 32767 instead of wrapping round.
    const int32_t sum = previous_[i] + ToInt16(block[i] + tail_[i]);
    out[i] = static_cast<int16_t>(std::clamp(sum, -32768, 32767));
  }
  // The input is read again after the output has been written, so the two must not share memory.
  std::ranges::copy(in, previous_.begin());
  std::copy(block.begin() + kFrame, block.end(), tail_.begin());
}

AcmBwe::LowLpc AcmBwe::AnalyseLowBand(const Block& windowed) {
  constexpr float kPlausible = 40;
  std::array<float, kLowOrder + 1> autocorrelation;
  LowLpc lpc;
  CalculateAutoCorrelation(windowed, autocorrelation);
  autocorrelation[0] *= 1.00001f;  // the upper half of the band is empty: without it, rounding errors decide
  LevinsonRecursion(autocorrelation, lpc);
  // A predictor with huge coefficients, or with any that isn't a number, fails this test, and the
  // last good one stays in use. Before there is one, the initial {1, 0, ...} passes the signal
  // through unchanged.
  if (SumOfMagnitudes(lpc) <= kPlausible) previous_low_lpc_ = lpc;
  return previous_low_lpc_;
}

void AcmBwe::Residual(const LowLpc& lpc, Block* block) {
  std::array<float, kLowOrder + kWindow> x;
  std::ranges::copy(residual_memory_, x.begin());
  std::ranges::copy(*block, x.begin() + kLowOrder);
  std::copy(x.end() - kLowOrder, x.end(), residual_memory_.begin());
  for (size_t n = 0; n < kWindow; ++n) {
    float sum = 0;
    for (size_t k = 0; k <= kLowOrder; ++k) sum += lpc[k] * x[n + kLowOrder - k];
    (*block)[n] = sum;
  }
}

// Returns the gain of the upper band, or 0 in silence.
float AcmBwe::Gain(const LowLpc& low, const HighLpc& high, const Block& residual) {
  constexpr float kSilence = 0.008f;
  constexpr float kMaxGain = 8;
  float energy = 0;
  for (const float x : residual) energy += x * x;
  if (std::sqrt(energy) <= kSilence) return 0;
  const float gain = FindHbGainByRatio(low, high);
  // Returning gain_ for an excessive or invalid value leaves the caller's average where it was.
  return gain <= kMaxGain ? gain : gain_;
}

void AcmBwe::Synthesize(const HighLpc& lpc, Block* excitation) {
  constexpr float kTooLoud = 0.15f;
  constexpr float kMaxAmplification = 20;
  const float input_level = SumOfMagnitudes(*excitation);
  std::array<float, kHighOrder + kWindow> y;
  std::ranges::copy(synthesis_memory_, y.begin());
  for (size_t n = 0; n < kWindow; ++n) {
    float sum = (*excitation)[n];
    for (size_t k = 1; k <= kHighOrder; ++k) sum -= lpc[k] * y[n + kHighOrder - k];
    // One such sample silences the whole block. Clearing the memory as well keeps a runaway filter
    // from carrying over into the next block.
    if (!(std::abs(sum) < kTooLoud)) {  // nor anything that isn't a number
      excitation->fill(0);
      synthesis_memory_.fill(0);
      return;
    }
    y[n + kHighOrder] = sum;
  }
  std::copy(y.end() - kHighOrder, y.end(), synthesis_memory_.begin());
  std::copy(y.begin() + kHighOrder, y.end(), excitation->begin());

  const float amplification = SumOfMagnitudes(*excitation) / (input_level + 1e-6f);
  if (amplification > kMaxAmplification) {
    // Brings the level down to twice that of the input: at an amplification of 50, samples are
    // multiplied by 0.04. The memory holds unscaled samples, so it is cleared too.
    for (float& x : *excitation) x *= 2 / amplification;
    synthesis_memory_.fill(0);
  }
}

}  // namespace VoctaRTC::acm2
