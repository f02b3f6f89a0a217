#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "common_rtp/rtp_records.h"
#include "voice_engine/shared/voice_callbacks.h"

namespace VoctaRTC {

// What goes beside a voice packet.
struct VoicePacketInfo {
  uint8_t payload_type = 0;
  ChETransport::SpeechFlag speech = ChETransport::kSpeech;
  uint32_t timestamp = 0;
};

ChETransport::SpeechFlag SpeechFlagOf(FrameType type);

// Collects encoded frames and writes several into one packet, each behind a byte with its length. A packet
// may begin with the last frames of the one before, against loss.
class PacketAssembler {
 public:
  static constexpr size_t kMaxFrameBytes = 255;

  PacketAssembler();

  // `frames_to_drop` leave the queue with each packet; the rest begins the next one. Drops what is queued.
  // Returns -1 when a value is below 1.
  int SetAssemblerPara(int frames_per_packet, int frames_to_drop);

  // Returns -1 for a frame that a length byte can't count. When nobody takes packets, it empties the full
  // queue and returns -1 too.
  int InsertFrame(FrameType type, uint8_t payload_type, uint32_t timestamp, std::span<const uint8_t> payload);

  // Returns the bytes written, 0 when no packet is due, or -1 when it doesn't fit.
  int GetPacketToSend(std::span<uint8_t> out, VoicePacketInfo& info);

  void FlushFrameList() { queue_.clear(); }

 private:
  struct Frame {
    uint8_t payload_type = 0;
    uint8_t length = 0;
    ChETransport::SpeechFlag speech = ChETransport::kSpeech;
    uint32_t timestamp = 0;
    std::array<uint8_t, kMaxFrameBytes> payload;

    size_t PackedSize() const { return 1 + length; }
    bool IsComfortNoise() const;
  };

  // Returns the codec of the frames, or -1 when they have several.
  static int CommonPayloadType(std::span<const Frame> frames);
  ChETransport::SpeechFlag NextSpeechFlag(std::span<const Frame> frames);

  int frames_per_packet_ = 1;
  int frames_to_drop_ = 1;
  ChETransport::SpeechFlag last_speech_ = ChETransport::kSpeech;
  std::vector<Frame> queue_;
};

}  // namespace VoctaRTC
