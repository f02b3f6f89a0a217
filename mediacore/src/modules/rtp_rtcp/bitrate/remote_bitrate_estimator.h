#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "common_rtp/rtp_records.h"
#include "system_wrappers/threads/module.h"

namespace VoctaRTC {

class Clock;

enum RateControlType : int32_t { kMimdControl = 0, kAimdControl = 1 };

class RemoteBitrateObserver {
 public:
  virtual ~RemoteBitrateObserver() = default;
  // Called under the estimator's recursive lock.
  virtual void OnReceiveBitrateChanged(const std::vector<uint32_t>& ssrcs, uint32_t bitrate_bps) = 0;
};

// No estimator keeps statistics.
struct ReceiveBandwidthEstimatorStats {};

// Estimates what the path from a sender can carry, from the times at which its packets arrive. The estimate
// moves once a second in Process, and at once when a packet shows over-use. Callable from any thread.
class RemoteBitrateEstimator : public Module {
 public:
  virtual void IncomingPacket(int64_t arrival_time_ms, int32_t payload_size, const RTPHeader& header) = 0;
  virtual void OnRttUpdate(uint32_t rtt_ms) = 0;
  virtual void RemoveStream(uint32_t ssrc) = 0;
  // Returns false until packets have come for more than half a second.
  virtual bool LatestEstimate(std::vector<uint32_t>* ssrcs, uint32_t* bitrate_bps) const = 0;
  virtual bool GetStats(ReceiveBandwidthEstimatorStats* stats) const = 0;
};

struct RemoteBitrateEstimatorFactory {
  virtual ~RemoteBitrateEstimatorFactory() = default;
  // The control type and the minimum aren't used.
  virtual std::unique_ptr<RemoteBitrateEstimator> Create(RemoteBitrateObserver* observer, Clock* clock,
                                                         RateControlType control_type,
                                                         uint32_t min_bitrate_bps) const;
};

// Makes the same estimator, which goes by RTP timestamps.
struct AbsoluteSendTimeRemoteBitrateEstimatorFactory : RemoteBitrateEstimatorFactory {};

}  // namespace VoctaRTC
