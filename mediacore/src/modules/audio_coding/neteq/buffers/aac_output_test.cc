/*
 * Simulates a long AAC stream with random losses and checks that AacOutput's delay doesn't drift.
 * The decoder is replaced by one whose frames have a constant level taken from the payload, and
 * the level changes every 100 packets, so that the samples played tell which packets they came
 * from.
 */
#include "modules/audio_coding/neteq/buffers/aac_output.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>

#include "modules/audio_coding/codecs/audio_decoder_aac.h"

namespace VoctaRTC {
namespace {

constexpr int kPacketSamples = 960;
constexpr int kFrameSamples = 1024;

// A frame is as loud as its payload's last byte.
class PlainDecoder : public AudioDecoderAac {
 public:
  PlainDecoder() : AudioDecoderAac(kNetEqAaclc, 1, kFrameSamples, kPacketSamples) {}

 private:
  int DecodeAacFrame(std::span<const uint8_t> payload, std::span<int16_t> frame) override {
    std::ranges::fill(frame, int16_t{payload.back()});
    return kFrameSamples;
  }
};

TEST(AacOutputTest, LostPacketsLeaveTheDelayAsItIs) {
  const auto level_at = [](int packet) { return static_cast<uint8_t>(1 + packet / 100 % 2); };
  PlainDecoder decoder;
  AacOutput output(kPacketSamples);
  std::mt19937 random(1);
  int encoded = 0;
  for (int i = 0; i < 30'000; ++i) {
    Packet packet{.timestamp = static_cast<uint32_t>(i) * kPacketSamples, .payload = {0}};
    encoded += kPacketSamples;
    // 15 frames of 1024 samples fill 16 packets of 960. The first packet has gathered only 960 and
    // goes out empty, and so does every 16th after it.
    if (encoded >= kFrameSamples) {
      encoded -= kFrameSamples;
      packet.payload = {0, level_at(i)};
    }
    // The first 21 packets arrive without loss, so that the buffer has settled before losses
    // begin.
    if (i > 20 && random() % 10 == 0) continue;
    std::array<int16_t, kPacketSamples> decoded;
    AudioDecoder::SpeechType type;
    output.Decode(decoder, packet, decoded, &type);
    if (i <= 20) continue;
    // Packets that are lost while sound is in the buffer hold it up a little.
    const auto is_due = [&](int16_t sample) {
      // The two levels differ only just after a change: at packet 205, number 202 has level 1 and
      // number 195 level 2, and either will do.
      return sample == level_at(i - 3) || sample == level_at(i - 10);
    };
    ASSERT_GT(std::ranges::count_if(decoded, is_due), kPacketSamples / 2) << i;
  }
}

}  // namespace
}  // namespace VoctaRTC
