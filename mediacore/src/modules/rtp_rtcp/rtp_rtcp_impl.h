/*
 * Joins an RTP sender with the sending and receiving halves of RTCP, so that each can use what the
 * others know. For an RTCP message the module collects counts, bitrate and the last sender report,
 * then passes them to the RTCP sender with the request. The methods after the overrides serve the
 * other direction: through them RTCP reads the module's state, or has it resend packets, send a
 * report or request a key frame. A module may be the parent of others of its class, which it
 * reaches through ForEachChild. The child list and the NACK throttle each have their own lock.
 */
#pragma once

#include <atomic>
#include <mutex>
#include <vector>

#include "modules/rtp_rtcp/rtcp/nack_throttle.h"
#include "modules/rtp_rtcp/rtcp/rtcp_receiver.h"
#include "modules/rtp_rtcp/rtcp/rtcp_sender.h"
#include "modules/rtp_rtcp/rtp_rtcp.h"
#include "modules/rtp_rtcp/sender/rtp_sender.h"

// The trace line with which an operation of the module begins.
#define VRTC_MODULE_CALL(...) Trace::Add(kTraceModuleCall, kTraceRtpRtcp, id_, __VA_ARGS__)

namespace VoctaRTC {

// Hands each operation to the RTP sender, to one of the two halves of RTCP, or to its children.
// rtp_rtcp_impl.cc has the operations on media, rtp_rtcp_impl_rtcp.cc those on RTCP.
class ModuleRtpRtcpImpl final : public RtpRtcp {
 public:
  // The configuration must have a clock.
  explicit ModuleRtpRtcpImpl(Configuration configuration);
  ~ModuleRtpRtcpImpl() override;

  int32_t TimeUntilNextProcess() override;
  int32_t Process() override;

  int32_t SendOutgoingData(FrameType frame_type, int8_t payload_type, uint32_t timestamp,
                           int64_t capture_time_ms, std::span<const uint8_t> payload,
                           const RTPFragmentationHeader* fragmentation, const RTPVideoHeader* video_header,
                           uint32_t frame_number, int32_t stream_index) override;
  int32_t SetSendingStatus(bool sending) override;
  bool Sending() const override;
  int32_t SetSendingMediaStatus(bool sending) override;
  // A parent answers for its children: left with a single child whose media status is off, it
  // returns false.
  bool SendingMedia() const override;
  int32_t RegisterSendPayload(const CodecInst& codec) override;
  int32_t RegisterSendPayload(const VideoCodec& codec) override;
  int32_t DeRegisterSendPayload(int8_t payload_type) override;

  // Sizes of 1401 and 127 are refused with -1. The MTU is kept apart from the transport overhead,
  // so setting the overhead again doesn't shrink it further.
  int32_t SetMaxTransferUnit(uint16_t mtu) override;
  int32_t SetTransportOverhead(bool tcp, bool ipv6, uint8_t authentication_overhead) override;
  uint16_t MaxPayloadLength() const override;
  // The room for codec data: MaxPayloadLength() less the RTP header and whatever FEC, RTX, CSRCs
  // and header extensions add. A parent takes the smallest value among its children, because one
  // frame may go to several of them.
  uint16_t MaxDataPayloadLength() const override;

  int32_t RegisterSendRtpHeaderExtension(RTPExtensionType type, uint8_t id) override;
  int32_t DeregisterSendRtpHeaderExtension(RTPExtensionType type) override;
  int32_t SetCVO(int32_t rotation) override;
  uint32_t StartTimestamp() const override;
  int32_t SetStartTimestamp(uint32_t timestamp) override;
  uint16_t SequenceNumber() const override;
  int32_t SetSequenceNumber(uint16_t sequence_number) override;
  uint32_t SSRC() const override;
  int32_t SetSSRC(uint32_t ssrc) override;
  // When this equals the module's own SSRC, the module moves to a new one, but it doesn't do so a
  // second time until sending is switched on. An SSRC given through SetSSRC stays.
  void SetRemoteSSRC(uint32_t ssrc) override;
  std::vector<uint32_t> CSRCs() const override;
  // The RTP header counts CSRCs in four bits, so a list of 16 is refused with -1.
  int32_t SetCSRCs(std::span<const uint32_t> csrcs) override;
  int32_t SetCSRCStatus(bool include) override;

  void SetTargetSendBitrate(std::span<const uint32_t> stream_bitrates_bps) override;
  void BitrateSent(uint32_t* total_bps, uint32_t* video_bps, uint32_t* fec_bps,
                   uint32_t* nack_bps) const override;
  int32_t DataCountersRTP(uint32_t* payload_bytes, uint32_t* packets) const override;
  int32_t ResetSendDataCountersRTP() override;

