#include "modules/rtp_rtcp/sender/rtp_sender.h"

#include <algorithm>

#include "common_rtp/random.h"
#include "modules/rtp_rtcp/formats/rtp_utility.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

// Draws from the lower half, so that a stream doesn't begin with a wrap.
uint16_t RandomSequenceNumber() { return random_32() % 32768; }

}  // namespace

RTPSender::RTPSender(int32_t id, bool audio, Clock* clock, Transport* transport,
                     RtpAudioFeedback* audio_feedback, PacedSender* paced_sender)
    : id_(id),
      clock_(*clock),
      transport_(transport),
      paced_sender_(paced_sender),
      rtx_sequence_number_(RandomSequenceNumber()),
      audio_(audio ? std::make_unique<RTPSenderAudio>(id, clock, this) : nullptr),
      video_(audio ? nullptr : std::make_unique<RTPSenderVideo>(id, clock, this)) {
  RandomizeSequenceNumbers();
  if (audio_) audio_->RegisterAudioCallback(audio_feedback);
  Trace::Add(kTraceMemory, kTraceRtpRtcp, id_, "%s created", __func__);
}

RTPSender::~RTPSender() {
  ssrc_database_->ReturnSSRC(ssrc_);
  Trace::Add(kTraceMemory, kTraceRtpRtcp, id_, "%s deleted", __func__);
}

void RTPSender::RandomizeSequenceNumbers() {
  if (!sequence_number_forced_) sequence_number_ = low_stream_sequence_number_ = RandomSequenceNumber();
}

void RTPSender::SetSendingStatus(bool sending) {
  if (sending) return SetStartTimestamp(RtpUtility::GetCurrentRTP(&clock_, SendPayloadFrequency()), false);
  std::scoped_lock hold(send_lock_);
  if (ssrc_forced_) return;
  ssrc_database_->ReturnSSRC(ssrc_);
  ssrc_ = ssrc_database_->CreateSSRC();
  RandomizeSequenceNumbers();
}

uint32_t RTPSender::SSRC() const {
  std::scoped_lock hold(send_lock_);
  return ssrc_;
}

void RTPSender::SetSSRC(uint32_t ssrc) {
  std::scoped_lock hold(send_lock_);
  if (ssrc == ssrc_ && ssrc_forced_) return;
  ssrc_database_->ReturnSSRC(ssrc_);
  ssrc_database_->RegisterSSRC(ssrc);
  ssrc_ = ssrc;
  ssrc_forced_ = true;
  RandomizeSequenceNumbers();
}

// The old SSRC stays in the database: somebody else uses it.
uint32_t RTPSender::GenerateNewSSRC() {
  std::scoped_lock hold(send_lock_);
  if (ssrc_forced_) return 0;
  ssrc_ = ssrc_database_->CreateSSRC();
  return ssrc_;
}

void RTPSender::SetSequenceNumber(uint16_t sequence_number) {
  std::scoped_lock hold(send_lock_);
  sequence_number_ = low_stream_sequence_number_ = sequence_number;
  sequence_number_forced_ = true;
}

uint16_t RTPSender::SequenceNumber() const {
  std::scoped_lock hold(send_lock_);
  return sequence_number_;
}

uint16_t RTPSender::IncrementSequenceNumber(int32_t stream_index) {
  std::scoped_lock hold(send_lock_);
  return stream_index == 0 ? sequence_number_++ : low_stream_sequence_number_++;
}

void RTPSender::SetStartTimestamp(uint32_t timestamp, bool force) {
  std::scoped_lock hold(send_lock_);
  if (force || !start_timestamp_forced_) start_timestamp_ = timestamp;
  start_timestamp_forced_ |= force;
}

uint32_t RTPSender::StartTimestamp() const {
  std::scoped_lock hold(send_lock_);
  return start_timestamp_;
}

uint32_t RTPSender::Timestamp() const {
  std::scoped_lock hold(send_lock_);
  return timestamp_;
}

