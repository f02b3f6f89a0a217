/*
 * Turns frame arrivals and delay settings into render times and decode deadlines.
 * IncomingTimestamp feeds the extrapolator, RenderTimeMs adds the delay in use to the arrival it
 * predicts, and the UpdateCurrentDelay overloads move that delay towards TargetVideoDelay. Methods
 * that hold lock_ call others that take it, so it has to be re-entrant. The extrapolator has its
 * own lock, which is taken inside lock_ and not the other way round.
 */
#include "modules/video_coding/timing/timing.h"

#include <algorithm>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr int64_t kMaxDelayChangeMsPerS = 100;

}  // namespace

VCMTiming::VCMTiming(Clock& clock, int32_t trace_id, const VCMTiming* master)
    : trace_id_(trace_id),
      master_(master == nullptr),
      extrapolator_(master ? master->extrapolator_
                           : std::make_shared<VCMTimestampExtrapolator>(clock, trace_id)) {}

void VCMTiming::Reset() {
  std::scoped_lock hold(lock_);
  // The extrapolator may be shared; the other instance then loses its line as well.
  extrapolator_->Reset();
  codec_timer_.Reset();
  render_delay_ = kDefaultRenderDelay;
  jitter_delay_ = current_delay_ = 0;
  previous_timestamp_.reset();
}

void VCMTiming::ResetDecodeTime() {
  std::scoped_lock hold(lock_);
  codec_timer_.Reset();
}

void VCMTiming::set_render_delay(uint32_t delay) {
  std::scoped_lock hold(lock_);
  render_delay_ = delay;
}

void VCMTiming::set_min_playout_delay(uint32_t delay) {
  std::scoped_lock hold(lock_);
  min_playout_delay_ = delay;
}

void VCMTiming::set_max_playout_delay(uint32_t delay) {
  std::scoped_lock hold(lock_);
  max_playout_delay_ = delay;
}

void VCMTiming::SetJitterDelay(uint32_t delay) {
  std::scoped_lock hold(lock_);
  if (delay == jitter_delay_) return;
  if (master_)
    Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_, "Desired jitter buffer level: %u ms", delay);
  jitter_delay_ = delay;
  // From 0 the first value is taken at once instead of being approached in steps.
  if (current_delay_ == 0) current_delay_ = delay;
}

void VCMTiming::UpdateCurrentDelay(uint32_t timestamp) {
  std::scoped_lock hold(lock_);
  const uint32_t target = TargetVideoDelay();
  if (current_delay_ == 0 || !previous_timestamp_) {
    current_delay_ = target;
  } else if (current_delay_ != target) {
    // The signed difference counts across the wrap. A step of 3000 ticks, a thirtieth of a second,
    // allows a change of 3 ms.
    const auto ticks = static_cast<int32_t>(timestamp - *previous_timestamp_);
    const int64_t max_change = ticks * kMaxDelayChangeMsPerS / 90000;
    // Frames less than 900 ticks apart allow no whole ms. Returning before the timestamp is stored
    // lets their time add up; a repeated or older timestamp changes nothing either.
    if (max_change <= 0) return;
    // In 64 bits the lower bound can fall below zero without wrapping; the result stays between
    // the present delay and the target.
    current_delay_ = std::clamp<int64_t>(target, current_delay_ - max_change, current_delay_ + max_change);
  }
  previous_timestamp_ = timestamp;
}

void VCMTiming::UpdateCurrentDelay(int64_t render_time, int64_t decode_start) {
  std::scoped_lock hold(lock_);
  const int64_t late = decode_start - LatestDecodeStart(render_time);
  // With 89 in use, a target of 200 and a frame 30 late, the delay becomes 119. A delay above the
  // target drops to it here in one step.
  if (late >= 0) current_delay_ = std::min<int64_t>(current_delay_ + late, TargetVideoDelay());
}

