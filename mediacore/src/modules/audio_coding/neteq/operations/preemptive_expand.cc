/*
 * Lengthens a block by letting it jump back and play one pitch period again, behind the samples
 * already played.
 */
#include "modules/audio_coding/neteq/operations/preemptive_expand.h"

#include <algorithm>

namespace VoctaRTC {

TimeStretch::Result PreemptiveExpand::Process(std::span<const int16_t> input, size_t old_data_length,
                                              AudioMultiVector* output) {
  // Stored first, because the overrides that TimeStretch::Process calls read it.
  old_data_length_ = old_data_length;
  const bool enough_is_new = old_data_length + overlap_samples_ < input.size() / channels();
  return IsLongEnough(input) && enough_is_new ? TimeStretch::Process(input, output)
                                              : PassThrough(input, kError, output);
}

bool PreemptiveExpand::CanStretch(const Analysis& analysis) const {
  constexpr int kMinCorrelation = 14746;  // 0.9 in Q14
  return !analysis.active_speech ||
         (analysis.correlation > kMinCorrelation && old_data_length_ <= samples_15ms());
}

TimeStretch::Splice PreemptiveExpand::FindSplice(size_t pitch_period) const {
  // The period after this point fades into the one before it, which is heard again.
  const size_t point = std::max(old_data_length_, samples_15ms());
  // With a point of 120 and a period of 40, the output leaves at 160 and resumes at 80; the 40
  // samples of cross-fade make it 40 longer.
  return {.leave = point + pitch_period, .enter = point - pitch_period};
}

}  // namespace VoctaRTC
