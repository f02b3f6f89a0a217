/*
 * Takes blocks to integer spectra and back, with half of each transform overlapping the next.
 * Analyzer picks a format q for each block from its peak, and this travels with the spectrum until
 * Synthesizer shifts it out again. Both apply the same window, whose squares add up to about one
 * where neighbouring blocks overlap. Spectrum::Scale leaves the magnitudes alone, because
 * ComfortNoise::Add follows the noise by them afterwards.
 */
#include "modules/audio_processing/echo_control_mobile/aecm_transform.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"

namespace VoctaRTC::aecm {
namespace {

constexpr int kLength = 2 * kBlockLength;
constexpr int kFftOrder = 7;

// The rising half of the window, Q14.
constexpr int16_t VrtcAecm_kSqrtHanning[kBins] = {
    0,     399,   798,   1196,  1594,  1990,  2386,  2780,  3172,  3562,  3951,  4337,  4720,
    5101,  5478,  5853,  6224,  6591,  6954,  7313,  7668,  8019,  8364,  8705,  9040,  9370,
    9695,  10013, 10326, 10633, 10933, 11227, 11514, 11795, 12068, 12335, 12594, 12845, 13089,
    13325, 13553, 13773, 13985, 14189, 14384, 14571, 14749, 14918, 15079, 15231, 15373, 15506,
    15631, 15746, 15851, 15947, 16034, 16111, 16179, 16237, 16286, 16325, 16354, 16373, 16384};

constexpr auto kWindow = [] {
  std::array<int16_t, kLength> window = {};
  // The falling half mirrors the rising one around the peak at 64, and index 127 takes entry 1.
  for (int i = 0; i < kLength; ++i) window[i] = VrtcAecm_kSqrtHanning[std::min(i, kLength - i)];
  return window;
}();

// The sine of each whole degree, Q13.
const auto kSinTable = [] {
  std::array<int16_t, 360> table;
  for (int i = 0; i < 360; ++i)
    table[i] = static_cast<int16_t>(std::lround(8192 * std::sin(i * std::numbers::pi / 180)));
  return table;
}();

// Returns true every fifth time.
bool IsDue(int& count) {
  count = (count + 1) % 5;
  return count == 0;
}

}  // namespace

void Spectrum::Scale(const GainsQ14& gains) {
  for (int k = 0; k < kBins; ++k) {
    re[k] = static_cast<int16_t>((re[k] * gains[k] + kOneQ14 / 2) >> 14);
    im[k] = static_cast<int16_t>((im[k] * gains[k] + kOneQ14 / 2) >> 14);
  }
}

Spectrum Analyzer::TimeToFrequencyDomain(const Block& block) {
  // shift_left moves the last block to the front and returns where it ends, which is where the new
  // one goes.
  std::ranges::copy(block, std::shift_left(samples_.begin(), samples_.end(), kBlockLength));
  const int peak = VoctaRtcSpl_MaxAbsValueW16(samples_.data(), kLength);
  return Vectorized([&] {
    // Lifts the peak just below 2^15: a peak of 1000 has 10 bits, so q is 5 and the peak becomes
    // 32000.
    Spectrum spectrum = {.q = peak == 0 ? 0 : 15 - spl::BitSize(peak)};
    int16_t windowed[kLength];
    for (int i = 0; i < kLength; ++i) {
      windowed[i] = static_cast<int16_t>((samples_[i] * (1 << spectrum.q) * kWindow[i]) >> 14);
    }
    int16_t pairs[kLength + 2];
    VrtcSpl_RealFftHandle fft = {kFftOrder};
    VoctaRtcSpl_RealForwardFFT(&fft, windowed, pairs);
    pairs[1] = pairs[kLength + 1] = 0;
    for (int k = 0; k < kBins; ++k) {
      const int re = spectrum.re[k] = pairs[2 * k];
      const int im = spectrum.im[k] = static_cast<int16_t>(-pairs[2 * k + 1]);
      // One square fits an int, but the sum of two can reach 2^31, so it is formed as a double.
      spectrum.magnitudes[k] = static_cast<uint16_t>(static_cast<int>(std::sqrt(double(re * re) + im * im)));
    }
    return spectrum;
  });
}

Block Synthesizer::Synthesize(const Spectrum& spectrum) {
  return Vectorized([&] {
    int16_t pairs[kLength + 2];
    for (int k = 0; k < kBins; ++k) {
      pairs[2 * k] = spectrum.re[k];
      // Turns the sign back; -32768 has no positive counterpart in 16 bits, hence the saturation.
      pairs[2 * k + 1] = spl::Sat16(-spectrum.im[k]);
    }
    int16_t samples[kLength];
    VrtcSpl_RealFftHandle fft = {kFftOrder};
    const int shift = spectrum.q - VoctaRtcSpl_RealInverseFFT(&fft, pairs, samples);
    Block block;
    for (int i = 0, j = kBlockLength; i < kBlockLength; ++i, ++j) {
      // The old overlap has to be added before the second half of this transform replaces it.
      block[i] =
          spl::Sat16(spl::ShiftRight((samples[i] * kWindow[i] + kOneQ14 / 2) >> 14, shift) + overlap_[i]);
      overlap_[i] = spl::Sat16(spl::ShiftRight((samples[j] * kWindow[j]) >> 14, shift));
    }
    return block;
  });
}

// The noise is pink at first.
ComfortNoise::ComfortNoise() {
  for (int k = 0; k < kBins; ++k) {
    // The square falls from 65 * 65 at bin 0 to 34 * 34 at bin 31 and stays there.
    const int root = std::max(kBins - k, 34);
    bins_[k].noise = root * root * 256;
  }
}

void ComfortNoise::Bin::Follow(int32_t magnitude, int fall_shift) {
  if (magnitude < noise) {
    blocks_too_low = 0;
    noise -= noise < 1 << fall_shift ? IsDue(blocks_too_high) : (noise - magnitude) >> fall_shift;
    return;
  }
  blocks_too_high = 0;
  // A rise is 1/2048 a block. Large values divide first, as the product would overflow from about
  // 2^20 on; below 2^11 the rise would round to nothing, so a step of 1 to 4 comes every fifth
  // block.
  if (noise >= 1 << 19) {
    noise = (noise >> 11) * 2049;
  } else if (noise >= 1 << 11) {
    noise = (noise * 2049) >> 11;
  } else if (IsDue(blocks_too_low)) {
    noise += (noise >> 9) + 1;
  }
}

void ComfortNoise::Add(const GainsQ14& gains, Spectrum& spectrum) {
  constexpr int kFastBlocks = 100;
  const int fall_shift = blocks_ < kFastBlocks ? 6 : 9;
  blocks_ += blocks_ < kFastBlocks;
  const int to_q15 = 15 - spectrum.q;
  for (int k = 0; k < kBins; ++k) {
    Bin& bin = bins_[k];
    bin.Follow(spectrum.magnitudes[k] << to_q15, fall_shift);
    // Keeps the noise within 16 bits once it is back in the spectrum's format.
    if (bin.noise >> to_q15 > spl::kMax16) bin.noise = spl::kMax16 << to_q15;
  }

  int16_t random[kBlockLength];
  VrtcSpl_RandUArray(random, kBlockLength, &seed_);
  for (int k = 1; k < kBins; ++k) {
    // A gain of a quarter brings back three quarters of the noise, a full gain none.
    const int magnitude = ((bins_[k].noise >> to_q15) * (kOneQ14 - gains[k])) >> 14;
    const int degrees = (359 * random[k - 1]) >> 15;
    // A cosine is the sine 90 degrees on, so one table serves both parts.
    spectrum.re[k] = spl::Sat16(spectrum.re[k] + ((magnitude * kSinTable[(degrees + 90) % 360]) >> 13));
    spectrum.im[k] = spl::Sat16(spectrum.im[k] + ((-magnitude * kSinTable[degrees]) >> 13));
  }
  spectrum.im[kBlockLength] = 0;
}

}  // namespace VoctaRTC::aecm
