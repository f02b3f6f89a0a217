#include "voice_engine/mixer/raw_audio_handler.h"

#include <gtest/gtest.h>

#include <vector>

#include "voice_engine/mixer/test_frames.h"

namespace VoctaRTC {
namespace {

// Turns the sound upside down.
class Inverter final : public vocta::media::IAudioFrameObserver {
 public:
  bool onCapturedAudioFrame(AudioFrame& frame) override { return false; }
  bool onPlayedAudioFrame(AudioFrame& frame) override {
    blocks.push_back(frame.samples * frame.channels);
    rate = frame.samplesPerSec;
    for (int i = 0; i < blocks.back(); ++i) frame.buffer[i] = static_cast<int16_t>(-frame.buffer[i]);
    return gives_back;
  }
  void onRemoteUserAudioFrame(uint32_t uid, AudioFrame& frame) override {}

  bool gives_back = true;
  std::vector<int> blocks;
  int rate = 0;
};

struct Exchange {
  // Plays a tone and returns the amplitude of each block that comes out: 1000 is unchanged, -1000 inverted.
  std::vector<int> Play(int blocks, int sample_rate_hz = 16000) {
    std::vector<int> heard;
    for (int i = 0; i < blocks; ++i) {
      AudioFrame frame = ToneFrame(100, 1000, sample_rate_hz);
      EXPECT_TRUE(handler.CheckRawAudioDataFormat(frame));
      handler.Exchange(application, &RawAudioHandler::Observer::onPlayedAudioFrame, frame);
      last = frame;
      heard.push_back(frame.data_[sample_rate_hz / 400]);  // the tone's top
    }
    return heard;
  }

  RawAudioHandler handler;
  Inverter application;
  AudioFrame last;
};

TEST(RawAudioHandlerTest, TheApplicationGetsItsOwnBlocksAndHearsOrChangesThem) {
  struct Case {
    RawAudioUseMode mode;
    bool gives_back;
    std::vector<int> heard;
    std::vector<int> blocks;
  };
  const Case cases[] = {
      {kRawAudioRead, true, {1000, 1000, 1000, 1000}, {320, 320}},
      {kRawAudioReadWrite, true, {0, -1000, -1000, -1000}, {320, 320}},
      {kRawAudioReadWrite, false, {0, 1000, 0, 1000}, {320, 320}},
      {kRawAudioWrite, false, {1000, 1000, 1000, 1000}, {320, 320, 320, 320}},
  };
  for (const auto& [mode, gives_back, heard, blocks] : cases) {
    SCOPED_TRACE(testing::Message() << "mode " << mode << ", gives back " << gives_back);
    Exchange exchange;
    exchange.application.gives_back = gives_back;
    exchange.handler.SetFormat(16000, 1, mode);
    exchange.handler.SetRequiredSamples(320);
    EXPECT_EQ(exchange.Play(4), heard);
    EXPECT_EQ(exchange.application.blocks, blocks);
  }
}

TEST(RawAudioHandlerTest, ConvertsToTheFormatThatTheApplicationWants) {
  Exchange exchange;
  exchange.handler.SetFormat(8000, 1, kRawAudioReadWrite);
  exchange.Play(10, 48000);
  EXPECT_NEAR(Amplitude(exchange.last, 100), 1000, 50);
  EXPECT_EQ(exchange.application.blocks, std::vector<int>(10, 80));
  EXPECT_EQ(exchange.application.rate, 8000);
}

TEST(RawAudioHandlerTest, RefusesBlocksShorterThanAFrame) {
  RawAudioHandler handler;
  handler.SetRequiredSamples(159);
  EXPECT_FALSE(handler.CheckRawAudioDataFormat(ToneFrame(100, 1000)));
  handler.SetRequiredSamples(160);
  EXPECT_TRUE(handler.CheckRawAudioDataFormat(ToneFrame(100, 1000)));
}

}  // namespace
}  // namespace VoctaRTC
