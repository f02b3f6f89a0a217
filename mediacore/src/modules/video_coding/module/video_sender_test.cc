#include <unistd.h>

#include <filesystem>
#include <future>

#include "modules/video_coding/module/test_module.h"
#include "profile/device_profile.h"

namespace VoctaRTC::module_testing {
namespace {

using testing::_;
using testing::ElementsAre;
using testing::Pointee;
using testing::Return;

TEST(BuiltInCodecsTest, ListsAndSizes) {
  VideoCodec codec;
  EXPECT_EQ(VideoCodingModule::Codec(uint8_t{2}, &codec), kVcmGeneralError);
  EXPECT_EQ(VideoCodingModule::Codec(uint8_t{0}, nullptr), kVcmParameterError);
  ASSERT_EQ(VideoCodingModule::Codec(uint8_t{1}, &codec), kVcmOk);
  EXPECT_STREQ(codec.name, "H264");
  EXPECT_THAT((std::vector<int>{codec.payload_type, int(codec.max_qp), codec.h264.key_frame_interval}),
              ElementsAre(107, 37, 12));

  int width = 0;
  int height = 0;
  EXPECT_EQ(VideoCodingModule::CodecSize(11, &width, &height), -1);
  EXPECT_EQ(VideoCodingModule::CodecSize(10, &width, &height), 0);
  EXPECT_EQ(width * height, 1920 * 1080);
}

class VideoSenderTest : public ModuleTest {
 protected:
  VideoSenderTest() {
    ON_CALL(encoder_, RegisterEncodeCompleteCallback).WillByDefault([this](EncodedImageCallback* callback) {
      callback_ = callback;
      return 0;
    });
    sender_.RegisterExternalEncoder(&encoder_, codec_.payload_type, false);
  }

  int32_t Register() { return sender_.RegisterSendCodec(&codec_, 1, 0); }

