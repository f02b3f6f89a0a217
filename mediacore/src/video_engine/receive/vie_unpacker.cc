// What both modes share, and the standard mode.

#include "video_engine/receive/vie_unpacker.h"

#include <algorithm>
#include <mutex>

#include "common_video/video_mode.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {

// Both receivers get this object for their callbacks, and the RTP receiver also keeps to the
// registry made before it.
ViEUnpacker::ViEUnpacker(int32_t engine_id)
    : trace_{ViEId(engine_id)},
      payload_registry_(engine_id, RTPPayloadStrategy::CreateStrategy(false)),
      statistics_(ReceiveStatistics::Create(Clock::GetRealTimeClock())),
      rtp_receiver_(RtpReceiver::CreateVideoReceiver(engine_id, Clock::GetRealTimeClock(), this, this,
                                                     &payload_registry_)),
      fec_receiver_(FecReceiver::Create(engine_id, this)) {}

// The participants go first, while the members, the lock among them, still exist.
ViEUnpacker::~ViEUnpacker() { DeleteAllFarendParticipants(); }

// The arrival time matters in the standard mode alone, the requested stream in the other.
int ViEUnpacker::ReceivedRTPPacket(uint32_t uid, const PacketInfo& packet, int64_t arrival_time_ms,
                                   int requested_stream) {
  std::scoped_lock hold(lock_);
  if (!is_receiving_) return -1;
  if (g_tv_fec) return ReceiveEvpPacket(uid, packet, requested_stream);
  // Must be set before the packet is parsed: the callbacks below run within this call and read
  // whose packet it is from here. The lock, held until the return, keeps another user's packet
  // from replacing it.
  origin_ = {uid, packet.frameNumber, static_cast<uint8_t>(packet.version),
             static_cast<uint8_t>(packet.stream())};
  return ReceiveStandardPacket(packet.bytes(), arrival_time_ms);
}

// With g_tv_fec each user has a manager of their own, made here if need be. The standard mode has
// one for all, and its result is only 0 or 1: 0 outside a broadcast, where the packet isn't looked
// at.
int ViEUnpacker::ReceivedRTCPPacket(uint32_t uid, std::span<const uint8_t> packet, int requested_stream) {
  std::scoped_lock hold(lock_);
  if (!rtp_) return -1;
  if (g_tv_fec) return InsertRemoteUser(uid, requested_stream).manager.OnIncomingMessage(packet);
  return IsLiveBroadcasting() && BcManager::Instance()->OnIncomingMessage(packet);
}

// --- Packets

int ViEUnpacker::ReceiveStandardPacket(std::span<const uint8_t> packet, int64_t arrival_time_ms) {
  RTPHeader header;
  if (!header_parser_->Parse(packet, &header)) {
    trace_(kTraceDebug, "Incoming packet: Invalid RTP header");
    return -1;
  }
  // An RTP header doesn't carry the clock rate, so it is filled in here.
  header.payload_type_frequency = kVideoPayloadTypeFrequency;
  const StreamStatistician* const statistician = statistics_->GetStatistician(header.ssrc);
  // Asked before IncomingPacket counts this very packet. The first packet of an SSRC has no
  // statistician yet and passes as not in order.
  const bool in_order = statistician && statistician->IsPacketInOrder(header.sequence_number);
  statistics_->IncomingPacket(header, packet.size(), IsPacketRetransmitted(header, in_order));
  payload_registry_.SetIncomingPayloadType(header);
  return ReceivePacket(packet, header, in_order, arrival_time_ms) ? 0 : -1;
}

// With RTX, retransmissions have a stream of their own.
bool ViEUnpacker::IsPacketRetransmitted(const RTPHeader& header, bool in_order) const {
  const StreamStatistician* const statistician = statistics_->GetStatistician(header.ssrc);
  // With RTX on, a late packet on the media stream is merely reordered, not sent again.
  if (in_order || !statistician || payload_registry_.RtxEnabled()) return false;
  // Stays 0 without an RTP module.
  uint16_t min_rtt_ms = 0;
  if (const RtpRtcp* const rtp = rtp_) rtp->RTT(GetRemoteSsrc(), nullptr, nullptr, &min_rtt_ms, nullptr);
  return statistician->IsRetransmitOfOldPacket(header, min_rtt_ms);
}

