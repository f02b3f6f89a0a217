#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "modules/rtp_rtcp/rtcp/rtcp_defines.h"
#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {

// The receiving half of RTCP. No packet reaches it, so it answers as for a peer that has never reported; it
// keeps its settings and observers. Results are 0 or -1, and outputs may be null. Callable from any thread.
class RTCPReceiver {
 public:
  explicit RTCPReceiver(int32_t id);
  ~RTCPReceiver();

  void ChangeUniqueId(int32_t id) { id_ = id; }
  // Any may be null.
  void RegisterRtcpObservers(RtcpIntraFrameObserver* intra_frame,
                             std::unique_ptr<RtcpBandwidthObserver> bandwidth, RtcpFeedback* feedback);

  RTCPMethod Status() const { return method_; }
  int32_t SetRTCPStatus(RTCPMethod method);
  // The SSRCs are our own. The intra-frame observer hears of a new main SSRC.
  void SetSsrcs(uint32_t main_ssrc, std::set<uint32_t> registered_ssrcs);
  uint32_t RemoteSSRC() const { return remote_ssrc_; }
  int32_t SetRemoteSSRC(uint32_t ssrc);

  // A round-trip time that was measured elsewhere, in ms.
  uint16_t RTT() const { return rtt_ms_; }
  int32_t SetRTT(uint16_t rtt_ms);

  // What report blocks would tell.
  int32_t RTT(uint32_t remote_ssrc, uint16_t* last, uint16_t* average, uint16_t* minimum,
              uint16_t* maximum) const {
    return -1;
  }
  int32_t ResetRTT(uint32_t remote_ssrc);
  int32_t StatisticsReceived(std::vector<RTCPReportBlock>* blocks) const { return 0; }
  int64_t LastReceived() const { return 0; }
  int64_t LastReceivedReceiverReport() const { return -1; }
  bool RtcpRrTimeout(int64_t interval_ms) const { return false; }
  bool RtcpRrSequenceNumberTimeout(int64_t interval_ms) const { return false; }

  // What sender reports and the other packets would tell.
  int32_t NTP(uint32_t* seconds, uint32_t* fraction, uint32_t* arrival_seconds, uint32_t* arrival_fraction,
              uint32_t* rtp_timestamp) const;
  int32_t SenderInfoReceived(RTCPSenderInfo* sender_info) const;
  int32_t CNAME(uint32_t remote_ssrc, std::string* cname) const { return -1; }
  bool UpdateRTCPReceiveInformationTimers() { return false; }
  int32_t BoundingSet(bool& owner, TMMBRSet& bounding_set) const { return -1; }

 private:
  struct Observers {
    RtcpIntraFrameObserver* intra_frame = nullptr;
    std::unique_ptr<RtcpBandwidthObserver> bandwidth;
    RtcpFeedback* feedback = nullptr;
  };

  std::atomic<int32_t> id_;
  std::atomic<RTCPMethod> method_ = kRtcpOff;
  std::atomic<uint32_t> remote_ssrc_ = 0;
  std::atomic<uint16_t> rtt_ms_ = 0;

  std::mutex ssrc_lock_;
  uint32_t main_ssrc_ = 0;
  std::set<uint32_t> registered_ssrcs_;

  CriticalSection callback_lock_;
  Observers observers_;
};

}  // namespace VoctaRTC