int32_t RTPSender::SetCSRCs(std::span<const uint32_t> csrcs) {
  if (csrcs.size() > kRtpCsrcSize) return -1;
  std::scoped_lock hold(send_lock_);
  csrcs_.assign(csrcs.begin(), csrcs.end());
  return 0;
}

std::vector<uint32_t> RTPSender::CSRCs() const {
  std::scoped_lock hold(send_lock_);
  return csrcs_;
}

void RTPSender::SetCSRCStatus(bool include) {
  std::scoped_lock hold(send_lock_);
  include_csrcs_ = include;
}

int32_t RTPSender::RegisterPayload(std::string_view name, int8_t payload_type, uint32_t frequency,
                                   uint8_t channels, uint32_t rate) {
  std::scoped_lock hold(send_lock_);
  if (const auto known = payloads_.find(payload_type); known != payloads_.end()) {
    return UpdatePayload(known->second, name, frequency, rate);
  }
  std::optional<RtpUtility::Payload> payload;
  if (video_) {
    payload = RTPSenderVideo::RegisterVideoPayload(name, rate);
  } else if (audio_->RegisterAudioPayload(name, payload_type, frequency, channels, rate, payload) != 0) {
    return -1;
  }
  if (payload) payloads_.emplace(payload_type, *payload);
  return 0;
}

int32_t RTPSender::UpdatePayload(RtpUtility::Payload& payload, std::string_view name, uint32_t frequency,
                                 uint32_t rate) {
  if (!payload.HasName(name)) return -1;
  if (video_) return 0;
  if (!payload.IsAudioOf(frequency, rate)) return -1;
  payload.specifics.audio.rate = rate;
  return 0;
}

int32_t RTPSender::DeRegisterSendPayload(int8_t payload_type) {
  std::scoped_lock hold(send_lock_);
  return payloads_.erase(payload_type) > 0 ? 0 : -1;
}

int8_t RTPSender::SendPayloadType() const {
  std::scoped_lock hold(send_lock_);
  return payload_type_;
}

int32_t RTPSender::SendPayloadFrequency() const {
  return audio_ ? static_cast<int32_t>(audio_->AudioFrequency()) : kVideoPayloadTypeFrequency;
}

// Makes the payload type the current one.
int32_t RTPSender::CheckPayloadType(int8_t payload_type) {
  std::scoped_lock hold(send_lock_);
  if (payload_type < 0) {
    Trace::Add(kTraceError, kTraceRtpRtcp, id_, "\tinvalid payload_type (%d)", payload_type);
    return -1;
  }
  if (int8_t red; audio_ && audio_->RED(red) == 0 && payload_type == red) return 0;
  if (payload_type == payload_type_) return 0;
  const auto entry = payloads_.find(payload_type);
  if (entry == payloads_.end()) {
    Trace::Add(kTraceError, kTraceRtpRtcp, id_, "\tpayloadType:%d not registered", payload_type);
    return -1;
  }
  payload_type_ = payload_type;
  if (video_) {
    video_->SetVideoCodecType(entry->second.specifics.video.codec_type);
    video_->SetMaxConfiguredBitrateVideo(entry->second.specifics.video.max_rate);
  }
  return 0;
}

int32_t RTPSender::RegisterRtpHeaderExtension(RTPExtensionType type, uint8_t id) {
  std::scoped_lock hold(send_lock_);
  return extensions_.Register(type, id);
}

int32_t RTPSender::DeregisterRtpHeaderExtension(RTPExtensionType type) {
  std::scoped_lock hold(send_lock_);
  return extensions_.Deregister(type);
}

int32_t RTPSender::SetTransmissionTimeOffset(int32_t offset) {
  if (offset < -0x7FFFFF || offset > 0x7FFFFF) return -1;
  std::scoped_lock hold(send_lock_);
  extension_values_.transmission_time_offset = offset;
  return 0;
}