void VCMTiming::StopDecodeTimer(uint32_t timestamp, int64_t decode_start, int64_t now) {
  std::scoped_lock hold(lock_);
  // A negative result marks a failure and is kept, so GetTimings reports it too.
  last_decode_time_ = codec_timer_.StopTimer(decode_start, now);
  if (last_decode_time_ < 0) {
    Trace::Add(kTraceError, kTraceVideoCoding, trace_id_, "Codec timer error: %d", last_decode_time_);
  }
  if (master_) {
    Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_,
               "Frame decoded: time_stamp=%u dec_time=%d max_dec_time=%u, at %u", timestamp,
               last_decode_time_, codec_timer_.RequiredDecodeTimeMs(), static_cast<uint32_t>(now));
  }
}

void VCMTiming::IncomingTimestamp(uint32_t timestamp, int64_t now) {
  // Needs no lock_: the pointer is const and the extrapolator locks itself.
  extrapolator_->Update(now, timestamp, master_);
}

int64_t VCMTiming::RenderTimeMs(uint32_t timestamp, int64_t now) const {
  std::scoped_lock hold(lock_);
  const int64_t arrival = extrapolator_->ExtrapolateLocalTime(timestamp);
  // Until a timestamp has arrived, now is the base. The minimum holds here at once, even while
  // current_delay_ still creeps up to it.
  const int64_t render_time = (arrival == -1 ? now : arrival) + std::max(current_delay_, min_playout_delay_);
  if (master_) {
    Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_, "ExtrapolateLocalTime(%u)=%u ms", timestamp,
               static_cast<uint32_t>(arrival));
    Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_,
               "Frame %u is due at %u: render=%u jitter=%u max_decode=%d min_playout=%u", timestamp,
               static_cast<uint32_t>(render_time), render_delay_, jitter_delay_,
               codec_timer_.RequiredDecodeTimeMs(), min_playout_delay_);
  }
  return render_time;
}

uint32_t VCMTiming::MaxWaitingTime(int64_t render_time, int64_t now) const {
  std::scoped_lock hold(lock_);
  // The signed difference turns a missed deadline into 0 instead of a huge wait.
  return std::max<int64_t>(LatestDecodeStart(render_time) - now, 0);
}

bool VCMTiming::EnoughTimeToDecode(uint32_t available) const {
  std::scoped_lock hold(lock_);
  // At least 1 ms is assumed for decoding, so less than 2 available is not enough even before
  // anything was measured.
  return std::max<uint32_t>(codec_timer_.RequiredDecodeTimeMs(), 1) < available;
}

uint32_t VCMTiming::TargetVideoDelay() const {
  std::scoped_lock hold(lock_);
  const uint32_t max_decode = codec_timer_.RequiredDecodeTimeMs();
  Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_,
             "Delay: min_playout=%u jitter=%u max_decode=%u render=%u", min_playout_delay_, jitter_delay_,
             max_decode, render_delay_);
  // The maximum is applied last and wins over a larger minimum: a minimum of 200 and a maximum of
  // 100 give 100.
  return std::min(std::max(min_playout_delay_, jitter_delay_ + max_decode + render_delay_),
                  max_playout_delay_);
}

VCMTiming::Timings VCMTiming::GetTimings() const {
  std::scoped_lock hold(lock_);
  return {.decode = last_decode_time_,
          .max_decode = codec_timer_.RequiredDecodeTimeMs(),
          .current_delay = static_cast<int32_t>(current_delay_),
          .target_delay = static_cast<int32_t>(TargetVideoDelay()),
          .jitter_delay = static_cast<int32_t>(jitter_delay_),
          .min_playout_delay = static_cast<int32_t>(min_playout_delay_),
          .render_delay = static_cast<int32_t>(render_delay_)};
}

// The caller holds lock_. A frame due at 100, with 20 for decoding and 10 for rendering, must
// start by 70.
int64_t VCMTiming::LatestDecodeStart(int64_t render_time) const {
  return render_time - codec_timer_.RequiredDecodeTimeMs() - render_delay_;
}

}  // namespace VoctaRTC
