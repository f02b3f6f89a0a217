#pragma once

#include <cstdint>
#include <mutex>
#include <vector>

#include "modules/rtp_rtcp/bitrate/remote_bitrate_estimator.h"
#include "modules/rtp_rtcp/rtp_rtcp.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {

// Has one RTP module report the estimated receive bitrate: every 200 ms at most, but at once when it falls.
// Modules are lent until they are removed.
class VieRemb final : public RemoteBitrateObserver {
 public:
  void AddReceiveChannel(RtpRtcp* module) { Add(receive_channels_, module); }
  void RemoveReceiveChannel(RtpRtcp* module) { Remove(receive_channels_, module); }
  // The first of these modules sends the reports; without any, the first receive channel does.
  void AddRembSender(RtpRtcp* module) { Add(senders_, module); }
  void RemoveRembSender(RtpRtcp* module) { Remove(senders_, module); }
  bool InUse() const;

  void OnReceiveBitrateChanged(const std::vector<uint32_t>& ssrcs, uint32_t bitrate_bps) override;

 private:
  using Modules = std::vector<RtpRtcp*>;

  void Add(Modules& modules, RtpRtcp* module);
  void Remove(Modules& modules, RtpRtcp* module);

  mutable std::mutex lock_;
  Modules receive_channels_;
  Modules senders_;
  int64_t last_remb_ms_ = TickTime::Milliseconds();
  uint32_t last_remb_bps_ = 0;
  uint32_t estimate_bps_ = 0;
};

}  // namespace VoctaRTC
