#include <algorithm>
#include <mutex>

#include "voice_engine/engine_event_data.h"
#include "voice_engine/packets/voice_packet.h"

namespace VoctaRTC {
namespace {

using namespace voice_packet;

constexpr size_t kRedundancyHeaderBytes = 5;  // of a block with two frames
constexpr uint32_t kMaxRedundantBytes = (1 << 10) - 1;
constexpr uint32_t kMaxTimestampOffset = (1 << 14) - 1;

using Fragment = RTPFragmentationHeader::Fragment;

// The result is empty when the fragment doesn't lie inside the payload.
std::span<const uint8_t> Part(std::span<const uint8_t> payload, const Fragment& fragment) {
  if (fragment.offset > payload.size() || fragment.length > payload.size() - fragment.offset) return {};
  return payload.subspan(fragment.offset, fragment.length);
}

}  // namespace

bool VoicePacketWriter::RegisterTransport(ChETransport& transport) {
  std::scoped_lock hold(lock_);
  if (transport_ != nullptr) return false;
  transport_ = &transport;
  return true;
}

bool VoicePacketWriter::DeRegisterTransport() {
  std::scoped_lock hold(lock_);
  const bool was_registered = transport_ != nullptr;
  transport_ = nullptr;
  return was_registered;
}

int VoicePacketWriter::SetMultiFrameInterleave(int frames, int interleave) {
  if (frames < 1 || frames > kMaxFrames) return -1;
  if (interleave < 0 || interleave > kMaxInterleave || interleave >= frames) return -1;
  std::scoped_lock hold(lock_);
  frames_per_packet_ = frames;
  interleave_ = interleave;
  primary_.SetAssemblerPara(frames, frames - interleave);
  secondary_.SetAssemblerPara(frames, frames - interleave);
  return 0;
}

void VoicePacketWriter::Flush() {
  std::scoped_lock hold(lock_);
  primary_.FlushFrameList();
  secondary_.FlushFrameList();
}

int32_t VoicePacketWriter::SendData(FrameType type, uint8_t payload_type, uint32_t timestamp,
                                    std::span<const uint8_t> payload,
                                    const RTPFragmentationHeader* fragmentation) {
  CountFrame(type, payload.size());
  std::scoped_lock hold(lock_);
  WriteSignalBytes();
  VoicePacketInfo info{.payload_type = payload_type, .timestamp = timestamp};
  const bool is_redundancy = (payload_type & ~kSecondEncoderBit) == kRedundancyType;
  const int length =
      is_redundancy ? WriteRedundancyBlock(payload, fragmentation) : WriteFrames(type, payload, info);
  if (length == 0) return 0;
  if (length > 0 && Send(length, info) >= 0) return 0;
  shared_.AddTrace(kTraceDebugInfo, "SendPacket() RTP transmission using external transport failed");
  return -1;
}

void VoicePacketWriter::CountFrame(FrameType type, size_t length) {
  auto& events = vocta::media::GetEngineEventData();
  vocta::media::StoreEvent(events.encodedFrames, ++encoded_frames_);
  if (length == 0 || SpeechFlagOf(type) != ChETransport::kSpeech) ++silent_frames_;
  vocta::media::StoreEvent(events.silentFrames, silent_frames_);
}

void VoicePacketWriter::WriteSignalBytes() {
  AudioProcessing& near_end = *shared_.near_end;
  const bool howls = near_end.exception_detection().instant_howling_state() > 0;
  packet_[0] = static_cast<uint8_t>((near_end.level_estimator().Energy() & ~1) | (howls ? 1 : 0));
  packet_[1] = near_end.noise_suppression2().background_noise();
}

int VoicePacketWriter::WriteFrames(FrameType type, std::span<const uint8_t> payload, VoicePacketInfo& info) {
  packet_[2] = static_cast<uint8_t>(frames_per_packet_ << 4 | interleave_);
  const std::span<uint8_t> room = std::span(packet_).subspan(kHeaderBytes);
  if (frames_per_packet_ == 1) {
    if (payload.size() > room.size()) return -1;
    std::ranges::copy(payload, room.begin());
    info.speech = SpeechFlagOf(type);
    return static_cast<int>(kHeaderBytes + payload.size());
  }

  const uint8_t encoder_bit = info.payload_type & kSecondEncoderBit;
  const uint8_t codec_type = info.payload_type & ~kSecondEncoderBit;
  PacketAssembler& assembler = encoder_bit ? secondary_ : primary_;
  int length = assembler.InsertFrame(type, codec_type, info.timestamp, payload);
  if (length == 0) length = assembler.GetPacketToSend(room, info);
  // Frames that are too large to share a packet travel alone from now on.
  if (length < 0) SetMultiFrameInterleave(1, 0);
  if (length <= 0) return length;
  info.payload_type |= encoder_bit;
  return static_cast<int>(kHeaderBytes) + length;
}

int VoicePacketWriter::WriteRedundancyBlock(std::span<const uint8_t> payload,
                                            const RTPFragmentationHeader* fragmentation) {
  if (fragmentation == nullptr || fragmentation->fragments.empty()) return -1;
  const std::vector<Fragment>& fragments = fragmentation->fragments;
  const std::span<const uint8_t> primary = Part(payload, fragments[0]);
  const std::span<const uint8_t> older =
      fragments.size() < 2 ? std::span<const uint8_t>() : Part(payload, fragments[1]);
  if (2 + kRedundancyHeaderBytes + older.size() + primary.size() > packet_.size()) return -1;

  auto position = packet_.begin() + 2;
  // After a long pause the older frame is out of reach, and useless.
  const bool has_older = fragments.size() >= 2 && older.size() <= kMaxRedundantBytes &&
                         fragments[1].time_diff <= kMaxTimestampOffset;
  if (has_older) {
    const uint32_t offset_and_length = fragments[1].time_diff << 10 | static_cast<uint32_t>(older.size());
    *position++ = 0x80 | fragments[1].payload_type;
    *position++ = static_cast<uint8_t>(offset_and_length >> 16);
    *position++ = static_cast<uint8_t>(offset_and_length >> 8);
    *position++ = static_cast<uint8_t>(offset_and_length);
  }
  *position++ = fragments[0].payload_type & ~kSecondEncoderBit;
  if (has_older) position = std::ranges::copy(older, position).out;
  position = std::ranges::copy(primary, position).out;
  return static_cast<int>(position - packet_.begin());
}

int VoicePacketWriter::Send(int length, const VoicePacketInfo& info) {
  if (transport_ == nullptr) return 0;
  return transport_->SendPacket(packet_.data(), static_cast<uint16_t>(length), info.payload_type, info.speech,
                                info.timestamp);
}

}  // namespace VoctaRTC
