/*
 * Judges from each block's energies and coherence which end is talking, and apart from that
 * whether there is any echo to suppress. TalkDetector gathers evidence until an end counts as
 * active, then looks only for signs that it has stopped; the tests depend on the routing. Update
 * must run once for each block, as its trends and counters advance with it. The ends influence
 * each other: the far end's stop sets the ringing flag, which makes near evidence harder to get on
 * some devices and ends with the near end's stop or after a wait. EchoPresenceDetector shares only
 * the far end's activity.
 */
#include "modules/audio_processing/echo_control_mobile/aecm_detectors.h"

#include "common_audio/routing_mode.h"

namespace VoctaRTC::aecm {
namespace {

bool IsSpeakerphone(const Observation& block) { return block.routing == kRoutingSpeakerphone; }
bool IsCoherent(const Observation& block) { return block.coherence >= 0.3f; }

bool IsLowBandLoud(const Energies& e) {
  // The smoothed level has to be high as well, so one loud block isn't enough.
  return e.now.low > e.low.range.at(0.7) && e.low.smoothed > e.low.range.middle();
}

// Whether there is what only a near voice gives: a loud near end that isn't like the far one, and reaches far
// down.
bool SoundsNear(const Observation& block) {
  const Energies& e = block.energies;
  return IsLowBandLoud(e) && e.low.range.span() > 600 && !IsCoherent(block) &&
         e.now.near > e.near.range.middle();
}

// Whether the near end is loud, and the far end hasn't been for long.
bool IsAloneAndLoud(const Observation& block) {
  const Energies& e = block.energies;
  return !IsCoherent(block) && e.now.near > e.near.range.middle() && e.far.deviation <= 49;
}

}  // namespace

void TalkDetector::Update(const Observation& block) {
  const Energies& e = block.energies;
  far_trend_.Add(e.far.change);
  // Evidence is gathered only until the end is active, and then stays at five until it stops. Weak
  // evidence must come in five blocks in a row, as a block with none sets it back to 0; sure
  // evidence is enough at once.
  if (!far_active()) Collect(far_evidence_, FarEvidence(block));
  if (far_active() && FarEndStops(block)) {
    far_evidence_ = 0;
    far_has_fallen_ = false;
    echo_rings_ = true;
  }

  near_echo_trend_.Add(e.near_echo.change);
  low_trend_.Add(e.low.change);
  // The five drops add up to the coherence of five blocks ago less the present one, so a positive
  // sum means that it has fallen.
  coherence_drop_.Add(previous_coherence_ - block.coherence);
  previous_coherence_ = block.coherence;
  // Cut to a whole number at each step: a steady sum of 100 gives 7, 13, 19, and stays at 86.
  near_echo_rise_ = static_cast<int>(0.07 * near_echo_trend_.sum() + 0.93 * near_echo_rise_);
  // Comes after the far end's part, because near evidence depends on far_active() and echo_rings_
  // as they are now. The far end's evidence above saw the near end as the previous block left it.
  if (!near_active()) Collect(near_evidence_, NearEvidence(block));
  if (near_active() && NearEndStops(block)) {
    near_evidence_ = near_quiet_blocks_ = 0;
    echo_rings_ = false;
  }
}

TalkDetector::Evidence TalkDetector::FarEvidence(const Observation& block) const {
  const Energies& e = block.energies;
  const Range& range = e.far.range;
  if (IsSpeakerphone(block) && block.is_starting) {
    // Five rises in a row are needed for one point, so it takes at least nine rising blocks to
    // make the far end active.
    const bool swells = far_trend_.rose_always() && far_trend_.sum() > 30;
    return swells && range.span() > 500 && e.now.far > range.middle() ? kSome : kNone;
  }
  // It takes more to interrupt the near end.
  if (near_active()) {
    const bool is_loud = e.now.far > range.at(0.7) && e.now.far_high > e.far_high.range.at(0.7);
    return is_loud && range.span() > 600 && e.far.smoothed > 3000 ? kSome : kNone;
  }
  if (e.now.far <= range.middle() || e.now.far_high <= e.far_high.range.middle() || range.span() <= 400)
    return kNone;
  if (IsSpeakerphone(block)) return e.far.smoothed > 3000 ? kSure : kNone;
  return e.far.smoothed > 2500 ? kSome : kNone;
}

bool TalkDetector::FarEndStops(const Observation& block) {
  constexpr int kQuietBlocks = 5;
  const Level& far = block.energies.far;
  // Once five blocks have passed without a rise, this stays set until the far end stops.
  far_has_fallen_ = far_has_fallen_ || far_trend_.rose_never();
  if (IsSpeakerphone(block)) {
    const bool is_quiet = far_has_fallen_ && far.smoothed < far.range.middle() && block.coherence < 0.6f;
    // During the start the far end can't stop. The full counter matters only if the routing then
    // changes: the next quiet block is enough there.
    if (block.is_starting) far_quiet_blocks_ = is_quiet ? kQuietBlocks : 0;
    return is_quiet && !block.is_starting;
  }
  const double quiet_level = block.routing == kRoutingEarpiece ? far.range.middle() : far.range.at(0.3);
  const bool is_quiet = far_has_fallen_ && far.slow < quiet_level && block.coherence < 0.4f;
  // Off the speakerphone, five quiet blocks in a row are needed; on it, one is enough.
  far_quiet_blocks_ = is_quiet ? far_quiet_blocks_ + 1 : 0;
  return far_quiet_blocks_ >= kQuietBlocks;
}

TalkDetector::Evidence TalkDetector::NearEvidence(const Observation& block) const {
  if (IsSpeakerphone(block)) {
    const bool is_tuned = block.device >= 2 && block.device <= 16;
    return is_tuned ? NearEvidenceOnTunedSpeakerphone(block) : NearEvidenceOnSpeakerphone(block);
  }
  const Energies& e = block.energies;
  // Off the speakerphone, near evidence needs a quiet far end, both now and in its slow average.
  if (std::max(e.now.far, e.far.slow) >= e.far.range.middle() || e.low.range.max() <= 2000) return kNone;
  if (SoundsNear(block) && low_trend_.sum() > 0 && e.near_echo_now() > e.near_echo.range.middle() &&
      e.now.far_high < e.far_high.range.middle()) {
    return kSure;
  }
  return IsAloneAndLoud(block) && e.now.low > e.low.range.middle() ? kSome : kNone;
}

TalkDetector::Evidence TalkDetector::NearEvidenceOnTunedSpeakerphone(const Observation& block) const {
  const Energies& e = block.energies;
  if (e.low.range.max() <= 2000) return kNone;
  if (!SoundsNear(block)) return !IsCoherent(block) && BreaksIntoEcho(e) ? kSure : kNone;
  const bool is_far_low = std::max(e.far.smoothed, e.now.far) < e.far.range.middle() &&
                          e.now.far_high < e.far_high.range.middle();
  // While the far end talks or its echo rings, a loud near end may be echo, so the far levels must
  // be low too.
  return (!far_active() && !echo_rings_) || is_far_low ? kSure : kNone;
}

TalkDetector::Evidence TalkDetector::NearEvidenceOnSpeakerphone(const Observation& block) const {
  const Energies& e = block.energies;
  const bool swells = near_echo_trend_.rose_always() && low_trend_.rose_always() && low_trend_.sum() > 160;
  if (swells && (!IsCoherent(block) || coherence_drop_.sum() > 0)) return kSure;
  if (SoundsNear(block) && low_trend_.sum() > 0 && e.near_echo_now() > e.near_echo.range.middle())
    return kSure;
  // Asked before the last test, so a block that passes both counts one point, not five.
  if (IsAloneAndLoud(block)) return kSome;
  return BreaksIntoEcho(e) ? kSure : kNone;
}

bool TalkDetector::BreaksIntoEcho(const Energies& e) const {
  return far_active() && IsLowBandLoud(e) && coherence_drop_.sum() > 1 && near_echo_rise_ > 30;
}

bool TalkDetector::NearEndStops(const Observation& block) {
  const Energies& e = block.energies;
  // Counts blocks of a steady near level, while the near end is active. The fiftieth in a row ends
  // the talk, whatever the other levels are.
  near_quiet_blocks_ = e.near.deviation > 199 ? 0 : near_quiet_blocks_ + 1;
  if (near_quiet_blocks_ > 49) return true;
  if (!IsSpeakerphone(block))
    return e.near.smoothed < e.near.range.at(0.3) && e.low.smoothed < e.low.range.middle();
  // A loud far end keeps the near level up with its echo, so on a speakerphone the low band tells
  // whether the near voice is gone.
  return e.now.far > e.far.range.middle() && e.now.far_high > e.far_high.range.middle() &&
         e.low.smoothed < e.low.range.quarter();
}

void TalkDetector::WaitForRingingToEnd(const Observation& block) {
  constexpr int kRingingBlocks = 626;
  // The count isn't reset when the near end's stop ends the ringing, so the 626 blocks, about 5 s
  // at 8 kHz, may come from several pauses. After them, the flag still waits for a narrow far
  // range and an incoherent block.
  if (echo_rings_) ringing_blocks_ = std::min(ringing_blocks_ + 1, kRingingBlocks);
  if (ringing_blocks_ < kRingingBlocks || block.energies.far.range.span() > 1499 || IsCoherent(block)) return;
  echo_rings_ = false;
  ringing_blocks_ = 0;
}

void EchoPresenceDetector::DetectEchoPresence(bool far_active, int delay_quality) {
  constexpr int kTimesUntilSure = 5;
  // The count is raised before the far end is looked at, so it goes on in silence. The quality is
  // taken in at most every 17th block; a 4096 brings the initial 8192 down to 7782, which is below
  // half.
  if (++blocks_ - last_update_ > 16 && far_active) {
    last_update_ = blocks_;
    if (delay_quality > 1024) quality_ = static_cast<int>(0.1 * delay_quality + 0.9 * quality_);
  }
  // Judged every 512 blocks, and no more once echo has been found five times: from then on it
  // counts as present until the detector is replaced.
  if (blocks_ % 512 != 0 || times_present_ >= kTimesUntilSure) return;
  is_absent_ = quality_ < kHalf;
  if (!is_absent_) {
    ++times_present_;
    times_absent_ = 0;
  } else if (times_absent_++ > 14) {
    // Reached at the sixteenth absence in a row, as the old count is compared. Fewer absences
    // leave the times present standing, so those five needn't be consecutive.
    times_present_ = 0;
  }
}

}  // namespace VoctaRTC::aecm
