/*
 * Implements the module's RTCP operations, largely by tracing the call and passing it to the RTCP
 * sender or the RTCP receiver. Settings of outgoing messages go to the sender, and what the remote
 * side reported is read from the receiver. A send first gathers a FeedbackState from the RTP
 * sender and the receiver, so a message describes the stream as it is at that moment. NACK lists
 * pass through a throttle before that, which needs the average round-trip time from the receiver.
 */
#include "modules/rtp_rtcp/rtp_rtcp_impl.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {

// Tells both halves of RTCP the module's SSRC. They have to change together, or the sender would
// write one SSRC while the receiver still goes by another.
void ModuleRtpRtcpImpl::AnnounceSsrc(uint32_t ssrc) {
  rtcp_sender_.SetSSRC(ssrc);
  SetRtcpReceiverSsrcs(ssrc);
}

// Gives the receiver the set of SSRCs that belong to this module: {5} for a main SSRC of 5, or {5,
// 9} when RTX is on with SSRC 9. The set reflects the RTX status at the time of the call, so a
// later change of RTX needs another call.
void ModuleRtpRtcpImpl::SetRtcpReceiverSsrcs(uint32_t main_ssrc) {
  std::set<uint32_t> ssrcs = {main_ssrc};
  if (const RTPSender::RtxStatus rtx = rtp_sender_.RTXStatus(); rtx.mode != kRtxOff) ssrcs.insert(rtx.ssrc);
  rtcp_receiver_.SetSsrcs(main_ssrc, std::move(ssrcs));
}

// Settings.

RTCPMethod ModuleRtpRtcpImpl::RTCP() const {
  VRTC_MODULE_CALL("RTCP()");
  // Reads as off when either half is off: the sender is checked first, and otherwise the
  // receiver's own mode is the answer.
  return rtcp_sender_.Status() != kRtcpOff ? rtcp_receiver_.Status() : kRtcpOff;
}

int32_t ModuleRtpRtcpImpl::SetRTCPStatus(RTCPMethod method) {
  VRTC_MODULE_CALL("SetRTCPStatus(%d)", method);
  // The sender goes first. If it refuses the mode, the receiver isn't asked and keeps the one it
  // had.
  return rtcp_sender_.SetRTCPStatus(method) == 0 ? rtcp_receiver_.SetRTCPStatus(method) : -1;
}

int32_t ModuleRtpRtcpImpl::SetCNAME(const char* cname) {
  // The empty string stands in for null in the trace alone, since printing null with %s is
  // undefined. The sender still gets the pointer as it came.
  VRTC_MODULE_CALL("SetCNAME(%s)", cname ? cname : "");
  return rtcp_sender_.SetCNAME(cname);
}

std::string ModuleRtpRtcpImpl::CNAME() const {
  VRTC_MODULE_CALL("CNAME()");
  return rtcp_sender_.CNAME();
}

int32_t ModuleRtpRtcpImpl::AddMixedCNAME(uint32_t ssrc, const char* cname) {
  VRTC_MODULE_CALL("AddMixedCNAME(SSRC:%u)", ssrc);
  return rtcp_sender_.AddMixedCNAME(ssrc, cname);
}

int32_t ModuleRtpRtcpImpl::RemoveMixedCNAME(uint32_t ssrc) {
  VRTC_MODULE_CALL("RemoveMixedCNAME(SSRC:%u)", ssrc);
  return rtcp_sender_.RemoveMixedCNAME(ssrc);
}

int32_t ModuleRtpRtcpImpl::AddRTCPReportBlock(uint32_t ssrc, const RTCPReportBlock* block) {
  VRTC_MODULE_CALL("AddRTCPReportBlock()");
  return rtcp_sender_.AddExternalReportBlock(ssrc, block);
}

int32_t ModuleRtpRtcpImpl::RemoveRTCPReportBlock(uint32_t ssrc) {
  VRTC_MODULE_CALL("RemoveRTCPReportBlock()");
  return rtcp_sender_.RemoveExternalReportBlock(ssrc);
}

int32_t ModuleRtpRtcpImpl::SetRTCPApplicationSpecificData(uint8_t sub_type, uint32_t name,
                                                          std::span<const uint8_t> data) {
  VRTC_MODULE_CALL("SetRTCPApplicationSpecificData(sub_type:%d name:0x%x)", sub_type, name);
  return rtcp_sender_.SetApplicationSpecificData(sub_type, name, data);
}

int32_t ModuleRtpRtcpImpl::SetRTCPVoIPMetrics(const RTCPVoIPMetric& metric) {
  VRTC_MODULE_CALL("SetRTCPVoIPMetrics()");
  return rtcp_sender_.SetRTCPVoIPMetrics(metric);
}

int32_t ModuleRtpRtcpImpl::SetCameraDelay(int32_t delay_ms) {
  VRTC_MODULE_CALL("SetCameraDelay(%d)", delay_ms);
  // A parent passes the delay on and returns 0 even if a child refuses it; its own RTCP sender is
  // left as it was. Only a module without children returns the sender's verdict.
  if (ForEachChild([&](RtpRtcp& child) { child.SetCameraDelay(delay_ms); })) return 0;
  return rtcp_sender_.SetCameraDelay(delay_ms);
}

