/*
 * Drives the Opus wrapper with generated sound and checks its return values, from ordinary
 * payloads to pauses, redundant copies and refused input. Small helpers own the instances and
 * carry payloads in vectors, so a test can pass an encoder's output straight to a decoder or to
 * the functions that inspect a payload without one. Encoders and decoders remember what went
 * before, so the order of calls within a test matters.
 */
#include <gtest/gtest.h>
#include <opus.h>

#include <cmath>
#include <memory>
#include <vector>

#include "codecs/opus/opus_interface.h"

namespace {

struct Free {
  void operator()(OpusEncInst* encoder) const { VoctaRtcOpus_EncoderFree(encoder); }
  void operator()(OpusDecInst* decoder) const { VoctaRtcOpus_DecoderFree(decoder); }
};

// A failed creation is recorded but doesn't stop the test, since gtest's fatal checks need a
// function that returns void.
std::unique_ptr<OpusEncInst, Free> Encoder(int rate) {
  OpusEncInst* encoder = nullptr;
  EXPECT_EQ(VoctaRtcOpus_EncoderCreate(&encoder, rate, 1, kOpusVoice), 0);
  return std::unique_ptr<OpusEncInst, Free>(encoder);
}

std::unique_ptr<OpusDecInst, Free> Decoder(int rate) {
  OpusDecInst* decoder = nullptr;
  EXPECT_EQ(VoctaRtcOpus_DecoderCreate(&decoder, rate, 1), 0);
  return std::unique_ptr<OpusDecInst, Free>(decoder);
}

// A voice-like sound whose pitch wanders.
std::vector<int16_t> Voice(int rate, int first, int count) {
  std::vector<int16_t> samples(count);
  for (int i = 0; i < count; ++i) {
    // Time counts from the start of the stream, so calls whose first sample follows on from the
    // last call join without a jump in phase. The pitch is the derivative of the phase, 150 + 31.4
    // * cos(2 * pi * t), so it moves between about 119 and 181 Hz once a second.
    const double t = double(first + i) / rate;
    const double phase = 2 * M_PI * (150 * t + 5 * std::sin(2 * M_PI * t));
    double x = 0;
    for (int harmonic = 1; harmonic < 15; ++harmonic) x += std::sin(harmonic * phase) / harmonic;
    samples[i] = static_cast<int16_t>(5000 * x);
  }
  return samples;
}

std::vector<uint8_t> Encode(OpusEncInst* encoder, const std::vector<int16_t>& samples) {
  std::vector<uint8_t> payload(1000);
  const int length = VoctaRtcOpus_Encode(encoder, samples.data(), static_cast<int16_t>(samples.size()), 1000,
                                         payload.data());
  // A failure (-1) and nothing to send (0) both become an empty payload, so callers can't tell
  // them apart.
  payload.resize(std::max(length, 0));
  return payload;
}

int Decode(OpusDecInst* decoder, const std::vector<uint8_t>& payload, int16_t* audio_type) {
  int16_t samples[VoctaRtcOpus_kMaxSamples];
  return VoctaRtcOpus_Decode(decoder, payload.data(), static_cast<int16_t>(payload.size()), samples,
                             audio_type);
}

TEST(Opus, SendsOneSilentPayloadForAPause) {
  const auto encoder = Encoder(16000);
  const auto decoder = Decoder(16000);
  ASSERT_EQ(VoctaRtcOpus_EnableDtx(encoder.get()), 0);
  const std::vector<int16_t> silence(320);
  std::vector<size_t> lengths;
  // Stops at the first one-byte payload, or gives up after 30 frames of 20 ms.
  for (int i = 0; i < 30 && (lengths.empty() || lengths.back() != 1); ++i) {
    lengths.push_back(Encode(encoder.get(), silence).size());
  }
  ASSERT_EQ(lengths.back(), 1) << "the encoder never paused";
  EXPECT_EQ(Encode(encoder.get(), silence).size(), 0);

  int16_t audio_type;
  const std::vector<uint8_t> voice = Encode(encoder.get(), Voice(16000, 0, 320));
  ASSERT_GT(voice.size(), 2);
  // The first byte of an Opus packet tells the frame size, so alone it stands for 20 ms without
  // sound: 320 samples at 16 kHz.
  EXPECT_EQ(Decode(decoder.get(), {voice[0]}, &audio_type), 320);
  EXPECT_EQ(audio_type, 2);
  EXPECT_EQ(Decode(decoder.get(), {}, &audio_type), 320) << "a concealed frame is as long as the last one";
  EXPECT_EQ(audio_type, 2);
  Decode(decoder.get(), voice, &audio_type);
  EXPECT_EQ(audio_type, 0);
  Decode(decoder.get(), {}, &audio_type);
  EXPECT_EQ(audio_type, 0);
}

TEST(Opus, PayloadsCarryTheFrameBefore) {
  for (const int frame_ms : {20, 40, 60}) {
    SCOPED_TRACE(frame_ms);
    const auto encoder = Encoder(16000);
    const auto decoder = Decoder(16000);
    const int frame = 16 * frame_ms;
    std::vector<uint8_t> plain, with_copy;
    for (int i = 0; i < 10; ++i) plain = Encode(encoder.get(), Voice(16000, i * frame, frame));
    EXPECT_EQ(VoctaRtcOpus_PacketHasFec(plain.data(), static_cast<int>(plain.size())), 0);

    VoctaRtcOpus_SetBitRate(encoder.get(), 24000);
    // Enabling FEC isn't enough: Opus adds copies when it also expects loss and has bits to spare.
    VoctaRtcOpus_SetPacketLossRate(encoder.get(), 20);
    VoctaRtcOpus_EnableFec(encoder.get());
    for (int i = 10; i < 20; ++i) with_copy = Encode(encoder.get(), Voice(16000, i * frame, frame));
    const int length = static_cast<int>(with_copy.size());
    EXPECT_EQ(VoctaRtcOpus_PacketHasFec(with_copy.data(), length), 1);
    // Durations are at 48 kHz, so a 20 ms frame of 320 samples counts as 960, while the decoder
    // below returns 320 at its own rate.
    EXPECT_EQ(VoctaRtcOpus_DurationEst(nullptr, with_copy.data(), length), 3 * frame);
    EXPECT_EQ(VoctaRtcOpus_FecDurationEst(with_copy.data(), length), 3 * frame);
    int16_t samples[VoctaRtcOpus_kMaxSamples], audio_type;
    EXPECT_EQ(VoctaRtcOpus_DecodeFec(decoder.get(), with_copy.data(), static_cast<int16_t>(length), samples,
                                     &audio_type),
              frame);
  }
}

TEST(Opus, RefusesWhatItCantDo) {
  OpusEncInst* none = nullptr;
  EXPECT_EQ(VoctaRtcOpus_EncoderCreate(&none, 44100, 1, kOpusVoice), -1);
  EXPECT_EQ(VoctaRtcOpus_EncoderCreate(&none, 48000, 1, 7), -1);
  EXPECT_EQ(VoctaRtcOpus_EncoderFree(nullptr), -1);
  // One sample more than 60 ms, which is no Opus frame length.
  EXPECT_EQ(Encode(Encoder(48000).get(), std::vector<int16_t>(2881)).size(), 0);

  const auto decoder = Decoder(48000);
  int16_t audio_type;
  // Even at 2.5 ms each, 63 frames would last 157.5 ms, more than the 120 ms that a packet may
  // hold.
  const std::vector<uint8_t> damaged = {0xFF, 0xFF, 0xFF};  // 63 frames in a packet
  EXPECT_EQ(Decode(decoder.get(), damaged, &audio_type), -1);
  EXPECT_EQ(VoctaRtcOpus_DurationEst(nullptr, damaged.data(), 3), 0);
  EXPECT_EQ(VoctaRtcOpus_PacketHasFec(damaged.data(), 3), 0);
}

}  // namespace
