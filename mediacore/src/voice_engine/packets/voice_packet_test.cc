#include "voice_engine/packets/voice_packet.h"

#include <gtest/gtest.h>

#include "modules/audio_processing/audio_processing_impl.h"
#include "voice_engine/test_engine.h"

namespace VoctaRTC {
namespace {

using Bytes = std::vector<uint8_t>;

constexpr int kOpus = 120;
constexpr int kL16 = 108;

// Measures a loud, howling talker in a quiet room.
class HowlingProcessing final : public AudioProcessingImpl {
 public:
  HowlingProcessing() : AudioProcessingImpl(0) { Initialize(); }

  struct LoudTalker : LevelEstimatorImpl {
    using LevelEstimatorImpl::LevelEstimatorImpl;
    uint8_t Energy() const override { return 0x5A; }
  };
  struct Howling : ExceptionDetectionImpl {
    using ExceptionDetectionImpl::ExceptionDetectionImpl;
    int instant_howling_state() const override { return 1; }
    int set_farend_howling_state(bool howling) override {
      far_end_howls.push_back(howling);
      return 0;
    }
    std::vector<bool> far_end_howls;
  };

  LevelEstimator& level_estimator() override { return energy_; }
  ExceptionDetection& exception_detection() override { return howling; }

  Howling howling{*this};

 private:
  LoudTalker energy_{*this};
};

class VoicePacketTest : public testing::Test, public ChETransport {
 protected:
  VoicePacketTest() { engine_->network.RegisterChETransport(*this); }

  int SendPacket(const void* packet, uint16_t length, uint32_t payload_type, SpeechFlag speech,
                 uint32_t timestamp) override {
    const auto* const bytes = static_cast<const uint8_t*>(packet);
    sent_.assign(bytes, bytes + length);
    type_ = payload_type;
    speech_ = speech;
    timestamp_ = timestamp;
    return 0;
  }

  int Encoded(const Bytes& payload, uint8_t payload_type = kOpus, FrameType type = kAudioFrameSpeech,
              const RTPFragmentationHeader* parts = nullptr) {
    sent_.clear();
    return engine_->base.packet_writer().SendData(type, payload_type, 640, payload, parts);
  }
  int Receive(const Bytes& packet, int payload_type = kL16) {
    return engine_->network.ReceivedRawPacket(5, packet.data(), static_cast<uint16_t>(packet.size()),
                                              payload_type, 640, 1);
  }

