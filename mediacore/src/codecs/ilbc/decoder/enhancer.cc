#include "codecs/ilbc/decoder/enhancer.h"

#include <iterator>
#include <optional>

#include "codecs/ilbc/decoder/enhancer_block.h"
#include "codecs/ilbc/decoder/lag_match.h"
#include "codecs/ilbc/decoder/synthesis.h"
#include "codecs/ilbc/tables.h"

namespace ilbc {
namespace {

// The pitch is searched at half the sampling rate.
constexpr int kHalfBlock = kEnhancerBlockLength / 2;
constexpr int kMinHalfLag = 10;
constexpr int kHalfLags = 50;
constexpr int kHalfLookBack = kMinHalfLag + kHalfLags;
constexpr int kMaxNewBlocks = kMaxFrameLength / kEnhancerBlockLength;
constexpr int kMaxDelay = 2 * kSubframeLength;

// Returns the lag whose correlation is the best for its energy, among the three strongest. It counts samples
// at the full rate.
int BlockLag(ConstSamples target) {
  const int16_t* const nearest = target.data() - kMinHalfLag;
  const int shift =
      ShiftForSquares(Largest(ConstSamples(nearest - kHalfLags, kHalfLags + kHalfBlock - 1)), 25);
  std::array<int32_t, kHalfLags> correlations;
  Correlate(target, nearest, -1, shift, correlations);

  std::optional<LagMatch> best;
  int best_lag = 0;
  for (int candidate = 0; candidate < 3; ++candidate) {
    const int lag = IndexOfMax(correlations);
    const LagMatch match(correlations[lag], Energy(ConstSamples(nearest - lag, kHalfBlock), shift));
    if (!best || match > *best) {
      best = match;
      best_lag = lag;
    }
    std::fill(correlations.begin() + std::max(lag - 2, 0),
              correlations.begin() + std::min(lag + 3, kHalfLags), 0);
  }
  return 2 * (kMinHalfLag + best_lag);
}

// The lags of the blocks that the frame has brought.
std::array<int, kMaxNewBlocks> NewLags(const IlbcDecoderRecord& record) {
  constexpr int kTaps = std::size(VrtcIlbcfix_kLpFiltCoefs);
  const int length = record.block_samples + 2 * kHalfLookBack;
  std::array<int16_t, kHalfLookBack + kMaxFrameLength / 2> halved;
  VoctaRtcSpl_DownsampleFast(&record.enhancer_buffer[kEnhancerLength - length], length + kTaps / 2,
                             halved.data(), length / 2, VrtcIlbcfix_kLpFiltCoefs, kTaps, 2, kTaps / 2);
  std::array<int, kMaxNewBlocks> lags{};
  for (int k = 0; k < record.block_samples / kEnhancerBlockLength; ++k) {
    lags[k] = BlockLag(std::span(halved).subspan(kHalfLookBack + k * kHalfBlock, kHalfBlock));
  }
  return lags;
}

// Refines the lag to a sample, at the start of the frame.
int RefineLag(ConstSamples frame, int length, int lag) {
  const ConstSamples later = frame.subspan(lag - 1, length + 2);
  std::array<int32_t, 3> correlations;
  Correlate(frame.first(length), later.data(), 1, Largest(later) > 5000 ? 2 : 0, correlations);
  return lag - 1 + IndexOfMax(correlations);
}

// Brings the prediction down to twice the level of what was concealed. Its end rises again towards the new
// frame.
void LimitLevel(ConstSamples concealed, Samples prediction) {
  constexpr int kRise = 16;
  const int shift = std::max(0, 22 - spl::NormShift32(std::max(Largest(concealed), Largest(prediction))));
  const int32_t concealed_energy = Energy(concealed, shift);
  const int32_t predicted_energy = Energy(prediction, shift);
  if (predicted_energy / 4 <= concealed_energy) return;
  const auto ratio = static_cast<int32_t>((int64_t{concealed_energy} << 16) / predicted_energy);
  const int factor = VrtcSpl_SqrtFloor(ratio << 14);  // the root in Q15: twice that in Q14
  for (int i = 0; i < Length(prediction); ++i) {
    const int rise = std::max(0, i - (Length(prediction) - kRise)) * (2048 - (factor >> 3));
    prediction[i] = static_cast<int16_t>((prediction[i] * (factor + rise / 2)) >> 14);
  }
}

// The end of the concealment hasn't been played yet: it fades into the new frame as seen a period back.
void BlendConcealment(Samples concealed, int lag) {
  std::array<int16_t, kMaxDelay> buffer;
  const Samples prediction = std::span(buffer).first(concealed.size());
  std::copy_n(concealed.data() + lag, concealed.size(), prediction.begin());
  LimitLevel(concealed, prediction);
  const int step = concealed.size() == kSubframeLength ? 400 : 202;
  for (int i = Length(concealed) - 1, weight = step; i >= 0; --i, weight += step) {
    concealed[i] =
        static_cast<int16_t>(((concealed[i] * weight) >> 14) + (((16384 - weight) * prediction[i]) >> 14));
  }
}

// Of a gap that a jitter buffer has filled nothing is known. The new frame is continued backwards into it,
// and two periods bring the filters up to speed.
void RestartAfterGap(IlbcDecoderRecord& record, Samples gap, int lag) {
  for (int16_t* sample = gap.data() + gap.size() - 1; sample >= gap.data(); --sample) *sample = sample[lag];
  record.synthesis_memory = {};
  record.high_pass = {};
  for (int pass = 0; pass < 2; ++pass) {
    FrameSamples period;
    std::copy_n(gap.data(), lag, period.begin());
    Synthesise(record, {&record.prev_synthesis_filters[record.subframes - 1], 1},
               std::span(period).first(lag));
  }
}

}  // namespace

int VrtcIlbcfix_EnhancerInterface(IlbcDecoderRecord& record, Samples excitation) {
  const Samples buffer = std::span(record.enhancer_buffer).first(kEnhancerLength);
  std::ranges::copy(excitation, std::shift_left(buffer.begin(), buffer.end(), Length(excitation)));
  const int blocks = Length(excitation) / kEnhancerBlockLength;
  const auto lags = NewLags(record);
  auto period = std::shift_left(record.enhancer_periods.begin(), record.enhancer_periods.end(), blocks);
  for (int k = 0; k < blocks; ++k) *period++ = static_cast<int16_t>(4 * lags[k]);

  const int delay = EnhancerDelay(record);
  const int first = kEnhancerLength - Length(excitation) - delay;
  int lag = lags[blocks - 1];
  if (record.enhancer_history == History::kConcealed) {
    lag = RefineLag(excitation, delay, lags[0]);
    BlendConcealment(buffer.subspan(first, delay), lag);
  } else if (record.enhancer_history == History::kConcealedOutside) {
    lag = RefineLag(excitation, delay, lags[1]);
    RestartAfterGap(record, buffer.subspan(first, delay), lag);
  }

  for (int start = 0; start < Length(excitation); start += kEnhancerBlockLength) {
    std::ranges::copy(VrtcIlbcfix_Enhancer(buffer, first + start, record.enhancer_periods),
                      &excitation[start]);
  }
  return lag;
}

}  // namespace ilbc
