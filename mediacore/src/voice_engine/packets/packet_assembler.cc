#include "voice_engine/packets/packet_assembler.h"

#include <algorithm>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr size_t kMaxQueuedFrames = 64;
constexpr uint8_t kComfortNoiseTypes[] = {13, 98, 99};

}  // namespace

ChETransport::SpeechFlag SpeechFlagOf(FrameType type) {
  switch (type) {
    case kAudioFrameDtxSilent:
      return ChETransport::kSilence;
    case kAudioFrameDtxRefresh:
      return ChETransport::kSilenceMarker;
    default:
      return ChETransport::kSpeech;
  }
}

bool PacketAssembler::Frame::IsComfortNoise() const {
  return std::ranges::find(kComfortNoiseTypes, payload_type) != std::end(kComfortNoiseTypes);
}

PacketAssembler::PacketAssembler() { queue_.reserve(kMaxQueuedFrames + 1); }

int PacketAssembler::SetAssemblerPara(int frames_per_packet, int frames_to_drop) {
  if (frames_per_packet < 1 || frames_to_drop < 1) return -1;
  frames_per_packet_ = frames_per_packet;
  frames_to_drop_ = frames_to_drop;
  FlushFrameList();
  return 0;
}

int PacketAssembler::InsertFrame(FrameType type, uint8_t payload_type, uint32_t timestamp,
                                 std::span<const uint8_t> payload) {
  if (payload.size() > kMaxFrameBytes) return -1;
  Frame& frame = queue_.emplace_back();
  frame.payload_type = payload_type;
  frame.length = static_cast<uint8_t>(payload.size());
  frame.speech = SpeechFlagOf(type);
  frame.timestamp = timestamp;
  std::ranges::copy(payload, frame.payload.begin());
  if (queue_.size() <= kMaxQueuedFrames) return 0;
  FlushFrameList();
  return -1;
}

int PacketAssembler::GetPacketToSend(std::span<uint8_t> out, VoicePacketInfo& info) {
  if (queue_.size() < static_cast<size_t>(frames_per_packet_)) return 0;
  const std::span<const Frame> frames(queue_.data(), frames_per_packet_);

  size_t size = 0;
  for (const Frame& frame : frames) size += frame.PackedSize();
  if (size > out.size()) {
    Trace::Add(kTraceError, kTraceVoice, -1, "Packing too many data (%zu) in a packet (%zu)!", size,
               out.size());
    return -1;
  }

  const int payload_type = CommonPayloadType(frames);
  if (payload_type < 0) {
    FlushFrameList();
    Trace::Add(kTraceInfo, kTraceVoice, -1, "Codec changed, reset packet assembler");
    return 0;
  }
  info = {.payload_type = static_cast<uint8_t>(payload_type),
          .speech = NextSpeechFlag(frames),
          .timestamp = frames.front().timestamp};

  auto position = out.begin();
  for (const Frame& frame : frames) {
    *position++ = frame.length;
    position = std::copy_n(frame.payload.begin(), frame.length, position);
  }
  queue_.erase(queue_.begin(), queue_.begin() + std::min<size_t>(frames_to_drop_, queue_.size()));
  return static_cast<int>(size);
}

int PacketAssembler::CommonPayloadType(std::span<const Frame> frames) {
  const Frame* codec = nullptr;
  for (const Frame& frame : frames) {
    if (frame.IsComfortNoise()) continue;
    if (codec != nullptr && codec->payload_type != frame.payload_type) return -1;
    codec = &frame;
  }
  return (codec != nullptr ? *codec : frames.front()).payload_type;
}

ChETransport::SpeechFlag PacketAssembler::NextSpeechFlag(std::span<const Frame> frames) {
  using enum ChETransport::SpeechFlag;
  const auto has = [&](ChETransport::SpeechFlag flag) {
    return std::ranges::find(frames, flag, &Frame::speech) != frames.end();
  };
  if (has(kSpeech)) return last_speech_ = kSpeech;

  // Silence begins with one marker.
  const bool marked = has(kSilenceMarker);
  if (marked && last_speech_ == kSilenceMarker) return kSilence;
  if (!marked && last_speech_ == kSpeech) return last_speech_ = kSilenceMarker;
  return last_speech_ = marked ? kSilenceMarker : kSilence;
}

}  // namespace VoctaRTC
