/*
 * Rates how much a frame sounds like speech. A tree of half-band filters splits it into four
 * bands, each band's energy is held against a noise level that follows it, and the ratios are
 * folded into an activity, an SNR, a spectral tilt and a quality per band. Filter memories, noise
 * levels and smoothed ratios carry over in the detector, so OQTA_VAD_Init has to come first and
 * the frames have to follow in order, each passed once.
 */
#include "codecs/oqta/encoder/vad.h"

#include <algorithm>

#include "codecs/oqta/limits.h"
#include "codecs/oqta/signal/all_pass.h"
#include "codecs/oqta/signal/fixed_point.h"
#include "codecs/oqta/signal/numeric.h"

namespace oqta {
namespace {

constexpr int kSubBlocks = 4;
constexpr int32_t kMaxNoiseLevel = 0xFFFFFF;
constexpr std::array<int32_t, kVadBands> tiltWeights = {30000, 6000, -12000, -12000};

// Adds the frame's energy in a band to what the previous frame carried over; the newest quarter counts half
// now and whole in the next frame.
int32_t BandEnergy(VoiceActivityDetector::Band& band, std::span<const int16_t> samples) {
  const size_t block = samples.size() / kSubBlocks;
  int64_t energy = band.carried_energy;
  for (int i = 0; i < kSubBlocks; ++i) {
    int64_t sum = 0;
    for (const int32_t sample : samples.subspan(i * block, block)) sum += (sample >> 3) * (sample >> 3);
    const int32_t block_energy = saturate32(sum);
    energy += i + 1 < kSubBlocks ? block_energy : block_energy >> 1;
    band.carried_energy = block_energy;
  }
  return saturate32(energy);
}

// The energy of each band, of the lowest without what is near 0 Hz.
std::array<int32_t, kVadBands> MeasureBands(VoiceActivityDetector& detector, std::span<const int16_t> frame) {
  const size_t length = frame.size();
  std::array<int16_t, kMaxFrameLength / 2> low;
  std::array<std::array<int16_t, kMaxFrameLength / 2>, kVadBands> bands;
  OQTA_ana_filt_bank_1(frame, detector.split_states[0], low.data(), bands[3].data());
  // Splitting `low` in place works because the filter reads samples 2k and 2k + 1 before it writes
  // output k.
  OQTA_ana_filt_bank_1({low.data(), length / 2}, detector.split_states[1], low.data(), bands[2].data());
  OQTA_ana_filt_bank_1({low.data(), length / 4}, detector.split_states[2], bands[0].data(), bands[1].data());

  for (int16_t& sample : std::span(bands[0]).first(length / 8)) {
    // Halving first keeps the difference of two neighbours within 16 bits; the state holds the
    // halved last sample for the next frame.
    const auto halved = static_cast<int16_t>(sample >> 1);
    sample = static_cast<int16_t>(halved - detector.high_pass_state);
    detector.high_pass_state = halved;
  }

  constexpr std::array<int, kVadBands> kDecimation = {8, 8, 4, 2};
  std::array<int32_t, kVadBands> energies;
  for (int i = 0; i < kVadBands; ++i) {
    energies[i] = BandEnergy(detector.bands[i], std::span(bands[i]).first(length / kDecimation[i]));
  }
  return energies;
}

void OQTA_VAD_GetNoiseLevels(const std::array<int32_t, kVadBands>& energies,
                             VoiceActivityDetector& detector) {
  // The levels follow quickly at first, so that they are right soon after the start.
  const int32_t minimum = detector.frame_counter < 1000 ? 32767 / ((detector.frame_counter >> 4) + 1) : 0;
  for (int i = 0; i < kVadBands; ++i) {
    auto& band = detector.bands[i];
    // The bias is above 0 after OQTA_VAD_Init, so a silent band doesn't divide by 0 below.
    const int32_t energy = saturate32(int64_t{energies[i]} + band.noise_level_bias);
    const int32_t inverse = kInt32Max / energy;
    int32_t coefficient = 0;
    if (energy > int64_t{8} * band.noise_level) {
      coefficient = 128;
    } else if (energy < band.noise_level) {
      coefficient = 1024;
    } else {
      // Comes to about 1024 * noise / energy, which meets the other two cases at their borders:
      // 1024 at the noise level, 512 at twice and 128 at eight times it.
      coefficient = mulwb(mulww(inverse, band.noise_level), 2048);
    }
    // The floor is 32767, about a half in Q16, while the counter is at its starting value of 15,
    // then 16383, and 520 just before it ends at 1000.
    coefficient = std::max(coefficient, minimum);
    band.inverse_noise_level += mulwb(inverse - band.inverse_noise_level, coefficient);
    band.noise_level = std::min(kInt32Max / std::max(band.inverse_noise_level, 1), kMaxNoiseLevel);
  }
  ++detector.frame_counter;
}

}  // namespace

void OQTA_VAD_Init(VoiceActivityDetector& detector) {
  detector = {};
  for (int i = 0; i < kVadBands; ++i) {
    auto& band = detector.bands[i];
    band.noise_level_bias = std::max(50 / (i + 1), 1);
    band.noise_level = 100 * band.noise_level_bias;
    band.inverse_noise_level = kInt32Max / band.noise_level;
    band.smoothed_ratio_Q8 = 100 * 256;
  }
  detector.frame_counter = 15;
}

VoiceActivity OQTA_VAD_GetSA_Q8(VoiceActivityDetector& detector, std::span<const int16_t> frame) {
  const std::array<int32_t, kVadBands> energies = MeasureBands(detector, frame);
  OQTA_VAD_GetNoiseLevels(energies, detector);

  std::array<int32_t, kVadBands> ratios_Q8;
  int64_t snr_squares = 0;
  int32_t tilt = 0;
  int64_t speech_energy = 0;
  for (int i = 0; i < kVadBands; ++i) {
    const int32_t noise = detector.bands[i].noise_level;
    const int32_t excess = energies[i] - noise;
    speech_energy += int64_t{i + 1} * (excess >> 4);
    if (excess <= 0) {
      ratios_Q8[i] = 256;
      continue;
    }
    // Below 1 << 23 the energy has room for 8 fraction bits; above, the noise gives up 8 bits
    // instead.
    ratios_Q8[i] =
        energies[i] < 1 << 23 ? (energies[i] << 8) / (noise + 1) : energies[i] / ((noise >> 8) + 1);
    int32_t snr_Q7 = OQTA_lin2log(ratios_Q8[i]) - 8 * 128;
    snr_squares += snr_Q7 * snr_Q7;
    // Faint bands say little about the tilt.
    if (excess < 1 << 20) snr_Q7 = mulwb(OQTA_SQRT_APPROX(excess) << 6, snr_Q7);
    tilt += mulwb(tiltWeights[i], snr_Q7);
  }

  VoiceActivity result;
  // One doubling of energy is about 3 dB, so the factor turns the root mean square of the log2
  // ratios into dB.
  result.snr_Q7 = 3 * OQTA_SQRT_APPROX(saturate32(snr_squares / kVadBands));
  result.tilt_Q15 = 2 * OQTA_sigm_Q15(tilt) - 32768;

  int32_t activity_Q15 = OQTA_sigm_Q15(mulwb(45000, result.snr_Q7) - 128);
  if (speech_energy <= 0) {
    activity_Q15 >>= 1;
  } else if (speech_energy < 32768) {
    // Scales by 0.5 to 1 with loudness: 8192 << 15 has the root 16384, which makes 49152, or 0.75.
    activity_Q15 = mulwb(32768 + OQTA_SQRT_APPROX(static_cast<int32_t>(speech_energy) << 15), activity_Q15);
  }
  result.speech_Q8 = std::min(activity_Q15 >> 7, 255);

  // At most 1023, or 1/64, at full activity and a quarter of that at half activity, so the ratios
  // hardly move in pauses.
  const int32_t smoothing_Q16 = (activity_Q15 * activity_Q15) >> 20;
  for (int i = 0; i < kVadBands; ++i) {
    int32_t& smoothed_Q8 = detector.bands[i].smoothed_ratio_Q8;
    smoothed_Q8 += mulwb(ratios_Q8[i] - smoothed_Q8, smoothing_Q16);
    // 3072 of the 5120 undo the Q8 scale of the ratio; the other 2048 are 16 dB, where the quality
    // is one half.
    result.quality_Q15[i] = OQTA_sigm_Q15((3 * OQTA_lin2log(smoothed_Q8) - 5120) >> 4);
  }
  return result;
}

void OQTA_ana_filt_bank_1(std::span<const int16_t> input, std::array<int32_t, 2>& state, int16_t* low,
                          int16_t* high) {
  constexpr int32_t kEven_Q16 = 65536 - 24290;
  constexpr int32_t kOdd_Q16 = 10788;
  for (size_t k = 0; k < input.size() / 2; ++k) {
    const int32_t even = AllPass(state[0], input[2 * k] * 1024, kEven_Q16);
    const int32_t odd = AllPass(state[1], input[2 * k + 1] * 1024, kOdd_Q16);
    // The shift of 11 takes back the 10 bits of input scaling and halves the sum: branches that
    // agree end up in `low`, opposite ones in `high`.
    low[k] = saturate16(rshift_round(odd + even, 11));
    high[k] = saturate16(rshift_round(odd - even, 11));
  }
}

}  // namespace oqta