bool ModuleRtpRtcpImpl::REMB() const {
  VRTC_MODULE_CALL("REMB()");
  return rtcp_sender_.REMB();
}

int32_t ModuleRtpRtcpImpl::SetREMBStatus(bool enable) {
  VRTC_MODULE_CALL(enable ? "SetREMBStatus(enable)" : "SetREMBStatus(disable)");
  return rtcp_sender_.SetREMBStatus(enable);
}

int32_t ModuleRtpRtcpImpl::SetREMBData(uint32_t bitrate_bps, std::span<const uint32_t> ssrcs) {
  VRTC_MODULE_CALL("SetREMBData(bitrate:%d,?,?)", bitrate_bps);
  // The message counts the SSRCs in a byte.
  return rtcp_sender_.SetREMBData(bitrate_bps, ssrcs.first(static_cast<uint8_t>(ssrcs.size())));
}

bool ModuleRtpRtcpImpl::IJ() const {
  VRTC_MODULE_CALL("IJ()");
  return rtcp_sender_.IJ();
}

int32_t ModuleRtpRtcpImpl::SetIJStatus(bool enable) {
  VRTC_MODULE_CALL("SetIJStatus(%s)", enable ? "true" : "false");
  return rtcp_sender_.SetIJStatus(enable);
}

bool ModuleRtpRtcpImpl::TMMBR() const {
  VRTC_MODULE_CALL("TMMBR()");
  return rtcp_sender_.TMMBR();
}

int32_t ModuleRtpRtcpImpl::SetTMMBRStatus(bool enable) {
  VRTC_MODULE_CALL(enable ? "SetTMMBRStatus(enable)" : "SetTMMBRStatus(disable)");
  return rtcp_sender_.SetTMMBRStatus(enable);
}

int32_t ModuleRtpRtcpImpl::SetTMMBN(const TMMBRSet& bounding_set) {
  VRTC_MODULE_CALL("SetTMMBN()");
  // The RTP sender's limit is divided by 1000 and rounded down, so 2,500,999 becomes 2500.
  return rtcp_sender_.SetTMMBN(bounding_set, rtp_sender_.MaxConfiguredBitrateVideo() / 1000);
}

// Sending.

int32_t ModuleRtpRtcpImpl::SendRTCP(uint32_t packet_types) {
  VRTC_MODULE_CALL("SendRTCP(0x%x)", packet_types);
  // The state is gathered anew for each send, because counts and bitrate go on changing between
  // messages.
  return rtcp_sender_.SendRTCP(GetFeedbackState(), packet_types);
}

int32_t ModuleRtpRtcpImpl::SendRTCPReferencePictureSelection(uint64_t picture_id) {
  // The picture's number is the last parameter, so the ones before it must be written out: an
  // empty list of sequence numbers, as this isn't a NACK, and false.
  return rtcp_sender_.SendRTCP(GetFeedbackState(), kRtcpRpsi, {}, false, picture_id);
}

int32_t ModuleRtpRtcpImpl::SendRTCPSliceLossIndication(uint8_t picture_id) {
  VRTC_MODULE_CALL("SendRTCPSliceLossIndication (picture_id:%d)", picture_id);
  // Uses the same last parameter as the reference picture selection; the 8-bit number is widened
  // to 64 bits.
  return rtcp_sender_.SendRTCP(GetFeedbackState(), kRtcpSli, {}, false, picture_id);
}

// Requests only what the throttle lets through. A number asked for a short while ago is held back
// until a wait that grows with the round-trip time is over, so that the first request has time to
// be answered. If nothing is left, no message is made and the result is 0, as for success.
int32_t ModuleRtpRtcpImpl::SendNACK(std::span<const uint16_t> sequence_numbers) {
  VRTC_MODULE_CALL("SendNACK(size:%u)", static_cast<unsigned>(sequence_numbers.size()));
  // Select both reads and updates the record of earlier requests, so two threads must not run it
  // at once.
  std::unique_lock hold(nack_lock_);
  const auto selected = nack_throttle_.Select(sequence_numbers, AverageRtt(), clock_.TimeInMilliseconds());
  hold.unlock();
  return selected.empty() ? 0 : rtcp_sender_.SendRTCP(GetFeedbackState(), kRtcpNack, selected);
}

// Collects what the RTCP sender needs but doesn't track itself. The values are read one after
// another while media may still be going out, so the counts and the bitrate can stem from slightly
// different moments.
RTCPSender::FeedbackState ModuleRtpRtcpImpl::GetFeedbackState() const {
  RTCPSender::FeedbackState state{.send_payload_type = SendPayloadType(),
                                  .frequency_hz = CurrentSendFrequencyHz(),
                                  .packet_count_sent = PacketCountSent(),
                                  .byte_count_sent = ByteCountSent()};
  // The remaining fields are filled through out-parameters and so can't be part of the
  // initializer. Of the four bitrates only the total is wanted; the others are passed as null.
  BitrateSent(&state.send_bitrate, nullptr, nullptr, nullptr);
  LastReceivedNTP(state.last_sr_arrival_seconds, state.last_sr_arrival_fraction, state.remote_sr);
  return state;
}

