#include "codecs/isac/fixed/signal/pitch_filter.h"

#include <cstdlib>
#include <utility>

#include "codecs/isac/fixed/arithmetic.h"
#include "common_audio/signal_processing/signal_processing_library.h"

namespace isacfix {
namespace {

using spl::Sat16;

// Lag and gain stay the same for a segment, and the shortest lag reaches back beyond it: its samples don't
// depend on each other.
constexpr int kSegmentLength = 12;
constexpr int kSegments = kPitchSubframeLength / kSegmentLength;
constexpr int kOneFifthQ15 = 6553;
constexpr int kHistory = IsacFixPitchFilterState::kHistory;
constexpr int kDamperDelay = 2;
constexpr int16_t kMaxGain = 1843;

constexpr int16_t kDampFilter[] = {-2294, 8192, 20972, 8192, -2294};
// Delays from half a sample more than the middle tap's, falling by eighths.
constexpr int16_t kIntrpCoef[8][9] = {
    {-367, 1090, -2706, 9945, 10596, -3318, 1626, -781, 287},
    {-325, 953, -2292, 7301, 12963, -3320, 1570, -743, 271},
    {-240, 693, -1622, 4634, 14809, -2782, 1262, -587, 212},
    {-125, 358, -817, 2144, 15982, -1668, 721, -329, 118},
    {0, 0, 0, 0, 16384, 0, 0, 0, 0},
    {118, -329, 721, -1668, 15982, 2144, -817, 358, -125},
    {212, -587, 1262, -2782, 14809, 4634, -1622, 693, -240},
    {271, -743, 1570, -3320, 12963, 7301, -2292, 953, -325},
};

using Segment = std::array<int16_t, kSegmentLength>;
using Signal = std::array<int16_t, kHistory + kBandLength + kLookahead>;
using Damper = decltype(IsacFixPitchFilterState::damper);

// The signal one lag before the segment that begins at `position`.
Segment Delayed(const Signal& signal, int position, int lag_q7) {
  lag_q7 = std::clamp(lag_q7, 18 << 7, 180 << 7);
  const int whole = (lag_q7 + 64) >> 7;
  const int fraction = ((whole * 128 - lag_q7) >> 4) + 4;
  // A fraction of 8 is the first row, one sample nearer.
  const int16_t* first = &signal[position - (whole - fraction / 8) - 4];
  const auto& taps = kIntrpCoef[fraction % 8];
  Segment delayed;
  for (int n = 0; n < kSegmentLength; ++n) {
    int32_t sum = 8192;
    for (int m = 0; m < std::ssize(taps); ++m) sum += first[n + m] * taps[m];
    delayed[n] = Sat16(sum >> 14);
  }
  return delayed;
}

Segment Damp(const Segment& in, int gain_q12, Damper& state) {
  constexpr int kMemory = std::tuple_size_v<Damper>;
  std::array<int16_t, kMemory + kSegmentLength> line;
  std::ranges::transform(in, std::ranges::copy(state, line.begin()).out,
                         [=](int16_t x) { return Sat16((gain_q12 * x + 2048) >> 12); });
  std::copy_n(&line[kSegmentLength], kMemory, state.begin());
  Segment out;
  for (int n = 0; n < kSegmentLength; ++n) {
    int32_t sum = 16384;
    for (int l = 0; l <= kMemory; ++l) sum += line[n + l] * kDampFilter[l];
    out[n] = Sat16(sum >> 15);
  }
  return out;
}

struct Pass {
  void VrtcIsacfix_PitchFilterCore(int lag_q7, int gain_q12) {
    const Segment pitch = Damp(Delayed(signal, kHistory + done + kDamperDelay, lag_q7), gain_q12, damper);
    for (const int16_t value : pitch) {
      const int16_t x = in[done];
      out[done] = Sat16(x - sign * value);
      signal[kHistory + done] = spl::AddSat16(x, out[done]);
      ++done;
    }
  }

