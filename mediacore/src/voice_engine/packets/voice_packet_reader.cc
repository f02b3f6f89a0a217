#include <strings.h>

#include "voice_engine/packets/voice_packet.h"

namespace VoctaRTC {

using namespace voice_packet;

int VoicePacketReader::Read(uint32_t uid, std::span<const uint8_t> packet, int payload_type,
                            uint32_t timestamp, uint16_t sequence_number) {
  const uint8_t codec_type = static_cast<uint8_t>(payload_type & ~kSecondEncoderBit);
  const bool is_redundancy = codec_type == kRedundancyType;
  FindPacketSize(is_redundancy ? packet[2] & ~kSecondEncoderBit : codec_type);

  const auto push = [&](std::span<const uint8_t> frame, uint32_t frame_timestamp) {
    shared_.near_end->exception_detection().set_farend_howling_state(packet[0] & 1);
    return shared_.mixer.PushPayload(uid, frame, payload_type, frame_timestamp, sequence_number, packet[1]);
  };
  if (is_redundancy) {
    shared_.mixer.SetOriginalPackSize(uid, packet_size_, 1, 0);
    return push(packet.subspan(2), timestamp);
  }

  const int frames = packet[2] >> 4;
  shared_.mixer.SetOriginalPackSize(uid, frames * packet_size_, frames, packet[2] & kMaxInterleave);
  if (frames == 0) return 1;
  std::span<const uint8_t> rest = packet.subspan(kHeaderBytes);
  if (frames == 1) return push(rest, timestamp);

  int result = 1;
  for (int i = 0; i < frames; ++i) {
    if (rest.empty() || rest[0] >= rest.size()) {
      shared_.AddTrace(kTraceWarning, "ReceivedRawPacket() :Incomplete payload");
      return -1;
    }
    const size_t length = rest[0];
    const int pushed = push(rest.subspan(1, length), timestamp + i * packet_size_);
    if (pushed < 0 || (pushed == 0 && result == 1)) result = pushed;
    rest = rest.subspan(1 + length);
  }
  return result;
}

void VoicePacketReader::FindPacketSize(uint8_t payload_type) {
  if (payload_type == known_payload_type_) return;
  CodecInst codec;
  for (int i = 0; i < AudioCodingModule::NumberOfCodecs(); ++i) {
    if (AudioCodingModule::Codec(i, &codec) != 0 || codec.payload_type != payload_type) continue;
    known_payload_type_ = payload_type;
    if (strcasecmp(codec.name, "CN") != 0) packet_size_ = codec.packet_size;
    return;
  }
}

}  // namespace VoctaRTC
