#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "common_audio/codec_inst.h"
#include "common_video/video_codec.h"
#include "modules/rtp_rtcp/receiver/receive_statistics.h"
#include "modules/rtp_rtcp/rtcp/rtcp_defines.h"
#include "modules/rtp_rtcp/rtp_rtcp_defines.h"
#include "system_wrappers/threads/module.h"

namespace VoctaRTC {

class Clock;
class PacedSender;
class RemoteBitrateEstimator;

// Sends the encoded frames of one source: as evp packets in the FEC mode, else as standard RTP. A video
// module is also the way out for the back channel.
//
// A module that others name as their default module sends nothing itself; it hands frames, rates and
// settings to these children, which it has to outlive.
//
// Results are 0 or -1 unless a comment says otherwise. Frames come from one thread; everything else may be
// called from any. Process only keeps the rates of BitrateSent up to date.
class RtpRtcp : public Module {
 public:
  // All pointers are lent, and have to outlive the module.
  struct Configuration {
    int32_t id = -1;
    bool audio = false;
    Clock* clock = nullptr;  // null: the real-time clock
    RtpRtcp* default_module = nullptr;
    ReceiveStatistics* receive_statistics = NullObjectReceiveStatistics();
    Transport* outgoing_transport = nullptr;
    RtcpFeedback* rtcp_feedback = nullptr;
    RtcpIntraFrameObserver* intra_frame_callback = nullptr;
    std::unique_ptr<RtcpBandwidthObserver> bandwidth_callback = {};
    RttObserver* rtt_stats = nullptr;
    RtpAudioFeedback* audio_messages = NullObjectRtpAudioFeedback();
    RemoteBitrateEstimator* remote_bitrate_estimator = nullptr;
    PacedSender* paced_sender = nullptr;
  };

  static std::unique_ptr<RtpRtcp> CreateRtpRtcp(Configuration configuration);

  // Frames.

  // The payload type has to be registered. An empty video frame sends padding up to the target rate.
  virtual int32_t SendOutgoingData(FrameType frame_type, int8_t payload_type, uint32_t timestamp,
                                   int64_t capture_time_ms, std::span<const uint8_t> payload,
                                   const RTPFragmentationHeader* fragmentation = nullptr,
                                   const RTPVideoHeader* video_header = nullptr,
                                   uint32_t frame_number = PacketPlace::kNoFrame,
                                   int32_t stream_index = 0) = 0;
  // Starting chooses the start timestamp, stopping a new SSRC and sequence number, unless they were set.
  virtual int32_t SetSendingStatus(bool sending) = 0;
  virtual bool Sending() const = 0;
  // Media is on from the start. While it is off, frames are dropped without an error.
  virtual int32_t SetSendingMediaStatus(bool sending) = 0;
  virtual bool SendingMedia() const = 0;
  virtual int32_t RegisterSendPayload(const CodecInst& codec) = 0;
  virtual int32_t RegisterSendPayload(const VideoCodec& codec) = 0;
  virtual int32_t DeRegisterSendPayload(int8_t payload_type) = 0;

  // Sizes.

  // The size is at most 1400 bytes, with the headers of IP and UDP.
  virtual int32_t SetMaxTransferUnit(uint16_t mtu) = 0;
  virtual int32_t SetTransportOverhead(bool tcp, bool ipv6, uint8_t authentication_overhead) = 0;
  // The largest length of a whole RTP packet, and of what is left behind its headers.
  virtual uint16_t MaxPayloadLength() const = 0;
  virtual uint16_t MaxDataPayloadLength() const = 0;

  // The RTP header.

  virtual int32_t RegisterSendRtpHeaderExtension(RTPExtensionType type, uint8_t id) = 0;
  virtual int32_t DeregisterSendRtpHeaderExtension(RTPExtensionType type) = 0;
  // Sets the quarter turns in the rotation extension of the packets that follow.
  virtual int32_t SetCVO(int32_t rotation) = 0;
  virtual uint32_t StartTimestamp() const = 0;
  virtual int32_t SetStartTimestamp(uint32_t timestamp) = 0;
  virtual uint16_t SequenceNumber() const = 0;
  virtual int32_t SetSequenceNumber(uint16_t sequence_number) = 0;
  virtual uint32_t SSRC() const = 0;
  virtual int32_t SetSSRC(uint32_t ssrc) = 0;
  // If it is our own SSRC, and that wasn't set, we take another: once until sending starts or stops.
  virtual void SetRemoteSSRC(uint32_t ssrc) = 0;
  virtual std::vector<uint32_t> CSRCs() const = 0;
  // There can be at most 15.
  virtual int32_t SetCSRCs(std::span<const uint32_t> csrcs) = 0;
  virtual int32_t SetCSRCStatus(bool include) = 0;

  // Rates and counters. Any output may be null.

  virtual void SetTargetSendBitrate(std::span<const uint32_t> stream_bitrates_bps) = 0;
  virtual void BitrateSent(uint32_t* total_bps, uint32_t* video_bps, uint32_t* fec_bps,
                           uint32_t* nack_bps) const = 0;
  virtual int32_t DataCountersRTP(uint32_t* payload_bytes, uint32_t* packets) const = 0;
  virtual int32_t ResetSendDataCountersRTP() = 0;

  // Pacing. The pacer holds only packets that are stored.

  virtual int32_t SetPacedSenderStatus(bool enable) = 0;
  // Returns false when the pacer should try again.
  virtual bool TimeToSendPacket(uint32_t ssrc, uint16_t sequence_number, int64_t capture_time_ms) = 0;
  // Returns the bytes that were sent.
  virtual int32_t TimeToSendPadding(int32_t bytes) = 0;