  const int16_t* in;
  int16_t* out;
  int sign;
  Damper damper;
  Signal signal = {};
  int done = 0;
};

bool Jumps(int lag, int old_lag) { return 2 * lag > 3 * old_lag || 3 * lag < 2 * old_lag; }
int LagStep(int lag, int old_lag) { return ((lag - old_lag) * kOneFifthQ15 + 16384) >> 15; }

// Two sums that are halved together whenever one nears 31 bits.
class GainEstimate {
 public:
  explicit GainEstimate(int& frame_shift) : shift_(frame_shift) {}

  void Add(int16_t x, int16_t predicted) {
    const int32_t cross = x * predicted, square = predicted * predicted;
    if (std::max({std::abs(cross) >> shift_, square >> shift_, std::abs(correlation_), energy_}) >
        1073700000) {
      ++shift_;
      correlation_ >>= 1;
      energy_ >>= 1;
    }
    correlation_ += cross >> shift_;
    energy_ += square >> shift_;
  }

  // Half the ratio, since the filter's history holds the sum of its input and its output.
  int16_t Gain() const {
    if (correlation_ >= energy_) return kMaxGain;
    return static_cast<int16_t>(
        std::clamp<int32_t>(VrtcSpl_DivResultInQ31(correlation_, energy_) >> 20, 0, kMaxGain));
  }

 private:
  int& shift_;
  int32_t correlation_ = 1;
  int32_t energy_ = 1;
};

}  // namespace

void VrtcIsacfix_PitchFilter(const int16_t* in, int16_t* out, IsacFixPitchFilterState& state, Pitch pitch,
                             PitchFilterMode mode) {
  if (mode == kPostFilter) {
    for (int16_t& gain : pitch.gains) gain = static_cast<int16_t>((gain * 21299) >> 14);
  }
  if (Jumps(pitch.lags[0], state.old_lag)) {
    state.old_lag = pitch.lags[0];
    state.old_gain = pitch.gains[0];
  }
  Pass pass = {in, out, mode == kPostFilter ? -1 : 1, state.damper};
  std::ranges::copy(state.history, pass.signal.begin());
  int lag = 0, gain = 0;
  for (int k = 0; k < kPitchSubframes; ++k) {
    lag = std::exchange(state.old_lag, pitch.lags[k]);
    gain = std::exchange(state.old_gain, pitch.gains[k]);
    const int lag_step = LagStep(pitch.lags[k], lag);
    const int gain_step = ((pitch.gains[k] - gain) * kOneFifthQ15) >> 15;
    for (int i = 0; i < kSegments; ++i) pass.VrtcIsacfix_PitchFilterCore(lag += lag_step, gain += gain_step);
  }
  std::copy_n(&pass.signal[kBandLength], kHistory, state.history.begin());
  state.damper = pass.damper;
  while (mode == kPreFilterAhead && pass.done < kBandLength + kLookahead)
    pass.VrtcIsacfix_PitchFilterCore(lag, gain);
}

PitchGainsQ12 VrtcIsacfix_PitchFilterGains(const int16_t* in, IsacFixPitchFilterState& state,
                                           const PitchLagsQ7& lags) {
  Signal signal;
  std::copy_n(in, kBandLength, std::ranges::copy(state.history, signal.begin()).out);
  if (Jumps(lags[0], state.old_lag)) state.old_lag = lags[0];
  PitchGainsQ12 gains;
  int shift = 0;
  int position = kHistory;
  for (int k = 0; k < kPitchSubframes; ++k) {
    int lag = std::exchange(state.old_lag, lags[k]);
    const int lag_step = LagStep(lags[k], lag);
    GainEstimate estimate(shift);
    for (int i = 0; i < kSegments; ++i) {
      for (const int16_t predicted : Delayed(signal, position, lag += lag_step))
        estimate.Add(signal[position++], predicted);
    }
    gains[k] = estimate.Gain();
  }
  std::copy_n(&signal[kBandLength], kHistory, state.history.begin());
  state.old_gain = gains.back();
  return gains;
}

}  // namespace isacfix
