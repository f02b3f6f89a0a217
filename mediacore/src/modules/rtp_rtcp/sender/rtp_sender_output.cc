#include <algorithm>

#include "common_rtp/random.h"
#include "modules/rtp_rtcp/formats/rtp_utility.h"
#include "modules/rtp_rtcp/sender/rtp_sender.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

using namespace RtpUtility;

// Padding goes in multiples of the first, up to the second.
constexpr int32_t kPaddingStep = 32;
constexpr int32_t kMaxPadding = 224;

// The padding is random, so that encryption has no known text; its last byte is the count.
void BuildPaddingPacket(std::span<uint8_t> packet, size_t header_length) {
  packet[0] |= kRtpPaddingBit;
  for (size_t i = header_length; i < packet.size(); i += 4) AssignUWord32ToBuffer(&packet[i], random_32());
  packet.back() = static_cast<uint8_t>(packet.size() - header_length);
}

}  // namespace

int32_t RTPSender::SendOutgoingData(const OutgoingFrame& frame) {
  if (!sending_media_) return 0;
  if (CheckPayloadType(frame.payload_type) != 0) {
    Trace::Add(kTraceError, kTraceRtpRtcp, id_, "%s invalid argument failed to find payload_type:%d",
               __func__, frame.payload_type);
    return -1;
  }
  if (audio_) return audio_->SendAudio(frame);
  if (frame.type != kFrameEmpty) return video_->SendVideo(video_->VideoCodecType(), frame);
  // A running pacer asks for its own padding.
  if (paced_sender_ && paced_sender_->Enabled()) return 0;
  return SendPaddingAccordingToBitrate(frame) ? 0 : -1;
}

int32_t RTPSender::SendToNetwork(std::span<uint8_t> packet, size_t header_length,
                                 const SendOptions& options) {
  UpdateTimeElements(packet, options.capture_time_ms);
  if (history_.PutRTPPacket(packet, options.capture_time_ms, options.storage, options.place) != 0) return -1;
  uint32_t copies = 1;
  if (options.storage == kAllowRetransmission && RTXStatus().mode == kRtxAll) {
    PacketBuffer buffer;
    if (!SendPacketToNetwork(BuildRtxPacket(packet, buffer), {})) return -1;
    ++copies;
  }
  total_bitrate_.Update(packet.size());
  packets_sent_ += copies;
  payload_bytes_sent_ += copies * static_cast<uint32_t>(packet.size() - header_length);
  return HeldByPacer(packet, header_length, options) || SendPacketToNetwork(packet, options.place) ? 0 : -1;
}

// The pacer keeps only a number, so what the history doesn't hold can't wait.
bool RTPSender::HeldByPacer(std::span<const uint8_t> packet, size_t header_length,
                            const SendOptions& options) {
  if (!paced_sender_ || options.storage == kDontStore || !history_.StorePackets()) return false;
  return !paced_sender_->SendPacket(options.priority, BufferToUWord32(&packet[kSsrcOffset]),
                                    BufferToUWord16(&packet[kSequenceNumberOffset]), options.capture_time_ms,
                                    static_cast<int32_t>(packet.size() - header_length));
}

bool RTPSender::SendPacketToNetwork(std::span<const uint8_t> packet, const PacketPlace& place) {
  if (transport_) transport_->SendPacket(id_, packet, place);
  return transport_ != nullptr;
}

bool RTPSender::SendMessageToNetwork(uint32_t uid, std::span<const uint8_t> datagram) {
  if (!transport_) return false;
  if (transport_->SendRTCPPacket(static_cast<int32_t>(uid), datagram) > 0) return true;
  Trace::Add(kTraceWarning, kTraceRtpRtcp, id_, "Transport failed to send message");
  return false;
}

void RTPSender::UpdateTimeElements(std::span<uint8_t> packet, int64_t capture_time_ms) {
  RTPHeader header;
  if (!(packet[0] & kRtpExtensionBit) || !RTPHeaderParser(packet).Parse(header)) return;
  const int64_t now = clock_.TimeInMilliseconds();
  if (capture_time_ms > 0) {
    const auto offset = static_cast<uint32_t>(now - capture_time_ms) * (kVideoPayloadTypeFrequency / 1000);
    UpdateTimeElement(packet, header, kRtpExtensionTransmissionTimeOffset, offset);
  }
  UpdateTimeElement(packet, header, kRtpExtensionAbsoluteSendTime, static_cast<uint32_t>((now << 18) / 1000));
}