  // Retransmission.

  virtual int32_t SetStorePacketsStatus(bool enable, uint16_t number_to_store) = 0;
  virtual bool StorePackets() const = 0;
  // Without `set_ssrc`, the RTX stream gets a random one.
  virtual int32_t SetRTXSendStatus(RtxMode mode, bool set_ssrc, uint32_t ssrc) = 0;
  virtual void SetRtxSendPayloadType(int32_t payload_type) = 0;
  virtual int32_t RTXSendStatus(RtxMode* mode, uint32_t* ssrc, int32_t* payload_type) const = 0;
  // The settings are bits of RetransmissionMode.
  virtual int32_t SelectiveRetransmissions() const = 0;
  virtual int32_t SetSelectiveRetransmissions(uint8_t settings) = 0;

  // Video only: ULPFEC and key frames.

  virtual int32_t SetGenericFECStatus(bool enable, uint8_t red_payload_type, uint8_t fec_payload_type) = 0;
  virtual int32_t GenericFECStatus(bool& enabled, uint8_t& red_payload_type, uint8_t& fec_payload_type) = 0;
  virtual int32_t SetFecParameters(const FecProtectionParams& delta, const FecProtectionParams& key) = 0;
  virtual int32_t SetKeyFrameRequestMethod(KeyFrameRequestMethod method) = 0;
  virtual int32_t RequestKeyFrame() = 0;

  // Audio only.

  virtual int32_t SetAudioPacketSize(uint16_t samples) = 0;
  // Queues an event, which takes the place of the frames that follow.
  virtual int32_t SendTelephoneEventOutband(uint8_t key, uint16_t time_ms, uint8_t level) = 0;
  // True while an event is sent, and for 100 ms after it.
  virtual bool SendTelephoneEventActive(int8_t& key) const = 0;
  // -1 switches RED off.
  virtual int32_t SetSendREDPayloadType(int8_t payload_type) = 0;
  virtual int32_t SendREDPayloadType(int8_t& payload_type) const = 0;
  virtual int32_t SetRTPAudioLevelIndicationStatus(bool enable, uint8_t id) = 0;
  virtual int32_t GetRTPAudioLevelIndicationStatus(bool& enabled, uint8_t& id) const = 0;
  virtual int32_t SetAudioLevel(uint8_t level_dbov) = 0;

  // RTCP: settings are kept, nothing is sent.

  virtual RTCPMethod RTCP() const = 0;
  virtual int32_t SetRTCPStatus(RTCPMethod method) = 0;
  virtual int32_t SetCNAME(const char* cname) = 0;
  virtual std::string CNAME() const = 0;
  virtual int32_t AddMixedCNAME(uint32_t ssrc, const char* cname) = 0;
  virtual int32_t RemoveMixedCNAME(uint32_t ssrc) = 0;
  virtual int32_t AddRTCPReportBlock(uint32_t ssrc, const RTCPReportBlock* block) = 0;
  virtual int32_t RemoveRTCPReportBlock(uint32_t ssrc) = 0;
  virtual int32_t SetRTCPApplicationSpecificData(uint8_t sub_type, uint32_t name,
                                                 std::span<const uint8_t> data) = 0;
  virtual int32_t SetRTCPVoIPMetrics(const RTCPVoIPMetric& metric) = 0;
  virtual int32_t SetCameraDelay(int32_t delay_ms) = 0;
  virtual bool REMB() const = 0;
  virtual int32_t SetREMBStatus(bool enable) = 0;
  virtual int32_t SetREMBData(uint32_t bitrate_bps, std::span<const uint32_t> ssrcs) = 0;
  virtual bool IJ() const = 0;
  virtual int32_t SetIJStatus(bool enable) = 0;
  virtual bool TMMBR() const = 0;
  virtual int32_t SetTMMBRStatus(bool enable) = 0;
  // `packet_types` are bits of RTCPPacketType.
  virtual int32_t SendRTCP(uint32_t packet_types) = 0;
  virtual int32_t SendRTCPReferencePictureSelection(uint64_t picture_id) = 0;
  virtual int32_t SendRTCPSliceLossIndication(uint8_t picture_id) = 0;
  virtual int32_t SendNACK(std::span<const uint16_t> sequence_numbers) = 0;

  // RTCP: nothing is received, so the answers are those of a peer that was never heard from.

  virtual int32_t IncomingRtcpPacket(std::span<const uint8_t> packet) = 0;
  virtual int32_t RemoteCNAME(uint32_t ssrc, std::string* cname) const = 0;
  virtual int32_t RemoteNTP(uint32_t* seconds, uint32_t* fraction, uint32_t* arrival_seconds,
                            uint32_t* arrival_fraction, uint32_t* rtp_timestamp) const = 0;
  virtual int32_t RemoteRTCPStat(RTCPSenderInfo* sender_info) = 0;
  virtual int32_t RemoteRTCPStat(std::vector<RTCPReportBlock>* blocks) const = 0;
  // Times are in ms; a failure leaves the outputs alone.
  virtual int32_t RTT(uint32_t remote_ssrc, uint16_t* last, uint16_t* average, uint16_t* minimum,
                      uint16_t* maximum) const = 0;
  virtual int32_t ResetRTT(uint32_t remote_ssrc) = 0;
  virtual void SetRtt(uint32_t rtt_ms) = 0;
};

}  // namespace VoctaRTC