  int32_t SetPacedSenderStatus(bool enable) override;
  bool TimeToSendPacket(uint32_t ssrc, uint16_t sequence_number, int64_t capture_time_ms) override;
  int32_t TimeToSendPadding(int32_t bytes) override;

  int32_t SetStorePacketsStatus(bool enable, uint16_t number_to_store) override;
  bool StorePackets() const override;
  int32_t SetRTXSendStatus(RtxMode mode, bool set_ssrc, uint32_t ssrc) override;
  void SetRtxSendPayloadType(int32_t payload_type) override;
  int32_t RTXSendStatus(RtxMode* mode, uint32_t* ssrc, int32_t* payload_type) const override;
  int32_t SelectiveRetransmissions() const override;
  int32_t SetSelectiveRetransmissions(uint8_t settings) override;

  int32_t SetGenericFECStatus(bool enable, uint8_t red_payload_type, uint8_t fec_payload_type) override;
  // On a parent, `enabled` comes back true even if just one of the children has FEC on.
  int32_t GenericFECStatus(bool& enabled, uint8_t& red_payload_type, uint8_t& fec_payload_type) override;
  int32_t SetFecParameters(const FecProtectionParams& delta, const FecProtectionParams& key) override;
  int32_t SetKeyFrameRequestMethod(KeyFrameRequestMethod method) override;
  int32_t RequestKeyFrame() override;

  int32_t SetAudioPacketSize(uint16_t samples) override;
  int32_t SendTelephoneEventOutband(uint8_t key, uint16_t time_ms, uint8_t level) override;
  bool SendTelephoneEventActive(int8_t& key) const override;
  int32_t SetSendREDPayloadType(int8_t payload_type) override;
  int32_t SendREDPayloadType(int8_t& payload_type) const override;
  int32_t SetRTPAudioLevelIndicationStatus(bool enable, uint8_t id) override;
  int32_t GetRTPAudioLevelIndicationStatus(bool& enabled, uint8_t& id) const override;
  int32_t SetAudioLevel(uint8_t level_dbov) override;

  RTCPMethod RTCP() const override;
  int32_t SetRTCPStatus(RTCPMethod method) override;
  // A longer name is cut to 255 bytes, the most that the one-byte length of an SDES item can
  // express.
  int32_t SetCNAME(const char* cname) override;
  std::string CNAME() const override;
  // Holds 15 names. Once it is full the call returns -1, even for an SSRC that is already in it.
  int32_t AddMixedCNAME(uint32_t ssrc, const char* cname) override;
  int32_t RemoveMixedCNAME(uint32_t ssrc) override;
  int32_t AddRTCPReportBlock(uint32_t ssrc, const RTCPReportBlock* block) override;
  int32_t RemoveRTCPReportBlock(uint32_t ssrc) override;
  // The length of `data` must be a multiple of 4, since RTCP packets are made of 32-bit words; 6
  // bytes give -1.
  int32_t SetRTCPApplicationSpecificData(uint8_t sub_type, uint32_t name,
                                         std::span<const uint8_t> data) override;
  int32_t SetRTCPVoIPMetrics(const RTCPVoIPMetric& metric) override;
  int32_t SetCameraDelay(int32_t delay_ms) override;
  bool REMB() const override;
  int32_t SetREMBStatus(bool enable) override;
  int32_t SetREMBData(uint32_t bitrate_bps, std::span<const uint32_t> ssrcs) override;
  bool IJ() const override;
  int32_t SetIJStatus(bool enable) override;
  bool TMMBR() const override;
  int32_t SetTMMBRStatus(bool enable) override;
  int32_t SendRTCP(uint32_t packet_types) override;
  int32_t SendRTCPReferencePictureSelection(uint64_t picture_id) override;
  int32_t SendRTCPSliceLossIndication(uint8_t picture_id) override;
  int32_t SendNACK(std::span<const uint16_t> sequence_numbers) override;

  int32_t IncomingRtcpPacket(std::span<const uint8_t> packet) override;
  int32_t RemoteCNAME(uint32_t ssrc, std::string* cname) const override;
  int32_t RemoteNTP(uint32_t* seconds, uint32_t* fraction, uint32_t* arrival_seconds,
                    uint32_t* arrival_fraction, uint32_t* rtp_timestamp) const override;
  int32_t RemoteRTCPStat(RTCPSenderInfo* sender_info) override;
  int32_t RemoteRTCPStat(std::vector<RTCPReportBlock>* blocks) const override;
  int32_t RTT(uint32_t remote_ssrc, uint16_t* last, uint16_t* average, uint16_t* minimum,
              uint16_t* maximum) const override;
  int32_t ResetRTT(uint32_t remote_ssrc) override;
  void SetRtt(uint32_t rtt_ms) override;

