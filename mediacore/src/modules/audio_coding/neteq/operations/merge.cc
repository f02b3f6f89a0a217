/*
 * Blends newly decoded samples into the concealment that would otherwise go on playing. Process
 * builds that concealment, compares levels, and seeks the joint by correlating channel 0 at 4 kHz;
 * the other channels reuse this joint, so they stay aligned. The merged signal begins at the sync
 * buffer's next sample, so its first part is written back over the buffer's future and only the
 * rest stays in the output.
 */
#include "modules/audio_coding/neteq/operations/merge.h"

#include <algorithm>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"
#include "modules/audio_coding/neteq/buffers/sync_buffer.h"
#include "modules/audio_coding/neteq/operations/dsp_helper.h"
#include "modules/audio_coding/neteq/operations/expand.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

using spl::NormShift32;
using spl::ShiftRight;

constexpr int kUnity = DspHelper::kUnity;
constexpr int kExpandedLength = 202;  // samples of concealment to search in, at 8 kHz
constexpr int kMaxFutureLength = 210;

}  // namespace

Merge::Merge(int sample_rate_hz, size_t channels, Expand& expand, SyncBuffer& sync_buffer)
    : sample_rate_hz_(sample_rate_hz),
      channels_(channels),
      fs_mult_(sample_rate_hz / 8000),
      samples_per_call_(sample_rate_hz / 100),
      expand_(expand),
      sync_buffer_(sync_buffer),
      expanded_(channels),
      period_(channels),
      input_(channels) {}

size_t Merge::Process(std::span<const int16_t> input, std::span<int16_t> external_mute_factors,
                      AudioMultiVector* output) {
  // Must come first, because it runs expand_, whose mute factors the loop reads, and settles the
  // future length.
  const size_t old_length = GetExpandedSignal();
  input_.Clear();
  input_.PushBackInterleaved(input);

  size_t joint = 0;
  for (size_t c = 0; c < channels_; ++c) {
    const std::span<int16_t> samples = input_[c].Samples();
    const std::span<const int16_t> expanded = expanded_[c].Samples();
    const Level level = SignalScaling(samples, expanded);
    int16_t& mute_factor = external_mute_factors[c];
    // The carried factor is lowered by the concealment's own, but not below the one that matches
    // the levels. With 16384 carried, 8192 from expand_ and 4096 from the level, the input starts
    // at 8192.
    mute_factor = static_cast<int16_t>(
        std::max(mute_factor * expand_.MuteFactor(c) >> 14, std::min(level.mute_factor, kUnity)));
    if (c == 0) {
      joint = FindJoint(samples, old_length, level);
      output->AssertSize(joint + samples.size());
    }
    Join(samples, expanded, joint, &mute_factor, (*output)[c].Samples());
  }
  // The output has at least old_length samples, since the joint is never so early that the input
  // ends before the old future does.
  sync_buffer_.ReplaceAtIndex(*output, old_length, sync_buffer_.next_index());
  output->PopFront(old_length);
  return output->Size();
}

size_t Merge::GetExpandedSignal() {
  if (sync_buffer_.FutureLength() < expand_.overlap_length()) {
    Trace::Add(kTraceWarning, kTraceAudioCoding, -1,
               "%s buffer size(%d) future len(%d) expand overlap len(%d)", "GetExpandedSignal",
               static_cast<int>(sync_buffer_.Size()), static_cast<int>(sync_buffer_.FutureLength()),
               static_cast<int>(expand_.overlap_length()));
    sync_buffer_.SetFutureLength(expand_.overlap_length());
  }
  expand_.SetParametersForMergeAfterExpand();
  const size_t max_future = kMaxFutureLength * fs_mult_;
  if (sync_buffer_.FutureLength() > max_future) {
    sync_buffer_.InsertZerosAtIndex(sync_buffer_.FutureLength() - max_future, sync_buffer_.next_index());
  }
  // Read only after both corrections above, as Process puts back exactly this many samples.
  const size_t old_length = sync_buffer_.FutureLength();

  period_.Clear();
  expand_.Process(&period_);
  expanded_.Clear();
  expanded_.PushBackFromIndex(sync_buffer_, sync_buffer_.next_index());
  // FindJoint downsamples kExpandedLength, and the old future must be covered too. At 8 kHz a
  // future of 30 and a period of 80 give 30 + 3 * 80 = 270 samples, cut to 202. An empty period
  // would keep the loop from ending.
  const size_t length = std::max<size_t>(kExpandedLength * fs_mult_, old_length);
  while (expanded_.Size() < length) expanded_.PushBack(period_);
  expanded_.PopBack(expanded_.Size() - length);
  return old_length;
}

