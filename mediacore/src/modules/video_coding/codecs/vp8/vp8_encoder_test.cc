#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "modules/video_coding/codecs/vp8/frame_limiter.h"
#include "modules/video_coding/codecs/vp8/size_ladder.h"
#include "modules/video_coding/codecs/vp8/testing/streams.h"
#include "testing/pictures/footage.h"
#include "testing/pictures/patterns.h"

namespace VoctaRTC::vp8_testing {
namespace {

struct MockListener : VideoQualityListener {
  MOCK_METHOD(void, onLocalVideoQualityStat, (int32_t), (override));
  MOCK_METHOD(int32_t, onRequestVideoFrameResize, (int32_t, int32_t), (override));
  MOCK_METHOD(void, onReportVideoFile, (), (override));
  MOCK_METHOD(void, onDecoderStat, (uint32_t, bool, uint32_t, int32_t), (override));
};

class Vp8EncoderTest : public testing::Test {
 protected:
  ~Vp8EncoderTest() override {
    BcManager::SetCodingScheme(kSingleStreamCoding);
    gVideoStreamType = 0;
  }

  // The next picture, which the receiver confirms.
  static std::vector<Frame> Confirmed(Sender& sender, bool key_frame = false) {
    std::vector<Frame> frames = sender.Next(key_frame);
    if (!frames.empty()) ReportPicture(sender.manager, frames[0].number, true);
    return frames;
  }
  static Frame Connect(Sender& sender) {
    sender.Next();
    return Confirmed(sender).at(0);
  }
  // 'K' for a key frame, 'd' for another, '.' for none.
  static std::string Unconfirmed(Sender& sender, int pictures) {
    std::string kinds;
    for (int i = 0; i < pictures; ++i) {
      const std::vector<Frame> frames = sender.Next();
      kinds += frames.empty() ? '.' : frames[0].key ? 'K' : 'd';
    }
    return kinds;
  }

