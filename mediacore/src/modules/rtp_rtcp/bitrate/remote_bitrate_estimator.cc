/*
 * Feeds each packet to the detector of its stream and to one byte counter shared by all streams.
 * UpdateEstimate merges the detectors' states into one input, lets the rate control choose a
 * target, tells the observer and hands the region back to the detectors. It runs from Process on a
 * timer and from IncomingPacket on over-use. One lock covers the lot and is taken again in nested
 * calls, so it must stay recursive.
 */
#include "modules/rtp_rtcp/bitrate/remote_bitrate_estimator.h"

#include <algorithm>
#include <map>
#include <optional>

#include "modules/rtp_rtcp/bitrate/bit_rate_stats.h"
#include "modules/rtp_rtcp/bitrate/overuse_detector.h"
#include "modules/rtp_rtcp/bitrate/remote_rate_control.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {
namespace {

constexpr int64_t kProcessIntervalMs = 1000;
constexpr int64_t kStreamTimeOutMs = 2000;

class RemoteBitrateEstimatorSingleStream final : public RemoteBitrateEstimator {
 public:
  RemoteBitrateEstimatorSingleStream(RemoteBitrateObserver* observer, Clock& clock)
      : observer_(observer), clock_(clock) {}

  void IncomingPacket(int64_t arrival_time_ms, int32_t payload_size, const RTPHeader& header) override {
    std::scoped_lock hold(lock_);
    // The first packet of a stream creates its detector.
    OveruseDetector& detector = detectors_[header.ssrc];
    incoming_bitrate_.Update(payload_size, arrival_time_ms);
    const BandwidthUsage before = detector.State();
    // The offset moves the timestamp from sampling towards sending, so a delay inside the sender
    // isn't taken for a queue on the path.
    detector.Update(payload_size, header.timestamp + header.extension.transmission_time_offset,
                    arrival_time_ms);
    if (detector.State() != kBwOverusing) return;
    // New over-use acts at once. While it lasts, the rate control sets the pace of further cuts,
    // or each packet would lower the rate again.
    if (before != kBwOverusing ||
        rate_control_.TimeToReduceFurther(arrival_time_ms, incoming_bitrate_.BitRate(arrival_time_ms))) {
      UpdateEstimate(arrival_time_ms);
    }
  }

  int32_t TimeUntilNextProcess() override {
    std::scoped_lock hold(lock_);
    // The first call is due right away.
    if (!last_process_ms_) return 0;
    return static_cast<int32_t>(*last_process_ms_ + kProcessIntervalMs - clock_.TimeInMilliseconds());
  }

  int32_t Process() override {
    std::scoped_lock hold(lock_);
    if (TimeUntilNextProcess() > 0) return 0;
    last_process_ms_ = clock_.TimeInMilliseconds();
    UpdateEstimate(*last_process_ms_);
    return 0;
  }

  void OnRttUpdate(uint32_t rtt_ms) override {
    std::scoped_lock hold(lock_);
    rate_control_.SetRtt(rtt_ms);
  }

  void RemoveStream(uint32_t ssrc) override {
    std::scoped_lock hold(lock_);
    detectors_.erase(ssrc);
  }

  bool LatestEstimate(std::vector<uint32_t>* ssrcs, uint32_t* bitrate_bps) const override {
    std::scoped_lock hold(lock_);
    if (!rate_control_.ValidEstimate()) return false;
    *ssrcs = Ssrcs();
    *bitrate_bps = ssrcs->empty() ? 0 : rate_control_.LatestEstimate();
    return true;
  }

  bool GetStats(ReceiveBandwidthEstimatorStats* stats) const override { return false; }

 private:
  void UpdateEstimate(int64_t now_ms) {
    // Silent streams go first, since a detector that gets no packets would keep its last state and
    // could hold the rate down for good.
    std::erase_if(detectors_, [&](const auto& entry) {
      return now_ms - entry.second.time_of_last_received_packet() > kStreamTimeOutMs;
    });
    if (detectors_.empty()) return rate_control_.Reset();

    // The noise starts at 0 in place of the default 1, because the loop adds up a mean: variances
    // of 40 and 60 give 50.
    RateControlInput input{.incoming_bitrate = incoming_bitrate_.BitRate(now_ms), .noise_variance = 0};
    for (const auto& [ssrc, detector] : detectors_) {
      // Relies on the order of the enum: over-use in one stream outweighs the others.
      input.bandwidth_state = std::max(input.bandwidth_state, detector.State());
      input.noise_variance += detector.NoiseVar() / static_cast<double>(detectors_.size());
    }
    // Update must come first, as it stores the input that UpdateBandwidthEstimate uses up. The
    // region it returns is the one before this change, so the detectors learn of a new region at
    // the next update.
    const RateControlRegion region = rate_control_.Update(input, now_ms);
    const uint32_t target = rate_control_.UpdateBandwidthEstimate(now_ms);
    if (observer_ && rate_control_.ValidEstimate()) observer_->OnReceiveBitrateChanged(Ssrcs(), target);
    for (auto& [ssrc, detector] : detectors_) detector.SetRateControlRegion(region);
  }

  std::vector<uint32_t> Ssrcs() const {
    std::vector<uint32_t> ssrcs;
    for (const auto& [ssrc, detector] : detectors_) ssrcs.push_back(ssrc);
    return ssrcs;
  }

  RemoteBitrateObserver* const observer_;
  Clock& clock_;
  mutable CriticalSection lock_;
  std::map<uint32_t, OveruseDetector> detectors_;
  BitRateStats incoming_bitrate_;
  RemoteRateControl rate_control_;
  std::optional<int64_t> last_process_ms_;
};

}  // namespace

std::unique_ptr<RemoteBitrateEstimator> RemoteBitrateEstimatorFactory::Create(
    RemoteBitrateObserver* observer, Clock* clock, RateControlType control_type,
    uint32_t min_bitrate_bps) const {
  return std::make_unique<RemoteBitrateEstimatorSingleStream>(observer, *clock);
}

}  // namespace VoctaRTC
