/*
 * Keeps lists of lent RTP modules and picks from them, at each report, the one that sends; one
 * lock guards the lists and the rate state.
 */
#include "video_engine/receive/vie_remb.h"

#include <algorithm>

namespace VoctaRTC {
namespace {

constexpr int64_t kRembIntervalMs = 200;
constexpr uint32_t kUrgentBelowPercent = 97;

}  // namespace

void VieRemb::Add(Modules& modules, RtpRtcp* module) {
  std::scoped_lock hold(lock_);
  if (std::ranges::count(modules, module) == 0) modules.push_back(module);
}

void VieRemb::Remove(Modules& modules, RtpRtcp* module) {
  std::scoped_lock hold(lock_);
  std::erase(modules, module);
}

bool VieRemb::InUse() const {
  std::scoped_lock hold(lock_);
  return !receive_channels_.empty() || !senders_.empty();
}

void VieRemb::OnReceiveBitrateChanged(const std::vector<uint32_t>& ssrcs, uint32_t bitrate_bps) {
  std::unique_lock hold(lock_);
  const int64_t now_ms = TickTime::Milliseconds();
  // The fall counts from the latest estimate, sent or not: with 1,000,000 both sent and estimated
  // last, 960,000 is below 970,000 and doesn't wait.
  const bool has_fallen = last_remb_bps_ > 0 && last_remb_bps_ - estimate_bps_ + bitrate_bps <
                                                    last_remb_bps_ * kUrgentBelowPercent / 100;
  estimate_bps_ = bitrate_bps;
  if (!has_fallen && now_ms - last_remb_ms_ < kRembIntervalMs) return;
  // The interval starts anew even if the next line finds nothing to send.
  last_remb_ms_ = now_ms;
  if (ssrcs.empty() || receive_channels_.empty()) return;

  RtpRtcp* const sender = senders_.empty() ? receive_channels_.front() : senders_.front();
  last_remb_bps_ = bitrate_bps;
  // Unlocked first, so that a call back into this object can't deadlock.
  hold.unlock();
  sender->SetREMBData(bitrate_bps, ssrcs);
}

}  // namespace VoctaRTC
