/*
 * Holds one send rate and the summed limits of the registered observers behind a lock.
 * SetBitrateObserver is what writes the estimate and the limits, and AvailableBandwidth reads the
 * estimate back. The limits are stored but not applied to the estimate. Process does no more than
 * restart the 25 ms timer that TimeUntilNextProcess counts down.
 */
#include "modules/rtp_rtcp/bitrate/bitrate_controller.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "system_wrappers/clock.h"

namespace VoctaRTC {
namespace {

constexpr int64_t kProcessIntervalMs = 25;

// No RTCP is received, so nobody calls it.
class RtcpBandwidthObserverImpl final : public RtcpBandwidthObserver {
  void OnReceivedEstimatedBitrate(uint32_t) override {}
  void OnReceivedRtcpReceiverReport(std::span<const RTCPReportBlock>, uint16_t, int64_t) override {}
};

// In bit/s.
struct SendSideBandwidthEstimation {
  void SetSendBitrate(uint32_t value) { bitrate = value; }
  void SetMinMaxBitrate(uint32_t min, uint32_t max) {
    min_bitrate = min;
    max_bitrate = max;
  }

  uint32_t bitrate = 0;
  uint32_t min_bitrate = 0;
  uint32_t max_bitrate = 0;
};

class BitrateControllerImpl final : public BitrateController {
 public:
  explicit BitrateControllerImpl(Clock& clock) : clock_(clock), last_update_ms_(clock.TimeInMilliseconds()) {}

  std::unique_ptr<RtcpBandwidthObserver> CreateRtcpBandwidthObserver() override {
    return std::make_unique<RtcpBandwidthObserverImpl>();
  }

  bool AvailableBandwidth(uint32_t* bandwidth_bps) const override {
    std::scoped_lock hold(lock_);
    // Zero stands for no estimate, and the output is then left untouched.
    if (estimator_.bitrate == 0) return false;
    *bandwidth_bps = estimator_.bitrate;
    return true;
  }

  void SetBitrateObserver(BitrateObserver* observer, uint32_t start_bps, uint32_t min_bps,
                          uint32_t max_bps) override {
    std::scoped_lock hold(lock_);
    observers_[observer] = {min_bps, max_bps};
    // The count is also 1 when a sole observer registers again, so its new start rate replaces the
    // old one. With a second observer present, the start rate is ignored.
    if (observers_.size() == 1) estimator_.SetSendBitrate(start_bps);
    // Summed afresh from the map, so an observer that changes its limits isn't counted twice.
    Limits sum;
    for (const auto& [other, limits] : observers_) {
      sum.min_bps += limits.min_bps;
      sum.max_bps += limits.max_bps;
    }
    estimator_.SetMinMaxBitrate(sum.min_bps, sum.max_bps);
  }

  void RemoveBitrateObserver(BitrateObserver* observer) override {
    std::scoped_lock hold(lock_);
    // The estimate stays, even when the last observer goes.
    observers_.erase(observer);
  }

  void EnforceMinBitrate(bool enforce) override {}
  void SetReservedBitrate(uint32_t reserved_bps) override {}

  int32_t TimeUntilNextProcess() override {
    std::scoped_lock hold(lock_);
    // With the last call at 1000 and the clock at 1010, 15 ms are left; a late call gets 0, not a
    // negative time.
    const int64_t left = last_update_ms_ + kProcessIntervalMs - clock_.TimeInMilliseconds();
    return static_cast<int32_t>(std::max<int64_t>(left, 0));
  }

  int32_t Process() override {
    std::scoped_lock hold(lock_);
    last_update_ms_ = clock_.TimeInMilliseconds();
    return 0;
  }

 private:
  struct Limits {
    uint32_t min_bps = 0;
    uint32_t max_bps = 0;
  };

  Clock& clock_;
  mutable std::mutex lock_;
  SendSideBandwidthEstimation estimator_;
  // Keyed by address and not owned. The pointers aren't followed here.
  std::map<BitrateObserver*, Limits> observers_;
  int64_t last_update_ms_;
};

}  // namespace

std::unique_ptr<BitrateController> BitrateController::CreateBitrateController(Clock* clock,
                                                                              bool enforce_min_bitrate) {
  return std::make_unique<BitrateControllerImpl>(*clock);
}

}  // namespace VoctaRTC
