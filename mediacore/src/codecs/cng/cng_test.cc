#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <random>
#include <vector>

#include "codecs/cng/vrtc_cng.h"

namespace {

constexpr int kRate = 16000;
constexpr int kBlock = 160;

struct Free {
  void operator()(CngEncoderInst* encoder) const { VrtcCng_FreeEnc(encoder); }
  void operator()(CngDecoderInst* decoder) const { VrtcCng_FreeDec(decoder); }
};

std::unique_ptr<CngEncoderInst, Free> Encoder(int16_t order) {
  CngEncoderInst* encoder = nullptr;
  EXPECT_EQ(VrtcCng_CreateEnc(&encoder), 0);
  EXPECT_EQ(VrtcCng_InitEnc(encoder, kRate, 100, order), 0);
  return std::unique_ptr<CngEncoderInst, Free>(encoder);
}

std::unique_ptr<CngDecoderInst, Free> Decoder() {
  CngDecoderInst* decoder = nullptr;
  EXPECT_EQ(VrtcCng_CreateDec(&decoder), 0);
  EXPECT_EQ(VrtcCng_InitDec(decoder), 0);
  return std::unique_ptr<CngDecoderInst, Free>(decoder);
}

// What tells two noises apart: how loud they are, and how much alike neighbouring samples are.
struct Character {
  double level_db, correlation;
};

Character Listen(const std::vector<int16_t>& samples) {
  double energy = 1e-9, neighbours = 0;
  for (size_t i = 1; i < samples.size(); ++i) {
    energy += double(samples[i]) * samples[i];
    neighbours += double(samples[i]) * samples[i - 1];
  }
  return {10 * std::log10(energy / double(samples.size())), neighbours / energy};
}

// Noise through a one-pole filter: low-pass for a positive pole, high-pass for a negative one.
std::vector<int16_t> Noise(double level, double pole, int count) {
  std::mt19937 random(1);
  std::normal_distribution<double> white(0, level * std::sqrt(1 - pole * pole));
  std::vector<int16_t> samples(count);
  double last = 0;
  for (int16_t& sample : samples) sample = static_cast<int16_t>(last = last * pole + white(random));
  return samples;
}

TEST(ComfortNoise, SoundsLikeTheNoiseThatWasSent) {
  for (const int16_t order : {1, 8, 12}) {
    for (const double level : {30.0, 300.0, 5000.0}) {
      for (const double pole : {0.9, 0.0, -0.7}) {
        const std::vector<int16_t> noise = Noise(level, pole, kRate);
        const auto encoder = Encoder(order);
        const auto decoder = Decoder();
        std::vector<int16_t> heard;
        for (int i = 0; i < kRate; i += kBlock) {
          uint8_t sid[VrtcCng_kMaxOrder + 1];
          int16_t length;
          VrtcCng_Encode(encoder.get(), &noise[i], kBlock, sid, &length, i == 0);
          VrtcCng_UpdateSid(decoder.get(), sid, length);
          int16_t block[kBlock];
          ASSERT_EQ(VrtcCng_Generate(decoder.get(), block, kBlock, length > 0), 0);
          if (i >= kRate / 2) heard.insert(heard.end(), block, block + kBlock);
        }
        const Character sent = Listen(noise), made = Listen(heard);
        SCOPED_TRACE(testing::Message() << "order " << order << ", level " << level << ", pole " << pole);
        EXPECT_NEAR(made.level_db, sent.level_db, 4);
        EXPECT_NEAR(made.correlation, sent.correlation, 0.15);
      }
    }
  }
}

TEST(ComfortNoise, DescribesTheNoiseTenTimesASecond) {
  const auto encoder = Encoder(8);
  const std::vector<int16_t> noise = Noise(100, 0.5, kBlock);
  uint8_t sid[VrtcCng_kMaxOrder + 1];
  int16_t length;
  for (int block = 0; block < 31; ++block) {
    const int result = VrtcCng_Encode(encoder.get(), noise.data(), kBlock, sid, &length, block == 0);
    EXPECT_EQ(result, block % 10 == 0 ? 9 : 0) << block;
    EXPECT_EQ(result, length);
  }
}

TEST(ComfortNoise, DigitalSilenceIsTheFaintestLevel) {
  const auto encoder = Encoder(8);
  const int16_t silence[kBlock] = {};
  uint8_t sid[VrtcCng_kMaxOrder + 1];
  int16_t length;
  ASSERT_EQ(VrtcCng_Encode(encoder.get(), silence, kBlock, sid, &length, 1), 9);
  EXPECT_EQ(sid[0], 94);
  EXPECT_EQ(sid[1], 127);

  const auto decoder = Decoder();
  VrtcCng_UpdateSid(decoder.get(), sid, length);
  EXPECT_EQ(sid[0], 93);
  std::vector<int16_t> heard(kBlock);
  VrtcCng_Generate(decoder.get(), heard.data(), kBlock, 1);
  EXPECT_LT(Listen(heard).level_db, 3);
}

// A full-scale square wave and the loudest, sharpest filter that a peer can ask for.
TEST(ComfortNoise, StandsTheLoudestInput) {
  const auto encoder = Encoder(12);
  std::vector<int16_t> square(640);
  for (size_t i = 0; i < square.size(); ++i) square[i] = i / 20 % 2 == 0 ? 32767 : -32768;
  uint8_t sid[VrtcCng_kMaxOrder + 1];
  int16_t length;
  ASSERT_EQ(VrtcCng_Encode(encoder.get(), square.data(), 640, sid, &length, 1), 13);
  EXPECT_LE(sid[0], 1);

  const auto decoder = Decoder();
  for (const int coefficient : {127, -128}) {
    uint8_t loudest[13] = {0};
    for (int i = 1; i < 13; ++i) loudest[i] = static_cast<uint8_t>(coefficient);
    VrtcCng_UpdateSid(decoder.get(), loudest, 13);
    std::vector<int16_t> heard(640);
    for (int i = 0; i < 50; ++i) ASSERT_EQ(VrtcCng_Generate(decoder.get(), heard.data(), 640, 0), 0);
  }
}

TEST(ComfortNoise, ErrorsTellTheirCause) {
  CngEncoderInst* created = nullptr;
  ASSERT_EQ(VrtcCng_CreateEnc(&created), 0);
  const std::unique_ptr<CngEncoderInst, Free> encoder(created);
  std::vector<int16_t> samples(641);
  uint8_t sid[VrtcCng_kMaxOrder + 1];
  int16_t length;
  for (const int16_t order : {0, 13}) {
    EXPECT_EQ(VrtcCng_InitEnc(encoder.get(), kRate, 100, order), -1);
    EXPECT_EQ(VrtcCng_GetErrorCodeEnc(encoder.get()), 6130);
  }
  EXPECT_EQ(VrtcCng_Encode(encoder.get(), samples.data(), 160, sid, &length, 0), -1);
  EXPECT_EQ(VrtcCng_GetErrorCodeEnc(encoder.get()), 6120);
  const auto decoder = Decoder();
  EXPECT_EQ(VrtcCng_Generate(decoder.get(), samples.data(), 641, 0), -1);
  EXPECT_EQ(VrtcCng_GetErrorCodeDec(decoder.get()), 6140);
}

}  // namespace
