#pragma once

#include <cstdint>

#include "common_rtp/rtp_records.h"

namespace VoctaRTC::acm2 {

// Holds playout back until the initial delay's worth of sound has gathered. From then on it tells which sync
// packets have to stand in for missing and late ones, so that the delay stays.
class InitialDelayManager {
 public:
  // One stream is at most as long as the jitter buffer, whatever jump a packet claims.
  static constexpr uint32_t kMaxSyncPackets = 300;

  enum PacketType : int32_t {
    kUndefinedPacket = 0,
    kCngPacket = 1,
    kAvtPacket = 2,  // telephone event
    kAudioPacket = 3,
    kSyncPacket = 4,
  };

  struct SyncStream {
    uint32_t num_sync_packets = 0;
    RTPHeader rtp_info;  // of the first one
    uint32_t receive_timestamp = 0;
    uint32_t timestamp_step = 0;
  };

  // After `late_packet_threshold` packets that should have come but didn't, sync packets take their place.
  InitialDelayManager(int32_t initial_delay_ms, uint32_t late_packet_threshold)
      : initial_delay_ms_(initial_delay_ms), late_packet_threshold_(late_packet_threshold) {}

  // Writes what to insert before this packet.
  void UpdateLastReceivedPacket(const RTPHeader& header, uint32_t receive_timestamp, PacketType type,
                                bool new_codec, int32_t sample_rate_hz, SyncStream* sync_stream);
  // Writes what to insert for packets that are late at this time.
  void LatePackets(uint32_t timestamp_now, SyncStream* sync_stream);

  // Returns false once playout has begun.
  bool GetPlayoutTimestamp(uint32_t* timestamp) const;
  void DisableBuffering() { buffering_ = false; }
  bool buffering() const { return buffering_; }
  bool PacketBuffered() const { return last_packet_type_ != kUndefinedPacket; }

 private:
  static constexpr uint8_t kInvalidPayloadType = 0xFF;

  void RecordLastPacket(const RTPHeader& header, uint32_t receive_timestamp, PacketType type);
  void UpdatePlayoutTimestamp(uint32_t timestamp, int32_t sample_rate_hz);
  SyncStream StreamBefore(const RTPHeader& header, uint32_t receive_timestamp, uint32_t count) const;

  PacketType last_packet_type_ = kUndefinedPacket;
  RTPHeader last_packet_{.payload_type = kInvalidPayloadType};
  uint32_t last_receive_timestamp_ = 0;
  uint32_t timestamp_step_ = 0;
  uint8_t audio_payload_type_ = kInvalidPayloadType;
  const int32_t initial_delay_ms_;
  int32_t buffered_audio_ms_ = 0;
  bool buffering_ = true;
  uint32_t playout_timestamp_ = 0;
  const uint32_t late_packet_threshold_;
};

}  // namespace VoctaRTC::acm2
