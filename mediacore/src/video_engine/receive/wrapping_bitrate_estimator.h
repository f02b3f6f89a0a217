#pragma once

#include <cstdint>
#include <memory>

#include "modules/rtp_rtcp/bitrate/remote_bitrate_estimator.h"
#include "modules/rtp_rtcp/rtcp/rtcp_defines.h"
#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {

// Estimates by absolute send times while packets carry them, otherwise by transmission time offsets. Each
// change begins with a new estimator.
class WrappingBitrateEstimator final : public RttObserver, public RemoteBitrateEstimator {
 public:
  WrappingBitrateEstimator(RemoteBitrateObserver& observer, Clock& clock, uint32_t min_bitrate_bps,
                           RateControlType control_type);

  void IncomingPacket(int64_t arrival_time_ms, int32_t payload_size, const RTPHeader& header) override;
  void OnRttUpdate(uint32_t rtt_ms) override;
  void RemoveStream(uint32_t ssrc) override;
  bool LatestEstimate(std::vector<uint32_t>* ssrcs, uint32_t* bitrate_bps) const override;
  bool GetStats(ReceiveBandwidthEstimatorStats* stats) const override;
  int32_t Process() override;
  int32_t TimeUntilNextProcess() override;

 private:
  void ChooseEstimator(const RTPHeader& header);
  void Replace(const RemoteBitrateEstimatorFactory& factory);

  RemoteBitrateObserver& observer_;
  Clock& clock_;
  const uint32_t min_bitrate_bps_;
  const RateControlType control_type_;

  mutable CriticalSection lock_;
  std::unique_ptr<RemoteBitrateEstimator> estimator_;
  bool uses_absolute_send_time_ = false;
  int packets_without_ = 0;
};

}  // namespace VoctaRTC
