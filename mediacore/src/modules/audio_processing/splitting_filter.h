#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "common_audio/channel_buffer.h"
#include "common_audio/sparse_fir_filter.h"

namespace VoctaRTC {

class AudioBuffer;

// Cuts a signal into three equal bands at a third of its rate, and joins them: one low-pass of 48 taps, taken
// apart into 12 phases and moved to each band by a cosine. There and back takes 45 samples.
class ThreeBandFilterBank {
 public:
  static constexpr size_t kBands = 3;

  // `length` is that of a full-band block, and a multiple of 3.
  explicit ThreeBandFilterBank(size_t length);

  void Analysis(const float* in, size_t length, float* const* bands);
  void Synthesis(const float* const* bands, size_t split_length, float* out);

 private:
  std::vector<float> input_block_;
  std::vector<float> output_block_;
  std::vector<SparseFIRFilter> analysis_bank_;
  std::vector<SparseFIRFilter> synthesis_bank_;
};

class SplittingFilter {
 public:
  // These are for 32 kHz: 320 samples become two bands of 160, and those the samples again. Each state has 6
  // words.
  static void SplittingFilterAnalysis(const int16_t* in, int16_t* low_band, int16_t* high_band,
                                      int32_t* state1, int32_t* state2);
  static void SplittingFilterSynthesis(const int16_t* low_band, const int16_t* high_band, int16_t* out,
                                       int32_t* state1, int32_t* state2);
  // These do the same for all channels of a buffer, which keeps the states.
  static void SplitIntoTwoBands(AudioBuffer& audio);
  static void MergeTwoBands(AudioBuffer& audio);

  // An object is for 48 kHz: it makes three bands, for buffers of up to so many channels.
  explicit SplittingFilter(int num_channels);
  void SplitIntoFrequencyBands(AudioBuffer& audio);
  void MergeFrequencyBands(AudioBuffer& audio);

 private:
  std::vector<float> full_band_;
  ChannelBuffer<float> bands_;
  std::vector<ThreeBandFilterBank> banks_;
};

}  // namespace VoctaRTC