Merge::Level Merge::SignalScaling(std::span<const int16_t> input, std::span<const int16_t> expanded) const {
  const int length = std::min(64 * fs_mult_, static_cast<int>(input.size()));
  // The base-2 logarithm of 64 * fs_mult_, 6 at 8 kHz and 7 at 16 kHz, is the headroom that the
  // sum of squares needs.
  const int length_log2 = 6 + 30 - NormShift32(fs_mult_);
  const auto scale = [=](int peak) { return std::max(0, length_log2 - NormShift32(peak * peak)); };
  const int16_t expanded_peak = VoctaRtcSpl_MaxAbsValueW16(expanded.data(), length);
  const int16_t input_peak = VoctaRtcSpl_MaxAbsValueW16(input.data(), length);
  const int expanded_scale = scale(expanded_peak);
  const int input_scale = scale(input_peak);
  const int common_scale = std::max(expanded_scale, input_scale);
  const auto energy = [=](std::span<const int16_t> signal, int own_scale) {
    return VrtcSpl_DotProductWithScale(signal.data(), signal.data(), length, own_scale) >>
           (common_scale - own_scale);
  };
  const int32_t expanded_energy = energy(expanded, expanded_scale);
  const int32_t input_energy = energy(input, input_scale);

  int mute_factor = kUnity;
  if (expanded_energy >= 0 && input_energy > expanded_energy) {
    // The input's energy is brought to 14 bits, so the divisor isn't 0, and the other gets 14 bits
    // more for a ratio in Q14. Energies of 2^18 and 2^20 give 2^25 / 2^13 = 4096, and the root of
    // 4096 << 14 is 8192, half the amplitude.
    const int shift = NormShift32(input_energy) - 17;
    const int32_t ratio = ShiftRight(expanded_energy, -(shift + 14)) / ShiftRight(input_energy, -shift);
    mute_factor = VrtcSpl_SqrtFloor(ratio << 14);
  }
  return {.expanded_peak = expanded_peak, .input_peak = input_peak, .mute_factor = mute_factor};
}

size_t Merge::FindJoint(std::span<const int16_t> input, size_t old_length, const Level& level) const {
  // These count samples at 4 kHz.
  constexpr int kExpandDownsampledLength = 100;
  constexpr int kInputDownsampledLength = 40;
  constexpr int kMaxCorrelationLength = 60;
  constexpr int kMaxPadding = 29;

  int16_t expanded_4khz[kExpandDownsampledLength];
  DspHelper::DownsampleTo4kHz(expanded_[0].Samples().first(kExpandedLength * fs_mult_), expanded_4khz,
                              sample_rate_hz_, false);
  int16_t input_4khz[kInputDownsampledLength] = {};
  int input_length = kInputDownsampledLength;
  if (input.size() <= samples_per_call_) {
    const DspHelper::Decimator& decimator = *DspHelper::DecimatorTo4kHz(sample_rate_hz_);
    // The filter needs its whole length of input, so a short block yields fewer samples, perhaps
    // none; the rest of input_4khz stays 0.
    input_length =
        (static_cast<int>(input.size()) - (static_cast<int>(decimator.filter.size()) - 1)) / decimator.factor;
  }
  if (input_length > 0) {
    DspHelper::DownsampleTo4kHz(input, std::span(input_4khz).first(input_length), sample_rate_hz_, false);
  }

  const int lags = std::min(kMaxCorrelationLength, static_cast<int>(expand_.max_lag()) / (2 * fs_mult_) + 1);
  constexpr int kMaxUnscaled = spl::kMax32 / (2 * kInputDownsampledLength);
  const int shift = level.expanded_peak * level.input_peak > kMaxUnscaled ? 3 : 0;
  int32_t products[kMaxCorrelationLength];
  VoctaRtcSpl_CrossCorrelation(products, input_4khz, expanded_4khz, kInputDownsampledLength, lags, shift, 1);

  // The peak search may reach past the last lag, and reads one value more.
  const int padding = static_cast<int>(expand_.overlap_length()) - 1;
  // Zeros after the last lag are what a search beyond it finds. The room suffices for an overlap
  // of up to 30 samples.
  int16_t correlation[kMaxCorrelationLength + kMaxPadding + 1] = {};
  const int norm = NormShift32(VoctaRtcSpl_MaxAbsValueW32(products, lags));
  VrtcSpl_VectorBitShiftW32ToW16(correlation, lags, products, std::max(0, 17 - norm));

  // Input and concealment together must last for the next block and the overlap after it.
  const size_t least_length = std::max(old_length, samples_per_call_ + expand_.overlap_length());
  // This is 0 when the input alone is long enough. At 8 kHz, an overlap of 5, an old length of 20
  // and 80 samples of input give 85 - 80 = 5.
  const size_t start = least_length - std::min(least_length, input.size());
  const int start_4khz = static_cast<int>(start) / (2 * fs_mult_);
  const int searched = std::min(lags, kMaxCorrelationLength + padding - start_4khz);
  if (searched <= 0) return start;
  DspHelper::Peak peak;
  DspHelper::PeakDetection(&correlation[start_4khz], searched, fs_mult_, {&peak, 1});
  // The index counts samples at the full rate; the limit keeps the joint within what Join can
  // copy.
  return std::min(start + peak.index, expanded_.Size());
}

void Merge::Join(std::span<int16_t> input, std::span<const int16_t> expanded, size_t joint,
                 int16_t* mute_factor, std::span<int16_t> output) const {
  const size_t faded = std::min({size_t(60 * fs_mult_), expanded.size() - joint, input.size()});
  if (*mute_factor < kUnity) {
    // In Q20, whereas the factor is Q14. The division keeps the rise per millisecond equal across
    // rates: at 8 kHz, going from 0.5 to 1 takes about 125 samples.
    const int increment = 4194 / fs_mult_;  // 0.004 at 8 kHz
    const int reached = DspHelper::RampSignal(input.first(faded), *mute_factor, increment);
    *mute_factor = static_cast<int16_t>(DspHelper::RampSignal(input.subspan(faded), reached, increment));
  }
  std::ranges::copy(expanded.first(joint), output.begin());
  // For 60 faded samples the step is 268, and the concealment's weight falls from 16116 to 304.
  // The + 1 also avoids dividing by 0.
  const int step = kUnity / (static_cast<int>(faded) + 1);
  DspHelper::CrossFade(expanded.data() + joint, input.data(), faded, kUnity - step, step, &output[joint]);
  std::ranges::copy(input.subspan(faded), output.begin() + joint + faded);
}

}  // namespace VoctaRTC
