#include "modules/audio_coding/neteq/buffers/aac_output.h"

#include <algorithm>
#include <array>

namespace VoctaRTC {
namespace {

constexpr int kCapacity = 50'000;
constexpr int kPacketsAhead = 5;
constexpr int kMaxPacketSamples = 3840;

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

AacOutput::AacOutput(int packet_samples) : samples_(kCapacity) {
  constexpr std::array<int16_t, kPacketsAhead * kMaxPacketSamples> kSilence{};
  samples_.Push(kSilence.data(), kPacketsAhead * packet_samples);
}

void AacOutput::Decode(AudioDecoder& decoder, std::span<const uint8_t> payload, std::span<int16_t> decoded,
                       AudioDecoder::SpeechType* type) {
  std::array<int16_t, kMaxPacketSamples> samples;
  if (decoder.ExtraCacheDataAvailable())
    samples_.Push(samples.data(), std::max(0, decoder.GetExtraCacheDataPointer(samples)));
  if (payload.size() > 1) samples_.Push(samples.data(), std::max(0, decoder.Decode(payload, samples, type)));

  if (samples_.dataAvailable(static_cast<unsigned>(decoded.size()))) {
    samples_.Pop(decoded.data(), static_cast<int>(decoded.size()));
  } else {
    std::ranges::fill(decoded, int16_t{0});
    samples_.Reset();
  }
}

}  // namespace VoctaRTC
