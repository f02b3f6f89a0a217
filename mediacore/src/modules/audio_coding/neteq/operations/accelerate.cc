/*
 * Input that is too short goes out through PassThrough with kError; the rest runs through
 * TimeStretch::Process, which the overrides here steer.
 */
#include "modules/audio_coding/neteq/operations/accelerate.h"

namespace VoctaRTC {

TimeStretch::Result Accelerate::Process(std::span<const int16_t> input, AudioMultiVector* output) {
  return IsLongEnough(input) ? TimeStretch::Process(input, output) : PassThrough(input, kError, output);
}

int Accelerate::SetCorrelationThreshold(int threshold) {
  if (threshold < 0 || threshold > kMaxCorrelationThreshold) return -1;
  correlation_threshold_ = threshold;
  return 0;
}

// Active speech must correlate above the threshold, not at it: by default 14746 is refused and
// 14747 accepted.
bool Accelerate::CanStretch(const Analysis& analysis) const {
  return !analysis.active_speech || analysis.correlation > correlation_threshold_;
}

TimeStretch::Splice Accelerate::FindSplice(size_t /*pitch_period*/) const {
  // The periods before and after this point become one.
  return {.leave = samples_15ms(), .enter = samples_15ms()};
}

}  // namespace VoctaRTC