  // What RTCP asks of the module.
  int8_t SendPayloadType() const { return rtp_sender_.SendPayloadType(); }
  RtpVideoCodecTypes SendVideoCodec() const { return rtp_sender_.VideoCodecType(); }
  uint32_t PacketCountSent() const;
  uint32_t ByteCountSent() const;
  int32_t CurrentSendFrequencyHz() const;
  // `remote_sr` is the middle 32 bits of the last sender report's NTP time.
  int32_t LastReceivedNTP(uint32_t& arrival_seconds, uint32_t& arrival_fraction, uint32_t& remote_sr) const;
  int32_t BoundingSet(bool& owner, TMMBRSet& set) const { return rtcp_receiver_.BoundingSet(owner, set); }
  int32_t SetTMMBN(const TMMBRSet& bounding_set);
  uint32_t SendTimeOfSendReport(uint32_t report) const { return rtcp_sender_.SendTimeOfSendReport(report); }
  uint32_t LastSendReport(uint32_t& time) const { return rtcp_sender_.LastSendReport(time); }
  int32_t RtcpReportInterval() const { return RtcpIntervalMs(rtp_sender_.IsAudio()); }
  bool UpdateRTCPReceiveInformationTimers() { return rtcp_receiver_.UpdateRTCPReceiveInformationTimers(); }
  void OnReceivedNACK(std::span<const uint16_t> sequence_numbers);
  // The result is dropped, so the caller doesn't learn of a failure such as the -1 of an audio
  // module.
  void OnRequestIntraFrame() { RequestKeyFrame(); }
  void OnRequestSendReport() { SendRTCP(kRtcpSr); }

 private:
  void RegisterChildModule(ModuleRtpRtcpImpl* child);
  void DeRegisterChildModule(ModuleRtpRtcpImpl* child);
  // Calls `action` with each child, under the lock. Returns false when there is none.
  template <class Action>
  bool ForEachChild(Action action) const {
    // Held for the whole loop, so `action` must not register or deregister a child of this module:
    // that would change the vector under the iteration. The return value is read under the same
    // lock and so matches the children just visited.
    std::scoped_lock hold(children_lock_);
    for (ModuleRtpRtcpImpl* const child : children_) action(*child);
    return !children_.empty();
  }
  // Without simulcast a frame goes to each child that sends media. With simulcast it goes to one,
  // and `simulcast_idx` counts just the children that send media: if the first of three is silent,
  // index 1 means the third, and index 2 fails with -1.
  int32_t SendThroughChildren(const OutgoingFrame& frame, const RTPVideoHeader* video_header);

  void AnnounceSsrc(uint32_t ssrc);
  void SetRtcpReceiverSsrcs(uint32_t main_ssrc);
  RTCPSender::FeedbackState GetFeedbackState() const;
  uint16_t AverageRtt() const;

  // VRTC_MODULE_CALL reads this by name, so the macro works only where an `id_` is in scope.
  const int32_t id_;
  // Not owned; the clock must outlive the module.
  Clock& clock_;
  // The parent, if there is one. It isn't owned and must outlive this module, which leaves the
  // parent's list when it is destroyed.
  ModuleRtpRtcpImpl* const default_module_;
  // These three are built in this order and destroyed in reverse, so both halves of RTCP are gone
  // before the RTP sender that they query through the module.
  RTPSender rtp_sender_;
  RTCPSender rtcp_sender_;
  RTCPReceiver rtcp_receiver_;

  std::atomic<int64_t> last_process_ms_;
  int64_t last_bitrate_process_ms_;
  // Bytes that the layers below RTP take from each packet. TCP over IPv6 takes 20 + 40, which
  // leaves 1340 of an MTU of 1400.
  std::atomic<uint16_t> packet_overhead_ = kIpUdpOverhead;
  std::atomic<bool> collision_detected_ = false;
  std::atomic<bool> simulcast_ = false;
  // With this default RequestKeyFrame() sends its request through the transport's RTP path, not
  // its RTCP path.
  std::atomic<KeyFrameRequestMethod> key_frame_request_method_ = kKeyFrameReqFirRtp;

  // Guards `nack_throttle_`, which remembers between calls what was requested and when.
  std::mutex nack_lock_;
  NackThrottle nack_throttle_;

  // Mutable, because ForEachChild locks it from const methods too.
  mutable CriticalSection children_lock_;
  // Raw pointers that own nothing; whoever created the children destroys them.
  std::vector<ModuleRtpRtcpImpl*> children_;
};

}  // namespace VoctaRTC
