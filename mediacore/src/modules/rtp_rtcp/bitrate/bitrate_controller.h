#pragma once

#include <cstdint>
#include <memory>

#include "modules/rtp_rtcp/rtcp/rtcp_defines.h"
#include "system_wrappers/threads/module.h"

namespace VoctaRTC {

class Clock;

class BitrateObserver {
 public:
  virtual ~BitrateObserver() = default;
  virtual void OnNetworkChanged(uint32_t bitrate_bps, uint8_t fraction_lost, uint32_t rtt_ms) = 0;
};

// Keeps the rate limits of the video senders. No RTCP feeds it, so its estimate stays at the start rate and
// its observers aren't called: the back channel steers the rate. Callable from any thread.
class BitrateController : public Module {
 public:
  static std::unique_ptr<BitrateController> CreateBitrateController(Clock* clock, bool enforce_min_bitrate);

  // It must not outlive the controller.
  virtual std::unique_ptr<RtcpBandwidthObserver> CreateRtcpBandwidthObserver() = 0;
  // Returns false while there is no estimate.
  virtual bool AvailableBandwidth(uint32_t* bandwidth_bps) const = 0;
  // Adds the observer or changes its rates. The start rate of a sole observer becomes the estimate.
  virtual void SetBitrateObserver(BitrateObserver* observer, uint32_t start_bps, uint32_t min_bps,
                                  uint32_t max_bps) = 0;
  virtual void RemoveBitrateObserver(BitrateObserver* observer) = 0;
  // Neither has an effect.
  virtual void EnforceMinBitrate(bool enforce) = 0;
  virtual void SetReservedBitrate(uint32_t reserved_bps) = 0;
};

}  // namespace VoctaRTC