  HowlingProcessing* const processing_ = new HowlingProcessing;
  TestEngine engine_{std::unique_ptr<AudioProcessing>(processing_)};
  Bytes sent_;
  uint32_t type_ = 0;
  SpeechFlag speech_ = kSpeech;
  uint32_t timestamp_ = 0;
};

TEST_F(VoicePacketTest, CarriesFrames) {
  EXPECT_EQ(Encoded({1, 2, 3}, kOpus | 0x80, kAudioFrameDtxRefresh), 0);
  EXPECT_EQ(sent_, (Bytes{0x5B, NoiseSuppression::kNoiseFloor, 0x10, 1, 2, 3}));
  EXPECT_EQ(type_, kOpus | 0x80u);
  EXPECT_EQ(speech_, kSilenceMarker);
  EXPECT_EQ(timestamp_, 640u);

  // The second encoder's frames have packets of their own.
  ASSERT_EQ(engine_->base.SetMultiFrameInterleave(2, 1), 0);
  Encoded({1});
  Encoded({7}, kOpus | 0x80);
  EXPECT_EQ(sent_, Bytes());
  Encoded({2});
  EXPECT_EQ(sent_, (Bytes{0x5B, NoiseSuppression::kNoiseFloor, 0x21, 1, 1, 1, 2}));
  Encoded({8}, kOpus | 0x80);
  EXPECT_EQ(sent_, (Bytes{0x5B, NoiseSuppression::kNoiseFloor, 0x21, 1, 7, 1, 8}));
  EXPECT_EQ(type_, kOpus | 0x80u);
}

TEST_F(VoicePacketTest, CarriesTheMeasuredEnergyWithoutItsLowestBit) {
  TestEngine engine;
  engine->network.RegisterChETransport(*this);
  AudioProcessing& processing = *engine->shared.near_end;
  processing.set_sample_rate_hz(32000);
  processing.level_estimator().Enable(true);
  AudioFrame frame;
  frame.sample_rate_hz_ = 32000;
  frame.num_channels_ = 1;
  frame.samples_per_channel_ = 320;
  for (int i = 0; i < 320; ++i) frame.data_[i] = i % 2 == 0 ? 1000 : -1000;
  ASSERT_EQ(processing.ProcessStream(&frame), 0);
  ASSERT_EQ(processing.level_estimator().Energy(), 123);

  engine->base.packet_writer().SendData(kAudioFrameSpeech, kOpus, 640, Bytes{1}, nullptr);
  EXPECT_EQ(sent_, (Bytes{122, NoiseSuppression::kNoiseFloor, 0x10, 1}));
}

TEST_F(VoicePacketTest, CarriesRedundancyAsInRfc2198) {
  RTPFragmentationHeader parts;
  parts.fragments = {{.offset = 0, .length = 2, .time_diff = 0, .payload_type = kOpus},
                     {.offset = 2, .length = 3, .time_diff = 320, .payload_type = kOpus}};
  const Bytes payload = {1, 2, 11, 12, 13};
  ASSERT_EQ(Encoded(payload, 127, kAudioFrameSpeech, &parts), 0);
  // 320 << 10 | 3
  EXPECT_EQ(Bytes(sent_.begin() + 2, sent_.end()),
            (Bytes{0x80 | kOpus, 0x05, 0x00, 0x03, kOpus, 11, 12, 13, 1, 2}));

  // After a pause the older frame is too old for the format.
  parts.fragments[1].time_diff = 48000;
  ASSERT_EQ(Encoded(payload, 127, kAudioFrameSpeech, &parts), 0);
  EXPECT_EQ(Bytes(sent_.begin() + 2, sent_.end()), (Bytes{kOpus, 1, 2}));
}

TEST_F(VoicePacketTest, RefusesFramesThatDoNotFit) {
  EXPECT_EQ(Encoded(Bytes(2045)), 0);
  EXPECT_EQ(Encoded(Bytes(2046)), -1);

  // A frame that can't share a packet ends the sharing.
  ASSERT_EQ(engine_->base.SetMultiFrameInterleave(3, 0), 0);
  EXPECT_EQ(Encoded(Bytes(256)), -1);
  EXPECT_EQ(Encoded(Bytes(256)), 0);
  EXPECT_EQ(sent_.size(), 259u);
}

TEST_F(VoicePacketTest, InterleaveHasBounds) {
  struct Case {
    int frames;
    int interleave;
    int result;
  };
  for (const Case& c :
       {Case{15, 7, 0}, {1, 0, 0}, {16, 0, -1}, {0, 0, -1}, {4, 4, -1}, {9, 8, -1}, {3, -1, -1}}) {
    EXPECT_EQ(engine_->base.SetMultiFrameInterleave(c.frames, c.interleave), c.result)
        << c.frames << " " << c.interleave;
  }
}

TEST_F(VoicePacketTest, ReadsWhatCame) {
  EXPECT_EQ(Receive({0, 0, 0x10, 1, 2}), -1);
  EXPECT_EQ(engine_.LastError(), kNotInitialized);
  ASSERT_EQ(engine_->base.Init(), 0);
  EXPECT_EQ(Receive({0, 0}), -1);
  EXPECT_EQ(engine_.LastError(), kInvalidPacket);
  EXPECT_EQ(engine_->network.ReceivedRawPacket(5, nullptr, 10, kL16, 0, 0), -1);
  EXPECT_EQ(engine_.LastError(), kInvalidArgument);

  // Each frame tells whether its sender howls.
  struct Case {
    Bytes packet;
    int result;
    std::vector<bool> howls;
  };
  for (const Case& c : {Case{{0, 0, 0x00, 9, 9}, 1, {}},
                        {{1, 0, 0x10, 9, 9}, 0, {true}},
                        {{0, 0, 0x20, 2, 9, 9, 2, 9, 9}, 0, {false, false}},
                        {{1, 0, 0x20, 2, 9, 9, 20, 9, 9}, -1, {true}},
                        {{1, 0, 0x30}, -1, {}}}) {
    processing_->howling.far_end_howls.clear();
    EXPECT_EQ(Receive(c.packet), c.result);
    EXPECT_EQ(processing_->howling.far_end_howls, c.howls);
  }
}

}  // namespace
}  // namespace VoctaRTC