int32_t RTPSender::SetAbsoluteSendTime(uint32_t time) {
  if (time > 0xFFFFFF) return -1;
  std::scoped_lock hold(send_lock_);
  extension_values_.absolute_send_time = time;
  return 0;
}

int32_t RTPSender::SetCVO(int32_t rotation) {
  std::scoped_lock hold(send_lock_);
  extension_values_.rotation = static_cast<uint8_t>(rotation);
  return 0;
}

uint16_t RTPSender::BuildRTPHeaderExtension(uint8_t* block) const {
  std::scoped_lock hold(send_lock_);
  return extensions_.WriteBlock(extension_values_, block);
}

uint16_t RTPSender::RtpHeaderExtensionTotalLength() const {
  std::scoped_lock hold(send_lock_);
  return extensions_.GetTotalLengthInBytes();
}

int32_t RTPSender::SetMaxPayloadLength(uint16_t max_payload_length, uint16_t packet_overhead) {
  if (max_payload_length < 100 || max_payload_length > kIpPacketSize) {
    Trace::Add(kTraceError, kTraceRtpRtcp, id_, "%s invalid argument", __func__);
    return -1;
  }
  max_payload_length_ = max_payload_length;
  packet_overhead_ = packet_overhead;
  return 0;
}

uint16_t RTPSender::RTPHeaderLength() const {
  std::scoped_lock hold(send_lock_);
  return kRtpHeaderSize + (include_csrcs_ ? 4 * csrcs_.size() : 0) + RtpHeaderExtensionTotalLength();
}

uint16_t RTPSender::MaxDataPayloadLength() const {
  int overhead = RTPHeaderLength();
  if (video_) overhead += video_->FECPacketOverhead() + (RTXStatus().mode != kRtxOff ? kRtxHeaderSize : 0);
  return static_cast<uint16_t>(std::max(MaxPayloadLength() - overhead, 0));
}

uint16_t RTPSender::BuildRTPheader(uint8_t* packet, const RtpHeaderFields& fields) {
  std::scoped_lock hold(send_lock_);
  timestamp_ = fields.capture_timestamp ? start_timestamp_ + *fields.capture_timestamp : timestamp_ + 1;
  capture_time_ms_ = fields.capture_time_ms;
  last_packet_marker_bit_ = fields.marker;
  RTPHeader header{.marker_bit = fields.marker,
                   .payload_type = static_cast<uint8_t>(fields.payload_type),
                   .sequence_number = IncrementSequenceNumber(fields.stream_index),
                   .timestamp = timestamp_,
                   .ssrc = ssrc_};
  if (fields.plain) return RtpUtility::WriteRtpHeader(header, packet);
  if (include_csrcs_) {
    header.csrc_count = static_cast<uint8_t>(csrcs_.size());
    std::ranges::copy(csrcs_, header.csrcs.begin());
  }
  return CreateRTPHeader(packet, header);
}

// Writes the header with the registered extensions.
uint16_t RTPSender::CreateRTPHeader(uint8_t* packet, const RTPHeader& header) const {
  const size_t length = RtpUtility::WriteRtpHeader(header, packet);
  const uint16_t block_length = BuildRTPHeaderExtension(packet + length);
  if (block_length > 0) packet[0] |= kRtpExtensionBit;
  return length + block_length;
}

void RTPSender::SetRTXStatus(RtxMode mode, bool set_ssrc, uint32_t ssrc) {
  std::scoped_lock hold(send_lock_);
  rtx_.mode = mode;
  if (mode != kRtxOff) rtx_.ssrc = set_ssrc ? ssrc : ssrc_database_->CreateSSRC();
}

void RTPSender::SetRtxPayloadType(int32_t payload_type) {
  std::scoped_lock hold(send_lock_);
  rtx_.payload_type = payload_type;
}

RTPSender::RtxStatus RTPSender::RTXStatus() const {
  std::scoped_lock hold(send_lock_);
  return rtx_;
}

}  // namespace VoctaRTC
