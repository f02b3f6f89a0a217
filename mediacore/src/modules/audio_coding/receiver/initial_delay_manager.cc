#include "modules/audio_coding/receiver/initial_delay_manager.h"

#include <algorithm>

#include "system_wrappers/modular_order.h"

namespace VoctaRTC::acm2 {

void InitialDelayManager::UpdateLastReceivedPacket(const RTPHeader& header, uint32_t receive_timestamp,
                                                   PacketType type, bool new_codec, int32_t sample_rate_hz,
                                                   SyncStream* sync_stream) {
  sync_stream->num_sync_packets = 0;
  if (type == kAvtPacket ||
      (PacketBuffered() && !IsNewer(header.sequence_number, last_packet_.sequence_number))) {
    return;
  }

  if (new_codec || last_packet_.payload_type == kInvalidPayloadType) {
    timestamp_step_ = 0;
    audio_payload_type_ = type == kAudioPacket ? header.payload_type : kInvalidPayloadType;
    RecordLastPacket(header, receive_timestamp, type);
    buffered_audio_ms_ = 0;
    buffering_ = true;
    UpdatePlayoutTimestamp(header.timestamp, sample_rate_hz);
    return;
  }

  const uint32_t increase = PacketBuffered() ? header.timestamp - last_packet_.timestamp : 0;
  if (buffering_) {
    buffered_audio_ms_ += static_cast<int32_t>(int64_t{increase} * 1000 / sample_rate_hz);
    UpdatePlayoutTimestamp(header.timestamp, sample_rate_hz);
    buffering_ = buffered_audio_ms_ < initial_delay_ms_;
  }

  const auto gap = static_cast<uint16_t>(header.sequence_number - last_packet_.sequence_number - 1);
  if (gap == 0) {
    if (last_packet_type_ == kAudioPacket) timestamp_step_ = increase;
  } else if (audio_payload_type_ != kInvalidPayloadType) {
    // One packet of margin on each side, but a sync packet needs none.
    const int32_t missing = last_packet_type_ == kSyncPacket ? gap - 1 : gap - 2;
    if (missing > 0) {
      if (timestamp_step_ == 0) timestamp_step_ = increase / (gap + 1u);
      *sync_stream =
          StreamBefore(header, receive_timestamp, std::min(static_cast<uint32_t>(missing), kMaxSyncPackets));
    }
  }
  RecordLastPacket(header, receive_timestamp, type);
}

InitialDelayManager::SyncStream InitialDelayManager::StreamBefore(const RTPHeader& header,
                                                                  uint32_t receive_timestamp,
                                                                  uint32_t count) const {
  const uint32_t distance = timestamp_step_ * (count + 1);
  SyncStream stream{count, header, receive_timestamp - distance, timestamp_step_};
  stream.rtp_info.payload_type = audio_payload_type_;
  stream.rtp_info.sequence_number -= static_cast<uint16_t>(count + 1);
  stream.rtp_info.timestamp -= distance;
  return stream;
}

void InitialDelayManager::LatePackets(uint32_t timestamp_now, SyncStream* sync_stream) {
  sync_stream->num_sync_packets = 0;
  if (timestamp_step_ == 0 || !PacketBuffered() || last_packet_type_ == kCngPacket ||
      audio_payload_type_ == kInvalidPayloadType || !IsNewer(timestamp_now, last_receive_timestamp_)) {
    return;
  }
  uint32_t late = (timestamp_now - last_receive_timestamp_) / timestamp_step_;
  if (late < late_packet_threshold_) return;
  uint32_t offset = 1;
  if (last_packet_type_ != kSyncPacket) {
    offset = 2;
    --late;
  }
  late = std::min(late, kMaxSyncPackets);
  if (late == 0) return;

  const auto advance = [&](uint32_t packets) {
    last_packet_.sequence_number += static_cast<uint16_t>(packets);
    last_packet_.timestamp += packets * timestamp_step_;
    last_receive_timestamp_ += packets * timestamp_step_;
  };
  advance(offset);
  last_packet_.payload_type = audio_payload_type_;
  last_packet_type_ = kSyncPacket;
  *sync_stream = {late, last_packet_, last_receive_timestamp_, timestamp_step_};
  advance(late - 1);
}

bool InitialDelayManager::GetPlayoutTimestamp(uint32_t* timestamp) const {
  if (!buffering_) return false;
  *timestamp = playout_timestamp_;
  return true;
}

void InitialDelayManager::RecordLastPacket(const RTPHeader& header, uint32_t receive_timestamp,
                                           PacketType type) {
  last_packet_type_ = type;
  last_receive_timestamp_ = receive_timestamp;
  last_packet_ = header;
}

void InitialDelayManager::UpdatePlayoutTimestamp(uint32_t timestamp, int32_t sample_rate_hz) {
  playout_timestamp_ = timestamp - static_cast<uint32_t>(initial_delay_ms_ * (sample_rate_hz / 1000));
}

}  // namespace VoctaRTC::acm2
