#include "modules/audio_coding/receiver/recap.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "common_audio/audio_frame_operations.h"
#include "modules/audio_coding/neteq/buffers/aac_output.h"
#include "modules/audio_coding/neteq/buffers/payload_splitter.h"
#include "system_wrappers/logging/log_message.h"

namespace VoctaRTC {
namespace {

constexpr int kMinFrameLength = 80;
constexpr int kMaxFramesPerSecond = 100;

// The tone: 200 ms, with soft edges.
constexpr double kToneHz = 2100;
constexpr double kTonePeak = 15991;
constexpr double kToneSeconds = 0.2;
constexpr double kToneRise = 0.005;
constexpr double kToneFall = 0.04;

}  // namespace

std::unique_ptr<IRecap> Recap::Create(int sample_rate_hz, int packet_capacity, int length_seconds,
                                      const DecoderDatabase& decoders) {
  return std::make_unique<Recap>(sample_rate_hz, packet_capacity, length_seconds, decoders);
}

Recap::Recap(int sample_rate_hz, int packet_capacity, int length_seconds, const DecoderDatabase& decoders)
    : length_seconds_(length_seconds),
      sample_rate_hz_(sample_rate_hz),
      packets_(static_cast<size_t>(packet_capacity)),
      acceleration_(sample_rate_hz),
      frame_length_(sample_rate_hz / 50),
      slots_(static_cast<size_t>(length_seconds * kMaxFramesPerSecond)) {
  for (uint8_t type = 0; type < 128; ++type) {
    const DecoderDatabase::DecoderInfo* const info = decoders.GetDecoderInfo(type);
    if (info != nullptr) RegisterPayloadType(info->codec_type, type);
  }
}

void Recap::SetSampleRateAndChannels(int sample_rate_hz, int channels) {
  sample_rate_hz_ = sample_rate_hz;
  channels_ = channels;
  acceleration_ = RecapAcceleration(sample_rate_hz);
  ready_.clear();
}

void Recap::RegisterPayloadType(NetEqDecoder codec, uint8_t payload_type) {
  decoders_.RegisterPayload(payload_type, codec);
}

void Recap::RemovePayloadType(uint8_t payload_type) { decoders_.Remove(payload_type); }

void Recap::SetDecoderFrameLength(int samples) {
  if (samples >= kMinFrameLength) frame_length_ = samples;
}

size_t Recap::SlotCount() const {
  return std::min(slots_.size(), static_cast<size_t>(length_seconds_ * sample_rate_hz_ / frame_length_));
}

bool Recap::IsInWindow(uint32_t timestamp) const {
  return newest_timestamp_ &&
         *newest_timestamp_ - timestamp <= static_cast<uint32_t>(length_seconds_ * sample_rate_hz_);
}

int Recap::InsertPacket(const RTPHeader& header, std::span<const uint8_t> payload,
                        uint32_t receive_timestamp) {
  if (payload.empty()) return 0;
  PacketList received;
  received.push_back({.payload_type = header.payload_type,
                      .sequence_number = header.sequence_number,
                      .timestamp = header.timestamp,
                      .ssrc = header.ssrc,
                      .payload = {payload.begin(), payload.end()}});
  // Of several blocks the first is the packet's own sound.
  if (decoders_.IsRed(header.payload_type) && PayloadSplitter::SplitRed(received) != PayloadSplitter::kOk) {
    return 0;
  }
  Packet& packet = received.front();
  if (decoders_.IsDtmf(packet.payload_type) || decoders_.IsComfortNoise(packet.payload_type)) return 0;

  const uint32_t timestamp = packet.timestamp;
  if (!IsInWindow(timestamp)) {
    const bool follows = newest_timestamp_ && IsOlderTimestamp(*newest_timestamp_, timestamp);
    if (!follows) Flush();  // the sender has started anew
    newest_timestamp_ = timestamp;
    packets_.DiscardOldPackets(timestamp - static_cast<uint32_t>(length_seconds_ * sample_rate_hz_));
  }
  slots_[timestamp / static_cast<uint32_t>(frame_length_) % SlotCount()] = timestamp;
  packets_.InsertPacket(std::move(packet));
  return 0;
}

int Recap::GetAudio(std::span<int16_t> output, int* samples_per_channel, int* num_channels) {
  if (!playing_) return 0;
  const std::optional<uint32_t> oldest = packets_.NextTimestamp();
  if (!oldest || !IsOlderTimestamp(*oldest, play_timestamp_)) return StopRecap(false);

  while (ready_.size() < static_cast<size_t>(sample_rate_hz_ / 100)) {
    const Packet* const packet = packets_.GetNextPacketWoDelete(static_cast<uint32_t>(frame_length_));
    if (packet == nullptr) return StopRecap(false);
    const auto decoded = Decode(*packet);
    if (!decoded) {
      StopRecap(false);
      return -1;
    }
    acceleration_.RECAP_Process(*decoded, &ready_);
  }

  const auto length = static_cast<size_t>(sample_rate_hz_ / 100);
  const auto channels = static_cast<size_t>(channels_);
  if (length * channels > output.size()) return -1;
  AddTone(std::span(ready_).first(length));
  for (size_t i = 0; i < length; ++i) std::fill_n(&output[i * channels], channels, ready_[i]);
  ready_.erase(ready_.begin(), ready_.begin() + static_cast<ptrdiff_t>(length));
  *samples_per_channel = static_cast<int>(length);
  *num_channels = channels_;
  return 0;
}

std::optional<std::span<const int16_t>> Recap::Decode(const Packet& packet) {
  bool new_decoder;
  AudioDecoder* const decoder = decoders_.GetDecoder(packet.payload_type);
  if (decoder == nullptr ||
      decoders_.SetActiveDecoder(packet.payload_type, &new_decoder) != DecoderDatabase::kOk) {
    VRTC_LOG(kLogError) << "GetDecoder failed: payload_type=" << int{packet.payload_type};
    return std::nullopt;
  }
  const int32_t sample_rate_hz = decoders_.GetDecoderInfo(packet.payload_type)->sample_rate_hz;
  const auto channels = static_cast<int>(decoder->channels());
  if (sample_rate_hz != sample_rate_hz_ || channels != channels_) {
    SetSampleRateAndChannels(sample_rate_hz, channels);
  }

  VRTC_LOG(kLogVerbose) << "Recap Decoding packet: ts=" << packet.timestamp
                        << ", sn=" << packet.sequence_number << ", pt=" << int{packet.payload_type}
                        << ", ssrc=" << packet.ssrc << ", len=" << packet.payload.size();
  // The empty packets of AAC stand for what the decoder has left of the others.
  const bool is_left_over = AacOutput::IsAac(packet.payload_type) && packet.payload.size() == 1;
  AudioDecoder::SpeechType type;
  const int length = is_left_over ? decoder->GetExtraCacheDataPointer(decoded_)
                                  : decoder->Decode(packet.payload, decoded_, &type);
  if (length < 0) {
    VRTC_LOG(kLogError) << "Decode failed: decode_length=" << length
                        << ", packet->payload_length=" << packet.payload.size();
    return std::nullopt;
  }
  if (channels == 2) AudioFrameOperations::StereoToMono(decoded_.data(), length / 2, decoded_.data());
  return std::span(decoded_).first(static_cast<size_t>(length / channels));
}

// Adds the tone once, at the start of a replay.
void Recap::AddTone(std::span<int16_t> output) {
  for (int16_t& sample : output) {
    const double time = static_cast<double>(tone_position_) / sample_rate_hz_;
    if (time >= kToneSeconds) return;
    ++tone_position_;
    const double edge = std::min({time / kToneRise, (kToneSeconds - time) / kToneFall, 1.0});
    const double tone = kTonePeak * edge * std::sin(2 * std::numbers::pi * kToneHz * time);
    sample = static_cast<int16_t>(std::clamp(sample + tone, -32768.0, 32767.0));
  }
}

int Recap::StartRecap() {
  if (packets_.Empty()) return 0;
  StopRecap(false);
  packets_.ResetStartTimestamp();
  playing_ = true;
  return 0;
}

int Recap::StopRecap(bool flush) {
  playing_ = false;
  tone_position_ = 0;
  ready_.clear();
  acceleration_ = RecapAcceleration(sample_rate_hz_);  // else the next replay would begin with this one's end
  if (flush) Flush();
  return 0;
}

void Recap::Flush() {
  packets_.Flush();
  newest_timestamp_.reset();
  std::ranges::fill(slots_, std::nullopt);
}

int Recap::FullRecapArray(uint8_t* available) {
  const auto slots = std::span(slots_).first(SlotCount());
  std::ranges::transform(slots, available,
                         [this](const auto& timestamp) { return timestamp && IsInWindow(*timestamp); });
  return static_cast<int>(slots.size());
}

}  // namespace VoctaRTC
