/*
 * Keeps RTCP settings and observers and gives fixed answers to queries about received reports. The
 * simple settings are atomics and need no lock; ssrc_lock_ guards our own SSRCs and callback_lock_
 * the observers. SetSsrcs takes both, one after the other, to tell the intra-frame observer of a
 * change.
 */
#include "modules/rtp_rtcp/rtcp/rtcp_receiver.h"

#include <utility>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {

RTCPReceiver::RTCPReceiver(int32_t id) : id_(id) {
  Trace::Add(kTraceMemory, kTraceRtpRtcp, id_, "%s created", __func__);
}

RTCPReceiver::~RTCPReceiver() { Trace::Add(kTraceMemory, kTraceRtpRtcp, id_, "%s deleted", __func__); }

void RTCPReceiver::RegisterRtcpObservers(RtcpIntraFrameObserver* intra_frame,
                                         std::unique_ptr<RtcpBandwidthObserver> bandwidth,
                                         RtcpFeedback* feedback) {
  std::scoped_lock hold(callback_lock_);
  // Replaces all three at once. The bandwidth observer is owned, and its predecessor is destroyed
  // here under the lock; the other two are borrowed and must outlive their registration.
  observers_ = {intra_frame, std::move(bandwidth), feedback};
}

int32_t RTCPReceiver::SetRTCPStatus(RTCPMethod method) {
  method_ = method;
  return 0;
}

void RTCPReceiver::SetSsrcs(uint32_t main_ssrc, std::set<uint32_t> registered_ssrcs) {
  uint32_t previous;
  {
    std::scoped_lock hold(ssrc_lock_);
    previous = std::exchange(main_ssrc_, main_ssrc);
    registered_ssrcs_ = std::move(registered_ssrcs);
  }
  // ssrc_lock_ is free again by now, so the observer isn't called with it held. callback_lock_
  // stays held during the call, so the observer can't be replaced meanwhile.
  std::scoped_lock hold(callback_lock_);
  if (observers_.intra_frame && previous != main_ssrc) {
    observers_.intra_frame->OnLocalSsrcChanged(previous, main_ssrc);
  }
}

int32_t RTCPReceiver::SetRemoteSSRC(uint32_t ssrc) {
  remote_ssrc_ = ssrc;
  return 0;
}

int32_t RTCPReceiver::SetRTT(uint16_t rtt_ms) {
  rtt_ms_ = rtt_ms;
  return 0;
}

int32_t RTCPReceiver::ResetRTT(uint32_t remote_ssrc) {
  Trace::Add(kTraceError, kTraceRtpRtcp, id_, "\tfailed to GetReportBlockInformation(%u)", remote_ssrc);
  return -1;
}

int32_t RTCPReceiver::NTP(uint32_t* seconds, uint32_t* fraction, uint32_t* arrival_seconds,
                          uint32_t* arrival_fraction, uint32_t* rtp_timestamp) const {
  // Succeeds with zeros, so a caller can't tell from the result that no report has come.
  for (uint32_t* const output : {seconds, fraction, arrival_seconds, arrival_fraction, rtp_timestamp}) {
    if (output) *output = 0;
  }
  return 0;
}

int32_t RTCPReceiver::SenderInfoReceived(RTCPSenderInfo* sender_info) const {
  // Fails either way and writes nothing; the argument only picks the trace.
  if (sender_info) {
    Trace::Add(kTraceWarning, kTraceRtpRtcp, id_, "%s No received SR", __func__);
  } else {
    Trace::Add(kTraceError, kTraceRtpRtcp, id_, "%s invalid argument", __func__);
  }
  return -1;
}

}  // namespace VoctaRTC