uint32_t ModuleRtpRtcpImpl::PacketCountSent() const {
  VRTC_MODULE_CALL("PacketCountSent()");
  return rtp_sender_.Packets();
}

uint32_t ModuleRtpRtcpImpl::ByteCountSent() const {
  VRTC_MODULE_CALL("ByteCountSent()");
  return rtp_sender_.Bytes();
}

int32_t ModuleRtpRtcpImpl::CurrentSendFrequencyHz() const {
  VRTC_MODULE_CALL("CurrentSendFrequencyHz()");
  return rtp_sender_.SendPayloadFrequency();
}

// Receiving.

int32_t ModuleRtpRtcpImpl::IncomingRtcpPacket(std::span<const uint8_t> packet) { return -1; }

void ModuleRtpRtcpImpl::OnReceivedNACK(std::span<const uint16_t> sequence_numbers) {
  // Resending needs stored packets, so with storing off, or with an empty list, the request ends
  // here.
  if (StorePackets() && !sequence_numbers.empty()) rtp_sender_.OnReceivedNACK(sequence_numbers, AverageRtt());
}

int32_t ModuleRtpRtcpImpl::RemoteCNAME(uint32_t ssrc, std::string* cname) const {
  VRTC_MODULE_CALL("RemoteCNAME(SSRC:%u)", ssrc);
  return rtcp_receiver_.CNAME(ssrc, cname);
}

int32_t ModuleRtpRtcpImpl::RemoteNTP(uint32_t* seconds, uint32_t* fraction, uint32_t* arrival_seconds,
                                     uint32_t* arrival_fraction, uint32_t* rtp_timestamp) const {
  VRTC_MODULE_CALL("RemoteNTP()");
  return rtcp_receiver_.NTP(seconds, fraction, arrival_seconds, arrival_fraction, rtp_timestamp);
}

int32_t ModuleRtpRtcpImpl::LastReceivedNTP(uint32_t& arrival_seconds, uint32_t& arrival_fraction,
                                           uint32_t& remote_sr) const {
  uint32_t seconds;
  uint32_t fraction;
  // The RTP timestamp of the report isn't needed, hence the null.
  rtcp_receiver_.NTP(&seconds, &fraction, &arrival_seconds, &arrival_fraction, nullptr);
  // Keeps the low half of the seconds and the high half of the fraction, the form in which a
  // report block names the last sender report. Seconds 0x12345678 and fraction 0x9ABCDEF0 give
  // 0x56789ABC.
  remote_sr = seconds << 16 | fraction >> 16;
  return 0;
}

int32_t ModuleRtpRtcpImpl::RemoteRTCPStat(RTCPSenderInfo* sender_info) {
  VRTC_MODULE_CALL("RemoteRTCPStat()");
  return rtcp_receiver_.SenderInfoReceived(sender_info);
}

int32_t ModuleRtpRtcpImpl::RemoteRTCPStat(std::vector<RTCPReportBlock>* blocks) const {
  VRTC_MODULE_CALL("RemoteRTCPStat()");
  return rtcp_receiver_.StatisticsReceived(blocks);
}

int32_t ModuleRtpRtcpImpl::RTT(uint32_t remote_ssrc, uint16_t* last, uint16_t* average, uint16_t* minimum,
                               uint16_t* maximum) const {
  VRTC_MODULE_CALL("RTT()");
  return rtcp_receiver_.RTT(remote_ssrc, last, average, minimum, maximum);
}

// Returns 0 while it isn't known.
uint16_t ModuleRtpRtcpImpl::AverageRtt() const {
  uint16_t average = 0;
  // Asks about the current remote SSRC and for the average alone. The return value isn't checked:
  // if the receiver writes nothing, the 0 set above stands.
  rtcp_receiver_.RTT(rtcp_receiver_.RemoteSSRC(), nullptr, &average, nullptr, nullptr);
  return average;
}

int32_t ModuleRtpRtcpImpl::ResetRTT(uint32_t remote_ssrc) {
  VRTC_MODULE_CALL("ResetRTT(SSRC:%u)", remote_ssrc);
  return rtcp_receiver_.ResetRTT(remote_ssrc);
}

void ModuleRtpRtcpImpl::SetRtt(uint32_t rtt_ms) {
  VRTC_MODULE_CALL("SetRtt(rtt: %u)", rtt_ms);
  // The receiver takes 16 bits, so `rtt_ms` must stay below 65536; 70000 would turn into 4464.
  rtcp_receiver_.SetRTT(static_cast<uint16_t>(rtt_ms));
}

}  // namespace VoctaRTC