// Packets that were unwrapped from RED or RTX come through here a second time, by
// OnRecoveredPacket, and then usually take the last branch. A payload type that isn't registered
// is refused.
bool ViEUnpacker::ReceivePacket(std::span<const uint8_t> packet, const RTPHeader& header, bool in_order,
                                int64_t arrival_time_ms) {
  if (payload_registry_.IsRed(header)) return ReceiveRedPacket(packet, header);
  if (payload_registry_.IsRtx(header)) return ReceiveRtxPacket(packet, header);
  PayloadUnion specifics;
  return payload_registry_.GetPayloadSpecifics(header.payload_type, &specifics) &&
         rtp_receiver_->IncomingRtpPacket(header, packet.subspan(header.header_length), specifics, in_order,
                                          arrival_time_ms, origin_.version);
}

bool ViEUnpacker::ReceiveRedPacket(std::span<const uint8_t> packet, const RTPHeader& header) {
  if (fec_receiver_->AddReceivedRedPacket(header, packet, payload_registry_.ulpfec_payload_type()) != 0) {
    trace_(kTraceDebug, "Incoming RED packet error");
    return false;
  }
  // Hands over what can be delivered by now, through OnRecoveredPacket and on this thread, so the
  // lock is taken again while it is held.
  return fec_receiver_->ProcessReceivedFec() == 0;
}

bool ViEUnpacker::ReceiveRtxPacket(std::span<const uint8_t> packet, const RTPHeader& header) {
  if (packet.size() > restored_packet_.size()) return false;
  // Checked before restoring, so that an RTX packet inside another can't overwrite
  // restored_packet_ while the outer one is being read.
  if (is_restoring_) {
    trace_(kTraceDebug, "Multiple RTX headers detected, dropping packet");
    return false;
  }
  const std::span<const uint8_t> original =
      payload_registry_.RestoreOriginalPacket(restored_packet_, packet, GetRemoteSsrc(), header);
  if (original.empty()) {
    trace_(kTraceDebug, "Incoming RTX packet: invalid RTP header");
    return false;
  }
  // Nothing may return between setting and clearing this flag, or every later RTX packet would be
  // dropped.
  is_restoring_ = true;
  const bool is_accepted = OnRecoveredPacket(original);
  is_restoring_ = false;
  return is_accepted;
}

// Takes a whole RTP packet, header included, and doesn't count it in the receive statistics as
// ReceiveStandardPacket does.
bool ViEUnpacker::OnRecoveredPacket(std::span<const uint8_t> packet) {
  RTPHeader header;
  if (!header_parser_->Parse(packet, &header)) {
    trace_(kTraceDebug, "IncomingPacket invalid RTP header");
    return false;
  }
  header.payload_type_frequency = kVideoPayloadTypeFrequency;
  // ReceiveRtxPacket gets here with the lock already held, so it has to be a recursive one.
  std::scoped_lock hold(lock_);
  // The callback brings no arrival time, so the present time stands for it, and the packet never
  // passes as in order.
  return ReceivePacket(packet, header, false, TickTime::Milliseconds());
}

// The SSRC is random: only the packet's record tells whose the payload is.
int32_t ViEUnpacker::OnReceivedPayloadData(std::span<const uint8_t> payload, const VrtcRTPHeader& header) {
  // Read once, so that the check and the call use the same pointer.
  ViEUnpackerReceiver* const receiver = receiver_;
  if (!receiver) return -1;
  // The header is const; the copy takes the stream and frame number from the packet's record.
  VrtcRTPHeader numbered = header;
  numbered.video.simulcast_idx = origin_.stream;
  // The codec tells which part of codec_header is in use, so the frame number is written for H.264
  // alone.
  if (header.video.codec == kRtpVideoH264)
    numbered.video.codec_header.h264.frame_number = origin_.frame_number;
  return receiver->OnReceivePayload(origin_.uid, payload, numbered);
}