// The registrations may have changed since the header was built.
void RTPSender::UpdateTimeElement(std::span<uint8_t> packet, const RTPHeader& header, RTPExtensionType type,
                                  uint32_t value) const {
  std::scoped_lock hold(send_lock_);
  uint8_t id;
  if (extensions_.GetId(type, &id) != 0) return;
  const size_t block = kRtpHeaderSize + 4 * header.csrc_count;
  const size_t element = block + extensions_.GetLengthUntilBlockStartInBytes(type);
  if (header.header_length < element + kExtensionElementSize) return;
  if (BufferToUWord16(&packet[block]) != kOneByteExtensionProfile || packet[element] != (id << 4) + 2) return;
  AssignUWord24ToBuffer(&packet[element + 1], value);
}

int32_t RTPSender::SetPacedSenderStatus(bool enable) {
  if (!video_ || !paced_sender_) return -1;
  paced_sender_->SetStatus(enable);
  return video_->SetPacedSenderStatus(enable);
}

int32_t RTPSender::PacedSenderUpdateBitrate(int32_t target_kbps, int32_t max_padding_kbps,
                                            int32_t pad_up_to_kbps) {
  if (!paced_sender_) return -1;
  paced_sender_->UpdateBitrate(target_kbps, max_padding_kbps, pad_up_to_kbps);
  return 0;
}

bool RTPSender::TimeToSendPacket(uint16_t sequence_number, int64_t capture_time_ms) {
  PacketBuffer buffer;
  const auto stored = history_.GetRTPPacket(sequence_number, 0, buffer);
  if (!stored) return true;
  const std::span<uint8_t> packet = std::span(buffer).first(stored->length);
  UpdateTimeElements(packet, capture_time_ms);
  return SendPacketToNetwork(packet, stored->place);
}

void RTPSender::OnReceivedNACK(std::span<const uint16_t> sequence_numbers, uint16_t average_rtt_ms) {
  const auto now = static_cast<uint32_t>(clock_.TimeInMilliseconds());
  const uint32_t target_kbps = target_kbps_;
  if (std::scoped_lock hold(send_lock_); !nack_budget_.ProcessNACKBitRate(target_kbps, now)) return;

  // More than a round trip's worth would only queue.
  const uint32_t limit = target_kbps * average_rtt_ms / 8;
  uint32_t resent = 0;
  for (const uint16_t sequence_number : sequence_numbers) {
    const int32_t bytes = ReSendPacket(sequence_number, average_rtt_ms + 5);
    if (bytes < 0) {
      Trace::Add(kTraceWarning, kTraceRtpRtcp, id_, "Failed resending RTP packet %d, Discard rest of packets",
                 sequence_number);
      break;
    }
    resent += bytes;
    if (target_kbps != 0 && average_rtt_ms != 0 && resent > limit) break;
  }
  if (resent == 0) return;
  nack_bitrate_.Update(resent);
  std::scoped_lock hold(send_lock_);
  nack_budget_.UpdateNACKBitRate(resent, now);
}

int32_t RTPSender::ReSendPacket(uint16_t sequence_number, uint32_t min_wait_ms) {
  PacketBuffer buffer;
  const auto stored = history_.GetRTPPacket(sequence_number, min_wait_ms, buffer);
  if (!stored || stored->length == 0 || stored->storage == kDontRetransmit) return 0;
  PacketBuffer rtx_buffer;
  std::span<const uint8_t> packet = std::span(buffer).first(stored->length);
  if (RTXStatus().mode != kRtxOff) packet = BuildRtxPacket(packet, rtx_buffer);
  history_.UpdateResendTime(sequence_number);
  total_bitrate_.Update(packet.size());
  ++packets_sent_;
  // The history has given the packet up, so it can't wait for the pacer.
  return SendPacketToNetwork(packet, stored->place) ? static_cast<int32_t>(packet.size()) : -1;
}

