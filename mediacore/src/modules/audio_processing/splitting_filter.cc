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

// The first half of the phases. The second is its mirror image.
constexpr std::array<float, 4> kLowpassCoeffs[kPhases / 2] = {
    {-0.00047749f, -0.00496888f, 0.16547118f, 0.00425496f},
    {-0.00173287f, -0.01585778f, 0.14989004f, 0.00994113f},
    {-0.00304815f, -0.02536082f, 0.12154542f, 0.01157993f},
    {-0.00383509f, -0.02982767f, 0.08543175f, 0.00983212f},
    {-0.00346946f, -0.02587886f, 0.04760441f, 0.00607594f},
    {-0.00154717f, -0.01136076f, 0.01387458f, 0.00186353f},
};

const auto kModulation = [] {
  std::array<std::array<float, kBands>, kPhases> table;
  for (size_t phase = 0; phase < kPhases; ++phase) {
    for (size_t band = 0; band < kBands; ++band) {
      const double turns = static_cast<double>(phase * (2 * band + 1)) / kPhases;
      table[phase][band] = static_cast<float>(2 * std::cos(2 * std::numbers::pi * turns));
    }
  }
  return table;
}();

std::vector<SparseFIRFilter> MakePhases() {
  std::vector<SparseFIRFilter> filters;
  for (size_t phase = 0; phase < kPhases; ++phase) {
    std::array<float, 4> taps = kLowpassCoeffs[std::min(phase, kPhases - 1 - phase)];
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

void ThreeBandFilterBank::Analysis(const float* in, size_t length, float* const* bands) {
  const size_t split_length = input_block_.size();
  VRTC_CHECK_EQ(length, split_length * kBands);
  for (size_t band = 0; band < kBands; ++band) std::fill_n(bands[band], split_length, 0.0f);
  for (size_t i = 0; i < kBands; ++i) {
    for (size_t k = 0; k < split_length; ++k) input_block_[k] = in[kBands * k + kBands - 1 - i];
    for (size_t phase = i; phase < kPhases; phase += kBands) {
      analysis_bank_[phase].Filter(input_block_.data(), split_length, output_block_.data());
      for (size_t band = 0; band < kBands; ++band) {
        const float weight = kModulation[phase][band];
        for (size_t k = 0; k < split_length; ++k) bands[band][k] += weight * output_block_[k];
      }
    }
  }
}

void ThreeBandFilterBank::Synthesis(const float* const* bands, size_t split_length, float* out) {
  VRTC_CHECK_EQ(split_length, input_block_.size());
  std::fill_n(out, kBands * split_length, 0.0f);
  for (size_t phase = 0; phase < kPhases; ++phase) {
    const auto [low, middle, high] = kModulation[phase];
    for (size_t k = 0; k < split_length; ++k) {
      input_block_[k] = low * bands[0][k] + middle * bands[1][k] + high * bands[2][k];
    }
    synthesis_bank_[phase].Filter(input_block_.data(), split_length, output_block_.data());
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

SplittingFilter::SplittingFilter(int num_channels)
    : full_band_(AudioBuffer::kMaxFrameLength),
      bands_(full_band_.size(), 1, kBands),
      banks_(num_channels, ThreeBandFilterBank(full_band_.size())) {}

void SplittingFilter::SplitIntoFrequencyBands(AudioBuffer& audio) {
  for (int channel = 0; channel < audio.num_channels(); ++channel) {
    S16ToFloat(audio.data(channel).data(), full_band_.size(), full_band_.data());
    banks_[channel].Analysis(full_band_.data(), full_band_.size(), bands_.bands(0));
    float* const* band = bands_.bands(0);
    for (const auto samples : BandsOf(audio, channel)) FloatToS16(*band++, samples.size(), samples.data());
  }
}

void SplittingFilter::MergeFrequencyBands(AudioBuffer& audio) {
  for (int channel = 0; channel < audio.num_channels(); ++channel) {
    float* const* band = bands_.bands(0);
    for (const auto samples : BandsOf(audio, channel)) S16ToFloat(samples.data(), samples.size(), *band++);
    banks_[channel].Synthesis(bands_.bands(0), bands_.num_frames_per_band(), full_band_.data());
    FloatToS16(full_band_.data(), full_band_.size(), audio.data(channel).data());
  }
}

}  // namespace VoctaRTC
