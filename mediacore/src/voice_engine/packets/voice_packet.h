#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "modules/audio_coding/audio_coding_module.h"
#include "system_wrappers/threads/critical_section_wrapper.h"
#include "voice_engine/packets/packet_assembler.h"
#include "voice_engine/shared_data.h"

// The voice packet, in which encoded frames travel:
//
//   byte 0   energy of the talker's signal in bits 7 to 1; bit 0 is set while the talker's device howls
//   byte 1   background noise
//   byte 2   bits 7 to 4: number of frames, N; bits 2 to 0: how many of them repeat the packet before
//   N = 1    the frame, up to the packet's end
//   N > 1    N times a byte with the frame's length and the frame
//
// With payload type 127, what follows byte 1 is a redundancy block as in RFC 2198: the frame and, before it,
// the one that the packet before had carried. Payload type, speech flag and timestamp go beside the packet.

namespace VoctaRTC {

namespace voice_packet {
inline constexpr size_t kHeaderBytes = 3;
inline constexpr size_t kMaxBytes = 2048;
inline constexpr uint8_t kRedundancyType = 127;
inline constexpr uint8_t kSecondEncoderBit = 0x80;
inline constexpr int kMaxFrames = 15;
inline constexpr int kMaxInterleave = 7;
}  // namespace voice_packet

// Turns what the coding module encodes into packets for the transport.
class VoicePacketWriter final : public AudioPacketizationCallback {
 public:
  explicit VoicePacketWriter(SharedData& shared) : shared_(shared) {}

  // The first returns false when there is a transport already, the second when there is none any more.
  bool RegisterTransport(ChETransport& transport);
  bool DeRegisterTransport();

  // See ChEBase. Returns -1 for values out of bounds.
  int SetMultiFrameInterleave(int frames, int interleave);
  // Drops the frames that wait for their packet.
  void Flush();

  int32_t SendData(FrameType type, uint8_t payload_type, uint32_t timestamp, std::span<const uint8_t> payload,
                   const RTPFragmentationHeader* fragmentation) override;

 private:
  void CountFrame(FrameType type, size_t length);
  void WriteSignalBytes();
  // Both write from byte 2 on. They return the packet's length, 0 when none is due, or -1.
  int WriteFrames(FrameType type, std::span<const uint8_t> payload, VoicePacketInfo& info);
  int WriteRedundancyBlock(std::span<const uint8_t> payload, const RTPFragmentationHeader* fragmentation);
  int Send(int length, const VoicePacketInfo& info);

  SharedData& shared_;

  CriticalSection lock_;  // held while the transport is called
  ChETransport* transport_ = nullptr;
  int frames_per_packet_ = 1;
  int interleave_ = 0;
  PacketAssembler primary_;
  PacketAssembler secondary_;
  std::array<uint8_t, voice_packet::kMaxBytes> packet_ = {};
  int encoded_frames_ = 0;
  int silent_frames_ = 0;
};

// Cuts received packets into frames and hands them to the output mixer. For one thread.
class VoicePacketReader {
 public:
  explicit VoicePacketReader(SharedData& shared) : shared_(shared) {}

  // `packet` holds at least the header. Returns 0, 1 when nothing could be played, or -1.
  int Read(uint32_t uid, std::span<const uint8_t> packet, int payload_type, uint32_t timestamp,
           uint16_t sequence_number);

 private:
  void FindPacketSize(uint8_t payload_type);

  SharedData& shared_;
  int known_payload_type_ = -1;
  int packet_size_ = 640;  // samples of a frame of the last known codec
};

}  // namespace VoctaRTC
