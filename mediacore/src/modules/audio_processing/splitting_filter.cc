/*
 * Splits audio into frequency bands at a lower rate and joins them again. The two-band functions
 * for 32 kHz pass 16-bit samples to the signal processing library, with filter states kept by the
 * AudioBuffer. For three bands, a SplittingFilter turns each channel into floats and gives it to
 * that channel's own ThreeBandFilterBank. A bank's filters remember past samples, so the blocks of
 * a channel must come in order.
 */
#include "modules/audio_processing/splitting_filter.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "common_audio/audio_util.h"
#include "common_audio/signal_processing/signal_processing_library.h"
#include "modules/audio_processing/audio_buffer.h"
#include "system_wrappers/logging/checks.h"

namespace VoctaRTC {
namespace {

constexpr size_t kBands = ThreeBandFilterBank::kBands;
constexpr size_t kSparsity = 4;
constexpr size_t kPhases = kBands * kSparsity;
constexpr size_t kTapsOfPhase = 4;

// A Kaiser window's low-pass, 3 dB down at 4 kHz, where the bands meet. The first half of the phases: the
// second is its mirror image.
constexpr std::array<float, kTapsOfPhase> kLowpassCoeffs[kPhases / 2] = {
    {0.00017887f, 0.00538796f, 0.18226910f, 0.00922542f},
    {0.00019569f, -0.00307098f, 0.16071496f, 0.00882872f},
    {-0.00004825f, -0.01453339f, 0.12263412f, 0.00583517f},
    {-0.00064835f, -0.02522887f, 0.07657606f, 0.00217880f},
    {-0.00148954f, -0.02994387f, 0.03212388f, -0.00067481f},
    {-0.00217125f, -0.02352125f, -0.00273358f, -0.00208459f},
};

// What one band lets through of its neighbour comes back as a false tone, unless both let through the same
// with opposite signs. So the cosines that move the low-pass are 45 degrees off its middle, to one side in
// every other band, and to the other side when the bands are joined.
using Modulation = std::array<std::array<float, kBands>, kPhases>;
// The bands centre on 1, 3 and 5 twelfths of the rate: 4, 12 and 20 kHz. Each cosine thus makes
// whole turns in 12 samples, so the taps of a phase, which lie 12 apart, can share one weight.
Modulation MakeModulation(double side) {
  constexpr double kMiddle = (kTapsOfPhase * kPhases - 1) / 2.0;
  Modulation table;
  for (size_t phase = 0; phase < kPhases; ++phase) {
    for (size_t band = 0; band < kBands; ++band) {
      const double turns =
          (static_cast<double>(phase) - kMiddle) * static_cast<double>(2 * band + 1) / kPhases;
      const double offset = (band % 2 == 0 ? side : -side) / 8;
      table[phase][band] = static_cast<float>(2 * std::cos(2 * std::numbers::pi * (turns + offset)));
    }
  }
  return table;
}
const Modulation kAnalysisModulation = MakeModulation(1);
const Modulation kSynthesisModulation = MakeModulation(-1);

std::vector<SparseFIRFilter> MakePhases() {
  std::vector<SparseFIRFilter> filters;
  for (size_t phase = 0; phase < kPhases; ++phase) {
    // Phase 7 takes row 4 backwards, and an offset of 7 / 3 = 2 samples at a band's rate. The
    // remainder of 1 is left to the choice of samples in Analysis and Synthesis.
    std::array<float, kTapsOfPhase> taps = kLowpassCoeffs[std::min(phase, kPhases - 1 - phase)];
    if (phase >= kPhases / 2) std::ranges::reverse(taps);
    filters.emplace_back(taps.data(), taps.size(), kSparsity, phase / kBands);
  }
  return filters;
}

std::array<AudioBuffer::Samples, kBands> BandsOf(AudioBuffer& audio, int channel) {
  return {audio.low_pass_split_data(channel), audio.high_pass_split_data(channel),
          audio.extra_pass_split_data(channel)};
}

}  // namespace

ThreeBandFilterBank::ThreeBandFilterBank(size_t length)
    : input_block_(length / kBands),
      output_block_(length / kBands),
      analysis_bank_(MakePhases()),
      synthesis_bank_(MakePhases()) {
  VRTC_CHECK_EQ(length % kBands, 0u);
}

// Filters first and weights afterwards, so the three bands share 12 filter runs. `in` must not
// overlap the bands, which are cleared before it is read.
void ThreeBandFilterBank::Analysis(const float* in, size_t length, float* const* bands) {
  const size_t split_length = input_block_.size();
  VRTC_CHECK_EQ(length, split_length * kBands);
  for (size_t band = 0; band < kBands; ++band) std::fill_n(bands[band], split_length, 0.0f);
  for (size_t i = 0; i < kBands; ++i) {
    // Takes the newest of each three samples for i = 0 and one older for each step: 1, 4, 7 and so
    // on for i = 1. Phases 1, 4, 7 and 10 share these, as their delays differ by whole samples of
    // a band.
    for (size_t k = 0; k < split_length; ++k) input_block_[k] = in[kBands * k + kBands - 1 - i];
    for (size_t phase = i; phase < kPhases; phase += kBands) {
      analysis_bank_[phase].Filter(input_block_.data(), split_length, output_block_.data());
      for (size_t band = 0; band < kBands; ++band) {
        const float weight = kAnalysisModulation[phase][band];
        for (size_t k = 0; k < split_length; ++k) bands[band][k] += weight * output_block_[k];
      }
    }
  }
}

// Goes the other way: weights and adds the bands, then filters once for each phase. `out` is
// cleared first, so it must not overlap the bands.
void ThreeBandFilterBank::Synthesis(const float* const* bands, size_t split_length, float* out) {
  VRTC_CHECK_EQ(split_length, input_block_.size());
  std::fill_n(out, kBands * split_length, 0.0f);
  for (size_t phase = 0; phase < kPhases; ++phase) {
    const auto [low, middle, high] = kSynthesisModulation[phase];
    for (size_t k = 0; k < split_length; ++k) {
      input_block_[k] = low * bands[0][k] + middle * bands[1][k] + high * bands[2][k];
    }
    synthesis_bank_[phase].Filter(input_block_.data(), split_length, output_block_.data());
    // A phase fills only every third sample, so the factor of 3 brings the level back. The four
    // phases with the same remainder add up.
    for (size_t k = 0; k < split_length; ++k) out[kBands * k + phase % kBands] += kBands * output_block_[k];
  }
}

void SplittingFilter::SplittingFilterAnalysis(const int16_t* in, int16_t* low_band, int16_t* high_band,
                                              int32_t* state1, int32_t* state2) {
  VrtcSpl_AnalysisQMF(in, low_band, high_band, state1, state2);
}

void SplittingFilter::SplittingFilterSynthesis(const int16_t* low_band, const int16_t* high_band,
                                               int16_t* out, int32_t* state1, int32_t* state2) {
  VrtcSpl_SynthesisQMF(low_band, high_band, out, state1, state2);
}

void SplittingFilter::SplitIntoTwoBands(AudioBuffer& audio) {
  for (int c = 0; c < audio.num_channels(); ++c) {
    SplittingFilterAnalysis(audio.data(c).data(), audio.low_pass_split_data(c).data(),
                            audio.high_pass_split_data(c).data(), audio.analysis_filter_state1(c),
                            audio.analysis_filter_state2(c));
  }
}

void SplittingFilter::MergeTwoBands(AudioBuffer& audio) {
  for (int c = 0; c < audio.num_channels(); ++c) {
    SplittingFilterSynthesis(audio.low_pass_split_data(c).data(), audio.high_pass_split_data(c).data(),
                             audio.data(c).data(), audio.synthesis_filter_state1(c),
                             audio.synthesis_filter_state2(c));
  }
}

// full_band_ is set first, as the others take its size. bands_ serves one channel at a time, while
// each channel gets its own copy of the bank, and with it its own memory.
SplittingFilter::SplittingFilter(int num_channels)
    : full_band_(AudioBuffer::kMaxFrameLength),
      bands_(full_band_.size(), 1, kBands),
      banks_(num_channels, ThreeBandFilterBank(full_band_.size())) {}

// The buffer must not have more channels than the constructor was given, as each looks up its bank
// by index.
void SplittingFilter::SplitIntoFrequencyBands(AudioBuffer& audio) {
  for (int channel = 0; channel < audio.num_channels(); ++channel) {
    S16ToFloat(audio.data(channel).data(), full_band_.size(), full_band_.data());
    banks_[channel].Analysis(full_band_.data(), full_band_.size(), bands_.bands(0));
    float* const* band = bands_.bands(0);
    for (const auto samples : BandsOf(audio, channel)) FloatToS16(*band++, samples.size(), samples.data());
  }
}

// Overwrites the full-band samples, so work on the bands has to be done by now.
void SplittingFilter::MergeFrequencyBands(AudioBuffer& audio) {
  for (int channel = 0; channel < audio.num_channels(); ++channel) {
    float* const* band = bands_.bands(0);
    for (const auto samples : BandsOf(audio, channel)) S16ToFloat(samples.data(), samples.size(), *band++);
    banks_[channel].Synthesis(bands_.bands(0), bands_.num_frames_per_band(), full_band_.data());
    FloatToS16(full_band_.data(), full_band_.size(), audio.data(channel).data());
  }
}

}  // namespace VoctaRTC