  VideoCodec codec_ = BuiltIn(kVideoCodecVP8, 640, 360);
  EncodedImageCallback* callback_ = nullptr;
};

TEST_F(VideoSenderTest, MaximumRateFollowsTheSize) {
  codec_.start_bitrate = 1000;
  for (const auto& [width, height, kbps] : {std::tuple(320, 180, 360), {640, 360, 540}, {1280, 720, 900}}) {
    codec_.width = width;
    codec_.height = height;
    EXPECT_CALL(encoder_, InitEncode(_, 1, 1440));
    ASSERT_EQ(Register(), kVcmOk);
    EXPECT_EQ(sender_.SendCodec()->max_bitrate, kbps);
    EXPECT_EQ(sender_.SendCodec()->start_bitrate, kbps);
  }
}

TEST_F(VideoSenderTest, EncoderIsReplacedOnlyWhenItMustAndKeepsItsLimits) {
  EXPECT_EQ(sender_.SetMaxVideoBitrate(300'000), kVcmUninitialized);
  sender_.SetSendFecLevel(2);
  EXPECT_CALL(encoder_, SetMaxVideoBitrate(300, 0)).Times(3);
  EXPECT_CALL(encoder_, SetSendFecLevel(2)).Times(3);
  EXPECT_CALL(encoder_, InitEncode).WillOnce(Return(0)).WillOnce(Return(0)).WillOnce(Return(-1));
  Register();
  codec_.start_bitrate = 100;
  codec_.max_framerate = 30;
  Register();
  codec_.min_bitrate = 50;
  Register();
  codec_.vp8.denoising = false;
  EXPECT_EQ(Register(), kVcmCodecError);
  EXPECT_EQ(SendPicture(), kVcmUninitialized);
}

TEST_F(VideoSenderTest, KeyFrameRequestOutlastsAnErrorButNotAHeldBackFrame) {
  Register();
  EXPECT_EQ(sender_.IntraFrameRequest(1), kVcmGeneralError);
  EXPECT_EQ(sender_.IntraFrameRequest(0), kVcmOk);
  EXPECT_CALL(encoder_, Encode(_, _, Pointee(ElementsAre(kKeyFrame))))
      .WillOnce(Return(kCodecError))
      .WillOnce(Return(kCodecFrameHeldBack));
  EXPECT_CALL(encoder_, Encode(_, _, Pointee(ElementsAre(kDeltaFrame))));
  EXPECT_THAT((std::vector{SendPicture(), SendPicture(), SendPicture()}), ElementsAre(-1, 0, 0));
  EncoderStats stats;
  sender_.GetEncoderStatistics(&stats);
  EXPECT_EQ(stats.failed_encodes, 2);
}

TEST_F(VideoSenderTest, OverStandardRtpAnyEncoderGivesANewcomerAKeyFrame) {
  Register();
  g_tv_fec = false;
  sender_.ForceQuickEncKeyFrame(true);
  EXPECT_CALL(encoder_, Encode(_, _, Pointee(ElementsAre(kKeyFrame))));
  SendPicture();
}

TEST_F(VideoSenderTest, ChannelReachesTheEncoderAndCanMuteIt) {
  Register();
  sender_.EnableAutoMuting();
  for (int i = 0; i < 5; ++i) SendPicture();
  EXPECT_CALL(encoder_, SetChannelParameters(12, 80));
  EXPECT_CALL(encoder_, SetRates(30, 15));
  EXPECT_EQ(sender_.SetChannelParameters(29'600, 12, 80), kVcmOk);
  EXPECT_CALL(encoder_, Encode).Times(0);
  SendPicture();
}

TEST_F(VideoSenderTest, LiveBroadcastOverStandardRtpFollowsTheBackChannel) {
  Register();
  g_tv_fec = false;
  gApplicationMode = kApplicationModeLive;
  BcManager::Instance()->SetTargetSendRate(321);
  BcManager::Instance()->ResetBandwidthSendFlag();
  BcManager::Instance()->ResetInitialBandwidthSendFlag();
  EXPECT_CALL(encoder_, SetMaxVideoBitrate(600, 321));
  SendPicture();
  EXPECT_CALL(encoder_, SetMaxVideoBitrate(65, 0));
  sender_.SetMaxVideoBitrate(65'000);
  EXPECT_CALL(encoder_, SetMaxVideoBitrate(65, 65));
  SendPicture();
  gApplicationMode = 0;
}

TEST_F(VideoSenderTest, ABroadcastSendsABusyLineOnlyKeyFrames) {
  codec_ = BuiltIn(kVideoCodecH264, 640, 360);
  sender_.RegisterExternalEncoder(&encoder_, codec_.payload_type, false);
  Register();
  g_tv_fec = false;
  gApplicationMode = kApplicationModeLive;
  BcManager& line = *BcManager::Instance();
  line.Reset();
  line.UpdateInfoAfterEncodeAFrame(0);
  for (uint32_t frame = 0; frame < 17; ++frame) {
    TickTime::AdvanceFakeClock(frame == 16 ? 400 : 0);
    codec_testing::ReportPicture(line, frame, true);
    line.UpdateBweForBroadcast(640 * 360);
    line.UpdateInfoAfterEncodeAFrame(frame + 1);
  }
  EXPECT_CALL(encoder_, Encode(_, _, Pointee(ElementsAre(kKeyFrame))));
  SendPicture();
  sender_.IntraFrameRequest(0);
  SendPicture();
  line.Reset();
  gApplicationMode = 0;
}

TEST_F(ModuleTest, Vp8LeavesOutWhatItsRateCannotBear) {
  constexpr int kKbps = 5;
  g_tv_fec = false;
  VideoCodec codec = BuiltIn(kVideoCodecVP8);
  codec.start_bitrate = codec.max_bitrate = kKbps;
  sender_.RegisterSendCodec(&codec, 1, 0);
  for (int i = 0; i < 150; ++i) SendPicture();
  size_t bytes = 0;
  for (const Transport::SentFrame& frame : transport_.frames) bytes += frame.bytes.size();
  EXPECT_NEAR(bytes * 8 / 10'000.0, kKbps, 0.25 * kKbps);
}

TEST_F(VideoSenderTest, BothStreamsAreSentAndOnlyTheMainOneCounts) {
  Register();
  Bytes bytes(10);
  EncodedImage image = {.encoded_width = 640, .encoded_height = 360, .buffer = bytes.data(), .length = 10};
  const CodecSpecificInfo info = {.codec_type = kVideoCodecVP8, .vp8 = {.picture_id = 77}};
  callback_->Encoded(image, &info, nullptr, 5, kMainStream);
  image.frame_type = kAdditionalFrame;
  callback_->Encoded(image, nullptr, nullptr, 5, kLowStream);

  ASSERT_EQ(transport_.frames.size(), 2);
  EXPECT_EQ(transport_.frames[0].header->codec_header.vp8.picture_id, 77);
  EXPECT_EQ(transport_.frames[0].header->codec_header.vp8.size_digest, 40 + 20 + 22);
  EXPECT_FALSE(transport_.frames[1].header);
  EXPECT_EQ(transport_.frames[1].type, 7);
  EXPECT_EQ(sender_.optimization().SentFrameCount().delta_frames, 1);
}

TEST_F(VideoSenderTest, EncoderWithItsOwnSourceIsAskedAtOnceAndToldToDrop) {
  sender_.RegisterExternalEncoder(&encoder_, codec_.payload_type, true);
  Register();
  EXPECT_CALL(encoder_, Encode(_, nullptr, Pointee(ElementsAre(kKeyFrame))));
  sender_.IntraFrameRequest(0);

  EncodedImage image;
  EXPECT_EQ(callback_->Encoded(image, nullptr, nullptr, 0, kMainStream), 0);
  sender_.EnableAutoMuting();
  sender_.SetChannelParameters(1000, 0, 0);
  EXPECT_EQ(callback_->Encoded(image, nullptr, nullptr, 1, kMainStream), 1);
}

TEST_F(VideoSenderTest, DebugRecordingHoldsThePicturesUntilItIsStopped) {
  const std::string path = testing::TempDir() + "video_sender_" + std::to_string(getpid()) + ".yuv";
  Register();
  EXPECT_EQ(sender_.StartDebugRecording((path + "/inside").c_str()), kVcmGeneralError);
  ASSERT_EQ(sender_.StartDebugRecording(path.c_str()), kVcmOk);
  SendPicture();
  SendPicture();
  sender_.StopDebugRecording();
  SendPicture();
  EXPECT_EQ(std::filesystem::file_size(path), 2 * 160 * 96 * 3 / 2);
  std::filesystem::remove(path);
}

TEST_F(ModuleTest, HardwareEncoderNeedsTheProfileAndStandardRtp) {
  const VideoCodec codec = BuiltIn(kVideoCodecH264);
  for (const auto& [wanted, evp] : {std::pair(false, false), {true, true}, {true, false}}) {
    vocta::profile::SetProfile(wanted ? R"({"audioEngine":{"h264HardwareEncoding":true}})" : "{}");
    g_tv_fec = evp;
    sender_.InitializeSender();
    ASSERT_EQ(sender_.RegisterSendCodec(&codec, 1, 0), kVcmOk);
    EXPECT_EQ(sender_.SendCodec()->hardware, wanted && !evp);
  }
  vocta::profile::SetProfile("{}");
}

TEST_F(VideoSenderTest, SlowEncoderGetsTheNewestFivePictures) {
  std::promise<void> busy;
  std::promise<void> go_on;
  std::promise<void> done;
  std::vector<uint32_t> encoded;
  ON_CALL(encoder_, Encode).WillByDefault([&](const I420VideoFrame& frame, auto, auto) {
    encoded.push_back(frame.timestamp());
    if (frame.timestamp() == 1) {
      busy.set_value();
      go_on.get_future().wait();
    }
    if (frame.timestamp() == 8) done.set_value();
    return 0;
  });
  const ModulePointer module = CreateModule(0);
  I420VideoFrame frame;
  pictures::ToFrame(pictures::Flat(16, 16, 0), &frame);
  module->AddVideoFrame(frame);  // discarded by the registration
  module->RegisterExternalEncoder(&encoder_, codec_.payload_type, false);
  module->RegisterSendCodec(&codec_, 1, 0);
  for (uint32_t timestamp = 1; timestamp <= 8; ++timestamp) {
    frame.set_timestamp(timestamp);
    module->AddVideoFrame(frame);
    if (timestamp == 1) busy.get_future().wait();
  }
  go_on.set_value();
  done.get_future().wait();
  EXPECT_THAT(encoded, ElementsAre(1, 4, 5, 6, 7, 8));
}

}  // namespace
}  // namespace VoctaRTC::module_testing