int32_t ViEUnpacker::OnInitializeDecoder(int32_t id, int8_t payload_type, const char* name, int32_t frequency,
                                         uint8_t channels, uint32_t rate) {
  // A missing receiver is no error here: 0 is returned either way, so payloads can be registered
  // before there is one.
  if (ViEUnpackerReceiver* const receiver = receiver_) {
    receiver->OnInitializeDecoder(id, payload_type, name, frequency, channels, rate);
  }
  return 0;
}

void ViEUnpacker::OnIncomingSSRCChanged(int32_t, uint32_t ssrc) {
  // The RTP module has to follow the sender's new SSRC; without a module the change is passed
  // over.
  if (RtpRtcp* const rtp = rtp_) rtp->SetRemoteSSRC(ssrc);
}

void ViEUnpacker::ResetStatistics(uint32_t ssrc) {
  // An SSRC that was never received has no statistics, and nothing happens.
  if (StreamStatistician* const statistician = statistics_->GetStatistician(ssrc)) {
    statistician->ResetStatistics();
  }
}

// --- Settings

bool ViEUnpacker::SetReceiveCodec(const VideoCodec& codec) {
  int8_t earlier = -1;
  // 0 means that the codec is already registered. Its old number must go before the new one is
  // added: a codec that moves from 107 to 120 would otherwise keep both.
  if (payload_registry_.ReceivePayloadType(codec.name, kVideoPayloadTypeFrequency, 0, codec.max_bitrate,
                                           &earlier) == 0) {
    payload_registry_.DeRegisterReceivePayload(earlier);
  }
  return RegisterPayload(codec);
}

bool ViEUnpacker::RegisterPayload(const VideoCodec& codec) {
  return rtp_receiver_->RegisterReceivePayload(codec.name, static_cast<int8_t>(codec.payload_type),
                                               kVideoPayloadTypeFrequency, 0, codec.max_bitrate) == 0;
}

void ViEUnpacker::SetNackStatus(bool enable, int reordering_threshold) {
  constexpr int kDefaultReorderingThreshold = 50;
  // NACK brings packets back late, so the caller's threshold counts only with it: (false, 450)
  // sets 50.
  statistics_->SetMaxReorderingThreshold(enable ? reordering_threshold : kDefaultReorderingThreshold);
  rtp_receiver_->SetNACKStatus(enable ? kNackRtcp : kNackOff);
}

bool ViEUnpacker::RegisterRtpHeaderExtension(RTPExtensionType type, uint8_t id) {
  return header_parser_->RegisterRtpHeaderExtension(type, id);
}

bool ViEUnpacker::DeregisterRtpHeaderExtension(RTPExtensionType type) {
  return header_parser_->DeregisterRtpHeaderExtension(type);
}

bool ViEUnpacker::SetReceiveTimestampOffsetStatus(bool enable, uint8_t id) {
  // The id matters only for enabling; an extension is removed by its type.
  return enable ? RegisterRtpHeaderExtension(kRtpExtensionTransmissionTimeOffset, id)
                : DeregisterRtpHeaderExtension(kRtpExtensionTransmissionTimeOffset);
}

bool ViEUnpacker::SetReceiveAbsoluteSendTimeStatus(bool enable, uint8_t id) {
  return enable ? RegisterRtpHeaderExtension(kRtpExtensionAbsoluteSendTime, id)
                : DeregisterRtpHeaderExtension(kRtpExtensionAbsoluteSendTime);
}

uint32_t ViEUnpacker::EstimatedReceiveBandwidth() const {
  const RemoteBitrateEstimator* const estimator = estimator_;
  std::vector<uint32_t> ssrcs;
  uint32_t bitrate_bps = 0;
  if (!estimator || !estimator->LatestEstimate(&ssrcs, &bitrate_bps)) return 0;
  // The estimate covers all listed streams together, and this one gets an equal share: 1,500,000
  // over three SSRCs gives 500,000. The count also guards the division, since an empty list can't
  // contain the SSRC and gives 0.
  return std::ranges::count(ssrcs, GetRemoteSsrc()) > 0 ? bitrate_bps / static_cast<uint32_t>(ssrcs.size())
                                                        : 0;
}

}  // namespace VoctaRTC
