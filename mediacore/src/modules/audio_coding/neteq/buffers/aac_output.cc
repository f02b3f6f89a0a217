#include "modules/audio_coding/neteq/buffers/aac_output.h"

#include <algorithm>
#include <array>

namespace VoctaRTC {
namespace {

constexpr int kCapacity = 50'000;
constexpr int kPacketsAhead = 5;
constexpr int kMaxPacketSamples = 3840;
constexpr int kPacketsPerEmpty = 16;

}  // namespace

int AacOutput::PacketSamples(uint8_t payload_type) {
  switch (payload_type) {
    case 75:
    case 77:
      return 960;
    case 74:  // two channels
    case 79:
      return 1920;
    case 78:  // two channels
      return 3840;
    default:
      return 0;
  }
}

AacOutput::AacOutput(int packet_samples) : packet_samples_(packet_samples), samples_(kCapacity) {
  constexpr std::array<int16_t, kPacketsAhead * kMaxPacketSamples> kSilence{};
  samples_.Push(kSilence.data(), kPacketsAhead * packet_samples);
}

// A lost packet has been concealed for as long as packets last. Its frame would have lasted a little longer,
// and an empty one has no frame: uncorrected, the delay would stray with every loss.
void AacOutput::SkipPacket(AudioDecoder& decoder) {
  if (++packets_since_empty_ < kPacketsPerEmpty) {
    decoder.FillExtraCache();
  } else {
    packets_since_empty_ = 0;
    samples_.Discard(packet_samples_);
  }
}

// The sender gathers a packet's worth of sound while one goes out empty, and the frames, longer than packets,
// use it up until the next.
int AacOutput::delay() const {
  const int frames_to_come = std::max(0, kPacketsPerEmpty - 1 - packets_since_empty_);
  return samples_.held() + frames_to_come * packet_samples_ / (kPacketsPerEmpty - 1);
}

void AacOutput::Decode(AudioDecoder& decoder, const Packet& packet, std::span<int16_t> decoded,
                       AudioDecoder::SpeechType* type) {
  const auto duration = static_cast<uint32_t>(packet_samples_ / static_cast<int>(decoder.channels()));
  const uint32_t missing = (packet.timestamp - next_timestamp_.value_or(packet.timestamp)) / duration;
  // As many lost packets as there are from an empty one to the next make no difference.
  for (uint32_t i = 0; i < missing % kPacketsPerEmpty; ++i) SkipPacket(decoder);
  next_timestamp_ = packet.timestamp + duration;
  const bool has_frame = packet.payload.size() > 1;
  packets_since_empty_ = has_frame ? packets_since_empty_ + 1 : 0;

  std::array<int16_t, kMaxPacketSamples> samples;
  if (samples_.held() < kCapacity && decoder.ExtraCacheDataAvailable())
    samples_.Push(samples.data(), std::max(0, decoder.GetExtraCacheDataPointer(samples)));
  if (has_frame) {
    samples_.Push(samples.data(), std::max(0, decoder.Decode(packet.payload, samples, type)));
  }

  if (samples_.dataAvailable(static_cast<unsigned>(decoded.size()))) {
    samples_.Pop(decoded.data(), static_cast<int>(decoded.size()));
  } else {
    std::ranges::fill(decoded, int16_t{0});
    samples_.Reset();
  }
}

}  // namespace VoctaRTC