  ScopedFakeClock clock_;
  testing::NiceMock<MockListener> listener_;
  Sender sender_{CodecSettings(160, 96, 400)};
  Receiver receiver_{VP8Decoder::Create()};
};

TEST_F(Vp8EncoderTest, SendsOnlyKeyFramesUntilOneIsConfirmed) {
  EXPECT_EQ(Unconfirmed(sender_, 13), ".K....K....K.");
  EXPECT_EQ(sender_.result, kCodecFrameHeldBack);
  EXPECT_EQ(BcManager::Instance()->fec_ratio_level(), 1);

  ReportPicture(sender_.manager, 2, true);
  EXPECT_EQ(Unconfirmed(sender_, 5), "ddddd");

  EncoderStats stats = {.failed_encodes = 99};
  ASSERT_EQ(sender_.encoder->GetEncoderStatistics(&stats), kCodecOk);
  EXPECT_EQ(stats.input_frames, 18);
  EXPECT_EQ(stats.encoded_frames, 8);
  EXPECT_EQ(stats.skipped_frames, 10);
  EXPECT_EQ(stats.max_frame_interval_ms, 5 * kIntervalMs);
  EXPECT_EQ(stats.failed_encodes, 99);
}

TEST_F(Vp8EncoderTest, ConfirmationAlsoCountsWhenAKeyFrameIsDue) {
  EXPECT_EQ(Unconfirmed(sender_, 6), ".K....");
  ReportPicture(sender_.manager, 0, true);
  EXPECT_EQ(Unconfirmed(sender_, 2), "dd");
}

TEST_F(Vp8EncoderTest, ReceiverThatJoinsLateGetsEveryPicture) {
  Sender sender(CodecSettings(160, 96, 200));
  Unconfirmed(sender, 900);
  int frames = 0;
  for (int i = 0; i < 15; ++i) frames += std::ssize(Confirmed(sender));
  EXPECT_GE(frames, 12);
}

TEST_F(Vp8EncoderTest, ReceiverThatReportsNothingHoldsNobodyUp) {
  BcManager silent(2);
  sender_.encoder->RegisterBcManager(2, &silent);
  Connect(sender_);
  int frames = 0;
  for (int i = 0; i < 45; ++i) {
    if (i % 15 == 0) silent.SetIntraRequestSend(kIntraRequestByReceiver);
    frames += std::ssize(Confirmed(sender_));
  }
  EXPECT_GE(frames, 36);
}

TEST_F(Vp8EncoderTest, HoldsItsRateWhileNothingArrives) {
  constexpr int kKbps = 60;
  Sender sender(CodecSettings(640, 360, kKbps));
  Connect(sender);
  const pictures::Footage film = pictures::Footage::Short(640, 360);
  int64_t bits = 0;
  for (int i = 0; i < 60; ++i) {
    for (const Frame& frame : sender.Encode(film[i])) bits += 8 * std::ssize(frame.bytes);
  }
  EXPECT_LT(bits / (60 * kIntervalMs), 3 * kKbps);
}

TEST_F(Vp8EncoderTest, LargePicturesOnANarrowLineBecomeCoarseRatherThanRare) {
  Sender sender(CodecSettings(960, 720, 200));
  Connect(sender);
  const pictures::Footage film = pictures::Footage::Cockatoo(960, 720, 60);
  int frames = 0;
  for (int i = 0; i < film.size(); ++i) {
    for (const Frame& frame : sender.Encode(film[i])) {
      ReportPicture(sender.manager, frame.number, true);
      ++frames;
    }
  }
  EXPECT_GT(frames, film.size() / 2);
}

TEST_F(Vp8EncoderTest, LeavesPicturesOutWhileTheLineOfTheOnlyReceiverIsBusy) {
  Connect(sender_);
  for (int i = 0; i < 20; ++i) Confirmed(sender_);
  EXPECT_EQ(Unconfirmed(sender_, 14), "dddddd.......d");
}

TEST_F(Vp8EncoderTest, FrameRateIsHeldUnlessAWholeWindowIsBad) {
  VideoCodec codec = CodecSettings(160, 96, 400);
  codec.max_framerate = 5;
  Sender sender(codec);
  uint32_t frame = Connect(sender).number;
  while (frame < 9) {
    for (const Frame& sent : Confirmed(sender)) frame = sent.number;
  }
  int frames = 0;
  for (int i = 0; i < 30; ++i) {
    for (const Frame& sent : sender.Next()) {
      ReportPicture(sender.manager, sent.number, false);
      ++frames;
    }
  }
  EXPECT_EQ(frames, 10);
  EXPECT_EQ(Unconfirmed(sender, 5), "ddddd");
}

TEST_F(Vp8EncoderTest, IntraRequestsGiveAKeyFrameAndSilenceANewHandshake) {
  Connect(sender_);
  EXPECT_EQ(Unconfirmed(sender_, 2), "dd");
  sender_.manager.SetIntraRequestSend(kIntraRequestByReceiver);
  EXPECT_EQ(Unconfirmed(sender_, 1), "K");
  sender_.manager.SetIntraRequestSend(kIntraRequestByReceiver);
  EXPECT_EQ(Unconfirmed(sender_, 2), "dd");
  sender_.manager.SetIntraRequestSend(kIntraRequestByTimeout);
  EXPECT_EQ(Unconfirmed(sender_, 3), "K..");
  EXPECT_TRUE(sender_.Next(true).at(0).key);
}

TEST_F(Vp8EncoderTest, LostKeyFrameIsFollowedByAnother) {
  Connect(sender_);
  Confirmed(sender_);
  const Frame lost = sender_.Next(true).at(0);
  EXPECT_EQ(Unconfirmed(sender_, 2), "dd");
  ReportPicture(sender_.manager, lost.number, false);
  EXPECT_EQ(Unconfirmed(sender_, 2), "Kd");

  // Many reports that count at once, as when a silent receiver leaves, say that none was.
  BcManager silent(2);
  sender_.encoder->RegisterBcManager(2, &silent);
  ReportPicture(silent, Confirmed(sender_).at(0).number, true);
  Confirmed(sender_, true);
  for (int i = 0; i < 20; ++i) EXPECT_FALSE(Confirmed(sender_).at(0).key) << i;
  sender_.encoder->RegisterBcManager(2, nullptr);
  EXPECT_EQ(Unconfirmed(sender_, 2), "dd");
}

TEST_F(Vp8EncoderTest, AutomaticKeyFramesDecodeAlone) {
  VideoCodec codec = CodecSettings(160, 96, 400);
  codec.vp8.key_frame_interval = 10;
  Sender sender(codec);
  Connect(sender);
  for (int i = 1; i < 25; ++i) {
    const Frame frame = Confirmed(sender).at(0);
    EXPECT_EQ(frame.key, i % 10 == 0);
    EXPECT_EQ(receiver_.Decode(frame).has_value(), i >= 10) << i;
  }
}

TEST_F(Vp8EncoderTest, RegularKeyFramesEndWhilePicturesAreLarge) {
  VideoCodec codec = CodecSettings(960, 720, 2000);
  codec.vp8.key_frame_interval = 10;
  Sender sender(codec);
  Connect(sender);
  const auto key_frames = [&](int width, int height) {
    sender.width = width;
    sender.height = height;
    int count = 0;
    for (int sent = 0; sent < 21;) {
      for (const Frame& frame : Confirmed(sender)) {
        ++sent;
        count += frame.key;
      }
    }
    return count;
  };
  EXPECT_EQ(key_frames(960, 720), 0);
  EXPECT_EQ(key_frames(640, 480), 3);
  EXPECT_EQ(key_frames(480, 640), 3);
  EXPECT_EQ(key_frames(960, 720), 1);
}

TEST_F(Vp8EncoderTest, BothStreamsDecodeAlone) {
  Connect(sender_);
  Confirmed(sender_);
  // The low stream begins late, with a key frame of its own.
  BcManager::SetCodingScheme(kDualStreamCoding);
  Receiver low(VP8Decoder::Create());
  int main_frames = 0;
  int low_frames = 0;
  for (int i = 0; i < 200; ++i) {
    for (const Frame& frame : Confirmed(sender_, i == 20)) {
      if (frame.stream == kMainStream && i < 20) continue;
      const auto picture = (frame.stream == kLowStream ? low : receiver_).Decode(frame);
      ASSERT_TRUE(picture) << i << " of stream " << frame.stream;
      EXPECT_EQ(picture->width, frame.stream == kLowStream ? 80 : 160);
      EXPECT_GT(pictures::Psnr(pictures::MovingBox(160, 96, i + 3), *picture), 25) << i;
      ++(frame.stream == kLowStream ? low_frames : main_frames);
      if (frame.stream == kLowStream) EXPECT_NE(sender_.last_type, kAdditionalFrame);
    }
  }
  EXPECT_GT(main_frames, 170);
  EXPECT_NEAR(low_frames, 100, 6);
}

TEST_F(Vp8EncoderTest, TurnedCameraGoesOnFromAKeyFrameWithTheNextNumber) {
  BcManager::SetCodingScheme(kDualStreamCoding);
  Connect(sender_);
  const uint32_t number = Confirmed(sender_).at(0).number;
  std::swap(sender_.width, sender_.height);
  const std::vector<Frame> frames = Confirmed(sender_);
  ASSERT_EQ(frames.size(), 2);
  EXPECT_EQ(BcManager::Instance()->fec_ratio_level(), 1);
  EXPECT_EQ(frames[0].number, number + 1);
  EXPECT_EQ(receiver_.Decode(frames[1]).value().height, 80);
  EXPECT_EQ(receiver_.Decode(frames[0]).value().height, 160);
  EXPECT_TRUE(receiver_.Decode(Confirmed(sender_).at(0)));
}

TEST_F(Vp8EncoderTest, FramesThatCarryTheirSizeNeedNoKeyFrameForASmallerOne) {
  gVideoStreamType = 1;
  Sender sender(CodecSettings(160, 96, 400));
  Connect(sender);
  sender.width = 112;
  sender.height = 64;
  EXPECT_EQ(Unconfirmed(sender, 2), "dd");
  sender.height = 112;
  EXPECT_EQ(Unconfirmed(sender, 1), "K");
}

TEST_F(Vp8EncoderTest, StarvedStreamAsksForASmallerPicture) {
  Sender sender(CodecSettings(640, 360, 50));
  sender.encoder->SetListener(&listener_);
  Connect(sender);
  int width = 0;
  ON_CALL(listener_, onRequestVideoFrameResize)
      .WillByDefault(testing::DoAll(testing::SaveArg<0>(&width), testing::Return(0)));
  for (int i = 0; i < 12 && width == 0; ++i) {
    for (const Frame& frame : sender.Encode(pictures::Noise(640, 360, i))) {
      ReportPicture(sender.manager, frame.number, true);
    }
  }
  EXPECT_THAT(width, testing::AnyOf(452, 320, 226));
}

TEST_F(Vp8EncoderTest, NetworkReportSetsRateAndParity) {
  sender_.encoder->SetListener(&listener_);
  Connect(sender_);
  ASSERT_EQ(sender_.encoder->SetSendFecLevel(2), kCodecOk);
  ReportNetwork(sender_.manager, 300, 0.2);
  Confirmed(sender_);
  EXPECT_CALL(listener_, onLocalVideoQualityStat(sender_.manager.GetTargetSendRate()));
  Confirmed(sender_);
  EXPECT_EQ(BcManager::Instance()->fec_ratio_level(), 2);
  EXPECT_EQ(sender_.manager.frame_number_enc(), 2);
  sender_.encoder->SetSendFecLevel(0);
}

TEST_F(Vp8EncoderTest, FollowsAChangeOfTheTransportMode) {
  Connect(sender_);
  PlainMode plain;
  EXPECT_TRUE(receiver_.Decode(sender_.Next().at(0)));
  EXPECT_TRUE(receiver_.Decode(sender_.Next().at(0)));
}

TEST_F(Vp8EncoderTest, PlainStreamFollowsTheTargetWithAMaximumOrWithout) {
  PlainMode plain;
  sender_.Next();
  struct Case {
    int maximum, target, applied;
  };
  for (const auto& [maximum, target, applied] : {Case{400, 150, 150}, {400, 0, 400}, {0, 170, 170}}) {
    EncoderStats stats;
    sender_.encoder->GetEncoderStatistics(&stats);
    sender_.encoder->SetMaxVideoBitrate(maximum, target);
    sender_.Next();
    sender_.encoder->GetEncoderStatistics(&stats);
    EXPECT_EQ(stats.average_target_kbps, applied);
  }
}

TEST_F(Vp8EncoderTest, VideoFileStandsInForTheCameraAndLoops) {
  PlainMode plain;
  const auto folder = std::filesystem::path(testing::TempDir()) / ("clips.9x9." + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  const auto play = [&](const char* name, size_t bytes_missing) {
    std::ofstream file(folder / name);
    for (const int number : {700, 701}) {
      const Bytes bytes = pictures::MovingBox(176, 96, number).bytes;
      file << std::string(bytes.begin(), bytes.end() - bytes_missing);
    }
    file.close();
    sender_.encoder->StartVideoFile((folder / name).c_str());
  };
  sender_.encoder->SetListener(&listener_);
  EXPECT_CALL(listener_, onReportVideoFile());
  play("box_176x96.yuv", 0);
  for (const int number : {700, 701, 700}) {
    EXPECT_EQ(pictures::ReadNumber(receiver_.Decode(sender_.Next().at(0)).value()), number);
  }
  sender_.encoder->StopVideoFile();

  for (const auto& [name, bytes_missing] : {std::pair("narrow_88x192.yuv", 0), {"short_176x96.yuv", 20000}}) {
    play(name, bytes_missing);
    EXPECT_TRUE(sender_.Next().empty()) << name;
    EXPECT_EQ(sender_.result, kCodecError);
    EXPECT_EQ(sender_.Next().size(), 1) << name;
  }
  std::filesystem::remove_all(folder);
}

TEST(Vp8SettingsTest, BadOnesAreRefused) {
  const std::function<void(VideoCodec&)> faults[] = {
      [](VideoCodec& codec) { codec.max_framerate = 0; }, [](VideoCodec& codec) { codec.width = 0; },
      [](VideoCodec& codec) { codec.max_bitrate = 100; }, [](VideoCodec& codec) { codec.vp8.resilience = 2; },
      [](VideoCodec& codec) { codec.vp8.temporal_layers = 5; }};
  for (const auto& fault : faults) {
    VideoCodec codec = CodecSettings(160, 96, 400);
    fault(codec);
    const auto encoder = VP8Encoder::Create();
    EXPECT_EQ(encoder->InitEncode(&codec, 1, 0), kCodecParameterError);
    EXPECT_EQ(encoder->SetMaxVideoBitrate(300, 0), kCodecUninitialized);
  }
}

TEST(SizeLadderTest, StepsStayOnRungsThatExist) {
  const vp8::SizeLadder ladder(CodecSettings(640, 360, 0));
  EXPECT_THAT(ladder.Step(640, -1).value(), testing::FieldsAre(452, 254));
  EXPECT_THAT(ladder.Step(452, -1).value(), testing::FieldsAre(320, 180));
  EXPECT_THAT(ladder.Step(320, -3).value(), testing::FieldsAre(226, 128));
  EXPECT_THAT(ladder.Step(452, 3).value(), testing::FieldsAre(640, 360));
  EXPECT_FALSE(ladder.Step(500, 1));
  EXPECT_FALSE(vp8::SizeLadder(CodecSettings(640, 480, 0)).Step(640, -1));
}

TEST(FrameLimiterTest, ThinsACameraToTheFrameRate) {
  vp8::FrameLimiter limiter;
  int coded = 0;
  for (int64_t now_ms = 0; now_ms < 20000; now_ms += 33) {
    if (limiter.limit_frames(now_ms, 12)) continue;
    limiter.update_frame_time(now_ms, 12);
    ++coded;
  }
  EXPECT_NEAR(coded, 240, 12);
}

}  // namespace
}  // namespace VoctaRTC::vp8_testing