std::span<uint8_t> RTPSender::BuildRtxPacket(std::span<const uint8_t> packet, PacketBuffer& buffer) {
  RTPHeader header;
  RTPHeaderParser(packet).Parse(header);
  uint8_t* const original_number = std::copy_n(packet.data(), header.header_length, buffer.data());
  AssignUWord16ToBuffer(original_number, header.sequence_number);
  std::ranges::copy(packet.subspan(header.header_length), original_number + kRtxHeaderSize);

  std::scoped_lock hold(send_lock_);
  if (rtx_.payload_type != -1) SetPayloadType(buffer.data(), static_cast<uint8_t>(rtx_.payload_type));
  AssignUWord16ToBuffer(&buffer[kSequenceNumberOffset], rtx_sequence_number_++);
  AssignUWord32ToBuffer(&buffer[kSsrcOffset], rtx_.ssrc);
  return std::span(buffer).first(packet.size() + kRtxHeaderSize);
}

int32_t RTPSender::TimeToSendPadding(int32_t bytes) {
  if (!sending_media_) return 0;
  std::unique_lock hold(send_lock_);
  const bool has_rtx_type = rtx_.mode != kRtxOff && rtx_.payload_type != -1;
  const Padding padding{.payload_type = has_rtx_type ? static_cast<int8_t>(rtx_.payload_type) : payload_type_,
                        .timestamp = timestamp_,
                        .capture_time_ms = capture_time_ms_,
                        .storage = kDontStore,
                        .paced = true};
  hold.unlock();
  return SendPadData(padding, bytes);
}

bool RTPSender::SendPaddingAccordingToBitrate(const OutgoingFrame& frame) {
  const int64_t target_bps = int64_t{target_kbps_} * 1000;
  const int64_t current_bps = total_bitrate_.BitrateNow();
  const int64_t missing_bits = target_bps - current_bps;
  if (missing_bits <= 0) return true;
  // Sends one frame's share of what is missing at the start, and later all of it, up to 200 ms of the target.
  const int64_t bits = current_bps == 0 ? missing_bits / 30 : std::min(missing_bits, target_bps / 5);
  const auto bytes = static_cast<int32_t>(bits / 8);

  std::unique_lock hold(send_lock_);
  timestamp_ = start_timestamp_ + frame.timestamp;
  capture_time_ms_ = frame.capture_time_ms;
  const Padding padding{.payload_type = frame.payload_type,
                        .timestamp = timestamp_,
                        .capture_time_ms = capture_time_ms_,
                        .storage = kDontRetransmit,
                        .paced = false};
  hold.unlock();
  return bytes - SendPadData(padding, bytes) < kPaddingStep - 1;
}

int32_t RTPSender::SendPadData(const Padding& padding, int32_t bytes) {
  if (!sending_media_) return bytes;
  int32_t sent = 0;
  while (sent < bytes) {
    const int32_t wanted = padding.paced ? kMaxPadding : std::min(bytes - sent, kMaxPadding);
    const int32_t count = (wanted + kPaddingStep / 2) / kPaddingStep * kPaddingStep;
    if (count == 0) break;
    PacketBuffer buffer;
    const uint16_t header_length = BuildPaddingHeader(buffer.data(), padding);
    if (header_length == 0) break;
    const std::span<uint8_t> packet = std::span(buffer).first(header_length + count);
    BuildPaddingPacket(packet, header_length);
    const SendOptions options{.capture_time_ms = padding.capture_time_ms,
                              .storage = padding.storage,
                              .priority = PacedSender::kLowPriority};
    if (SendToNetwork(packet, header_length, options) != 0) break;
    sent += count;
  }
  return sent;
}

// Returns 0 while the padding has to wait for the frame's end.
uint16_t RTPSender::BuildPaddingHeader(uint8_t* packet, const Padding& padding) {
  std::scoped_lock hold(send_lock_);
  if (padding.paced && !last_packet_marker_bit_) return 0;
  const bool rtx = rtx_.mode != kRtxOff;
  return CreateRTPHeader(packet, {.payload_type = static_cast<uint8_t>(padding.payload_type),
                                  .sequence_number = rtx ? rtx_sequence_number_++ : sequence_number_++,
                                  .timestamp = padding.timestamp,
                                  .ssrc = rtx ? rtx_.ssrc : ssrc_});
}

void RTPSender::ProcessBitrate() {
  total_bitrate_.Process();
  nack_bitrate_.Process();
  if (video_) video_->ProcessBitrate();
}

void RTPSender::ResetDataCounters() {
  packets_sent_ = 0;
  payload_bytes_sent_ = 0;
}

}  // namespace VoctaRTC
