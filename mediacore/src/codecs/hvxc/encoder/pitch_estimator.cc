/*
 * Estimates the pitch of each frame from a high and a low band, then smooths it against the
 * neighbouring frames and a slowly updated global pitch. Three records form the history, with the
 * peaks of the last two frames beside them. With look-ahead the answer is for the middle frame,
 * one frame late, so both neighbours can help. The tracked pitch is written back into the history,
 * where later frames rely on it.
 */
#include "codecs/hvxc/encoder/pitch_estimator.h"

#include <algorithm>

namespace hvxc {
namespace {

constexpr size_t kPeaksOfNoise = 40;
constexpr float kReliable = 0.7f;  // a correlation that needs no help from the neighbours

// Returns null where neither is convincing.
const BandResult* BetterBand(const BandResult& high, const BandResult& low, float global) {
  // The low band wins if the two agree within 4%, if the high band has too many peaks to be
  // voiced, or if the low one correlates clearly better.
  if (Within(low.pitch, high.pitch, 0.96f, 1.04f) || high.peaks.count > kPeaksOfNoise ||
      low.record.correlation > 1.2f * high.record.correlation) {
    return &low;
  }
  if (global != 0) return std::abs(low.pitch - global) <= std::abs(high.pitch - global) ? &high : &low;
  return high.record.peak_ratio > 1.2f * low.record.peak_ratio ? &low : nullptr;
}

}  // namespace

PitchEstimate PitchEstimator::pitch_estimation(const Window& window, bool previous_voiced, bool look_ahead) {
  const Window& filtered = IPC_hp_filterp_.Filter(window);
  const Balance balance = FreqBalance(filtered, filtered);
  // The shift comes before the context is built, so middle_ is by then the previous frame.
  shift_ngbPrm();

  // The global pitch is read before CheckGlobalPitch takes in the new frame, and TrackingPitch1FA
  // needs that earlier value.
  const PitchContext context{.previous = middle_,
                             .global_pitch = global_.global_pitch(),
                             .prevGp = global_.prevGp(),
                             .level = balance.level};
  const Window residual = PitchResidual(window);
  const BandResult high = GetPitchNFD(residual, Band::kAbove3000Hz, context);
  DecidePitchPrm(high, GetPitchNFD(residual, Band::kBelow1000Hz, context));
  global_.CheckGlobalPitch(newest_, middle_.pitch, balance);

  PitchRecord& record = look_ahead ? middle_ : newest_;
  record.pitch =
      look_ahead ? TrackingPitch1FA(previous_voiced, context.global_pitch) : TrackingPitch(previous_voiced);
  return {.lag = record.pitch != 0 ? record.pitch : kUnvoicedLag,
          .correlation = record.correlation,
          .high_band_correlation = high.record.strongest_peak};
}

void PitchEstimator::shift_ngbPrm() {
  oldest_ = middle_;
  middle_ = newest_;
  // From here on peaks_before_ goes with middle_, and peaks_ with the frame about to be analysed.
  peaks_before_ = peaks_;
}

void PitchEstimator::DecidePitchPrm(const BandResult& high, const BandResult& low) {
  // The low band's record stands if neither band convinces; peaks_ then still holds the last ones
  // chosen.
  newest_ = low.record;
  if (const BandResult* chosen = BetterBand(high, low, global_.global_pitch())) {
    newest_.pitch = chosen->pitch;
    newest_.peak_ratio = chosen->record.peak_ratio;
    newest_.correlation = chosen->record.correlation;
    peaks_ = chosen->peaks;
  }
  newest_.strongest_lag = static_cast<float>(peaks_.lag(0));
}

float PitchEstimator::TrackingPitch(bool previous_voiced) const {
  const PitchRecord& previous = middle_;
  const PitchRecord& current = newest_;
  const float global = global_.global_pitch();
  // After an unvoiced frame the previous pitch is no guide, so only the global one can correct an
  // octave error.
  if (!previous_voiced) return Ambiguous(current.pitch, global) ? global : current.pitch;
  if (global != 0) return TrackAroundGlobalPitch();
  if (!Ambiguous(current.pitch, previous.pitch)) return GetStdPch2Elms(current, previous, peaks_);
  // The two are a multiple apart, so a mean or a nearby peak can't reconcile them; the better
  // correlation decides.
  return current.correlation > previous.correlation ? current.pitch : previous.pitch;
}

float PitchEstimator::TrackAroundGlobalPitch() const {
  const PitchRecord& previous = middle_;
  const PitchRecord& current = newest_;
  const float global = global_.global_pitch();
  const bool previous_off = Ambiguous(previous.pitch, global);
  if (Ambiguous(current.pitch, global)) {
    // A pitch that seems a multiple of the global one is still believed if the previous frame had
    // about the same.
    if (Within(current.pitch, previous.pitch)) return current.pitch;
    if (previous_off) return global;
    const bool seen = current.pitch < 1.2f * global_.gpMax() && Within(current.pitch, previous.strongest_lag);
    return seen ? current.pitch : previous.pitch;
  }
  if (previous_off) {
    return Within(previous.strongest_lag, current.strongest_lag) ? current.strongest_lag : current.pitch;
  }
  if (Within(previous.pitch, current.pitch) || Within(global, current.pitch)) return current.pitch;
  // Neither neighbour supports the new pitch and the previous one has left the global pitch too,
  // so correlation decides.
  if (!Within(global, previous.pitch)) return GetStdPch2Elms(current, previous, peaks_);
  // The previous pitch fits the global one, so the new one must be better in both measures to
  // replace it.
  const bool clearer = current.correlation > previous.correlation && current.peak_ratio > previous.peak_ratio;
  return clearer ? current.pitch : previous.pitch;
}

// `global` is the global pitch as it stood after the middle frame.
float PitchEstimator::TrackingPitch1FA(bool previous_voiced, float global) const {
  const auto with = [&](const PitchRecord& other) { return GetStdPch2Elms(middle_, other, peaks_before_); };
  if (previous_voiced && global == 0) {
    return Ambiguous(oldest_.pitch, newest_.pitch) ? with(oldest_) : GetStdPch3Elms();
  }
  // An unvoiced frame helps as little as one that is an octave off.
  const bool oldest_off = !previous_voiced || Ambiguous(oldest_.pitch, global);
  const bool middle_off = Ambiguous(middle_.pitch, global);
  const bool newest_off = Ambiguous(newest_.pitch, global);
  // Each neighbour is used only if it isn't a multiple of the global pitch; if all three are, the
  // global pitch itself is the answer.
  if (oldest_off && middle_off) return newest_off ? global : newest_.pitch;
  if (oldest_off) return newest_off ? middle_.pitch : with(newest_);
  if (middle_off) return oldest_.pitch;
  // The oldest frame and the middle one both fit here, so the newest is left out if it disagrees
  // by a multiple.
  if (newest_off || Ambiguous(newest_.pitch, middle_.pitch)) return with(oldest_);
  return Ambiguous(oldest_.pitch, middle_.pitch) ? with(newest_) : GetStdPch3Elms();
}

float PitchEstimator::GetStdPch2Elms(const PitchRecord& current, const PitchRecord& other,
                                     const Peaks& correlation) const {
  // A correlation of 0.75 stands even against 0.9, but 0.5 against 0.6 gives way to a search near
  // the other pitch.
  const bool stands = current.correlation >= other.correlation || current.correlation > kReliable;
  return stands ? current.pitch : p_scan(correlation, other.pitch);
}

float PitchEstimator::GetStdPch3Elms() const {
  // Of the two neighbours, only the one with the better correlation is compared with the middle
  // frame.
  return GetStdPch2Elms(middle_, newest_.correlation > oldest_.correlation ? newest_ : oldest_,
                        peaks_before_);
}

// The strongest of the newest peaks near `target`, if `correlation` shows it at all.
float PitchEstimator::p_scan(const Peaks& correlation, float target) const {
  if (correlation.r[0] == 0) return 0;
  const auto lags = peaks_.lags();
  // The lags are sorted by height, so the first match is the strongest. A target of 52 accepts
  // lags from 43 to 62.
  const auto near = std::ranges::find_if(
      lags, [&](int lag) { return Within(static_cast<float>(lag), target, 0.81f, 1.2f); });
  // The lag comes from the newest peaks but its strength from `correlation`, which may be that of
  // the frame before. Below a tenth, the target itself is used as a whole lag.
  if (near == lags.end() || correlation.Normalised(*near) < 0.1f) return std::trunc(target);
  return static_cast<float>(*near);
}

}  // namespace hvxc
