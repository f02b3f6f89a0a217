/*
 * Plays sender, listener and receivers around one encoder and checks what comes out, picture by
 * picture. Start opens the encoder and makes the fixture its callback and listener. Run draws
 * numbered pictures and hands them to Offer, which moves the fake clock, encodes, and turns the
 * result into a letter. The coded frame arrives through Encoded during that call, and Run then
 * feeds a report on it back to the managers, so that an expected string such as "Kppp" is a
 * timeline with one letter for a picture. Three tests go past AVEncoder, to the core encoder, the
 * ladder and the settings.
 */
#include "modules/video_coding/codecs/h264/av_encoder.h"

#include <gmock/gmock.h>

#include <array>

#include "common_video/video_mode.h"
#include "modules/video_coding/codecs/h264/resolution_ladder.h"
#include "modules/video_coding/codecs/h264/stream_settings.h"
#include "modules/video_coding/codecs/h264/testing/streams.h"
#include "profile/device_profile.h"
#include "testing/pictures/patterns.h"
#include "testing/pictures/video_frames.h"

namespace VoctaRTC::h264_testing {
namespace {

using ::testing::ElementsAre;

class AVEncoderTest : public ::testing::Test, public EncodedImageCallback, public VideoQualityListener {
 protected:
  // The tests switch these process-wide settings, so they are put back here, also when an
  // assertion has ended a test early.
  ~AVEncoderTest() override {
    g_tv_fec = true;
    gApplicationMode = 0;
    BcManager::SetCodingScheme(kSingleStreamCoding);
  }

  // Can be called again within a test to start over. InitEncode forgets the managers, so they are
  // registered after it. Uid 1 belongs to managers_[0], and there are managers for two receivers
  // at most.
  void Start(int width, int height, int receivers = 1) {
    const VideoCodec codec = CodecSettings(width_ = width, height_ = height, 500);
    ASSERT_EQ(encoder_.InitEncode(&codec, 1, 1200), kCodecOk);
    encoder_.RegisterEncodeCompleteCallback(this);
    encoder_.SetListener(this);
    for (int i = 0; i < receivers; ++i) encoder_.RegisterBcManager(i + 1, &managers_[i]);
  }

  // What became of the main stream's picture: 'K', 'p', or '-' for nothing.
  char Offer(const pictures::Picture& picture, VideoFrameType type = kDeltaFrame) {
    // The encoder goes by this clock when it decides whether a picture is due, so time has to pass
    // before each one.
    TickTime::AdvanceFakeClock(kIntervalMs);
    I420VideoFrame frame;
    pictures::ToFrame(picture, &frame);
    // Emptied before the call: a frame found afterwards comes from this picture, and an empty one
    // means that the picture was left out.
    frames_ = {};
    const std::vector types = {type};
    EXPECT_EQ(encoder_.Encode(frame, nullptr, &types), kCodecOk);
    return main().bytes.empty() ? '-' : main().key ? 'K' : 'p';
  }

  // The first `reporting` receivers report each frame at once.
  std::string Run(int pictures, int reporting, bool good = true) {
    std::string outcomes;
    // The picture carries offered_ as a number that a receiver can read back. A picture that was
    // left out still uses up its number but gets no report, as there is no frame to report on.
    for (int i = 0; i < pictures; ++i) {
      outcomes += Offer(pictures::MovingBox(width_, height_, offered_++));
      for (int j = 0; j < reporting && outcomes.back() != '-'; ++j)
        ReportPicture(managers_[j], main().number, good);
    }
    return outcomes;
  }

  int32_t Encoded(EncodedImage& image, const CodecSpecificInfo*, const RTPFragmentationHeader* fragmentation,
                  uint32_t number, int32_t stream) override {
    // at() throws for a stream index other than 0 and 1.
    frames_.at(stream) = CopyFrame(image, *fragmentation, number, stream);
    return 0;
  }
  int32_t onRequestVideoFrameResize(int32_t width, int32_t height) override {
    // The stream must go on, and ask again.
    if (resize_requests_++ == 0) return -1;
    // Pictures drawn from now on have the size that was asked for; the one being encoded still had
    // the old size.
    width_ = width;
    height_ = height;
    return 0;
  }
  void onLocalVideoQualityStat(int32_t) override {}
  void onReportVideoFile() override {}
  void onDecoderStat(uint32_t, bool, uint32_t, int32_t) override {}

  const Frame& main() const { return frames_[kMainStream]; }

  // Declared first, so that the fake clock is in place before the managers and the encoder are
  // built and outlives them. The encoder comes after the managers because it holds pointers to
  // them.
  ScopedFakeClock clock_;
  std::array<BcManager, 2> managers_ = {BcManager(1), BcManager(2)};
  AVEncoder encoder_;
  std::array<Frame, 2> frames_;
  int width_ = 0;
  int height_ = 0;
  // Start does not reset it, so that numbers do not repeat when a test starts the encoder twice.
  int offered_ = 0;
  int resize_requests_ = 0;
};

// With no report at all, a key frame goes out at every fifth picture and nothing in between: 11
// pictures give the frames 0, 1 and 2.
TEST_F(AVEncoderTest, RepeatsKeyFramesUntilOneIsConfirmed) {
  Start(160, 96);
  EXPECT_EQ(Run(11, 0), "K----K----K");
  EXPECT_EQ(BcManager::Instance()->fec_ratio_level(), 1);
  const Frame key_frame = main();
  std::vector<int> types;
  // The low five bits of a unit's first byte are its type: SPS, PPS, SEI and a slice that is not
  // IDR.
  for (const auto& unit : key_frame.fragmentation.fragments)
    types.push_back(key_frame.bytes[unit.offset] & 0x1F);
  EXPECT_THAT(types, ElementsAre(7, 8, 6, 1));

  // One good report, on frame 1, is enough to go on with P pictures, although 0 and 2 are reported
  // bad.
  for (uint32_t number : {0, 1, 2}) ReportPicture(managers_[0], number, number == 1);
  EXPECT_EQ(Run(5, 1), "ppppp");

  // The input is 11 + 5 = 16 pictures, of which 3 key frames and 5 P pictures were encoded and 8
  // skipped. The 7 set beforehand must survive the call.
  EncoderStats stats = {.failed_encodes = 7};
  ASSERT_EQ(encoder_.GetEncoderStatistics(&stats), kCodecOk);
  EXPECT_THAT((std::array{stats.input_frames, stats.encoded_frames, stats.skipped_frames,
                          stats.failed_encodes, stats.min_fec_level, stats.average_target_kbps}),
              ElementsAre(16, 8, 8, 7, 1, 200 * 5 / 8));

  ReportNetwork(managers_[0], 600, 0);
  Run(1, 1);
  EXPECT_EQ(BcManager::Instance()->fec_ratio_level(), 0);
}

// The sixth picture would be the next key frame, as in the test above. The report on frame 0
// arrives just before it, and a P picture must come instead.
TEST_F(AVEncoderTest, ConfirmationAlsoCountsWhenAKeyFrameIsDue) {
  Start(160, 96);
  EXPECT_EQ(Run(5, 0), "K----");
  ReportPicture(managers_[0], 0, true);
  EXPECT_EQ(Run(2, 0), "pp");
}

TEST_F(AVEncoderTest, WithoutReportsANewcomerSeesTheKeyFrameThatWasAskedFor) {
  g_tv_fec = false;
  Start(160, 96);
  EXPECT_EQ(Run(6, 0), "Kppppp");
  // It has seen none of the six pictures before, so it can only show the right numbers if the P
  // pictures after the requested key frame predict from nothing older than that frame.
  Receiver newcomer;
  for (const char outcome : {'K', 'p', 'p'}) {
    const VideoFrameType type = outcome == 'K' ? kKeyFrame : kDeltaFrame;
    EXPECT_EQ(Offer(pictures::MovingBox(width_, height_, offered_), type), outcome);
    EXPECT_EQ(ReadNumber(newcomer.Decode(main()).value()), offered_++);
  }
}

TEST_F(AVEncoderTest, TovuAppWaitsLongerForAConfirmation) {
  vocta::profile::set(vocta::profile::kTovuApp, true);
  // The search starts at 1 to pass over the first key frame. The second comes at picture 15 or 8
  // here, against 5 in the first test, and 17 pictures are enough to reach either.
  for (const auto& [network, pictures] : {std::pair{kNetwork2G, 15u}, {kNetwork4G, 8u}}) {
    const int32_t before = gRemoteNetworkType.exchange(network);
    Start(160, 96);
    EXPECT_EQ(Run(17, 0).find('K', 1), pictures);
    gRemoteNetworkType = before;
  }
  vocta::profile::SetProfile("{}");
}

TEST_F(AVEncoderTest, SendsAKeyFrameOnRequestAndAfterTwoSecondsOfBadPictures) {
  Start(160, 96);
  EXPECT_EQ(Run(4, 1), "Kppp");
  managers_[0].SetIntraRequestSend(kIntraRequestByReceiver);
  EXPECT_EQ(Run(4, 1), "Kppp");
  // Until the reports say more, it expects 8 pictures a second; then at most all 15.
  const size_t key_frame = Run(40, 1, /*good=*/false).find('K');
  EXPECT_THAT(key_frame, ::testing::AllOf(::testing::Gt(16u), ::testing::Le(31u)));
}

// The second receiver has reported nothing at first, so it holds nothing up. Once it has reported,
// a new key frame waits for it too, hence "K--". After 30 more pictures without a word from it,
// the stream goes on with the first receiver alone.
TEST_F(AVEncoderTest, WaitsForEveryReceiverThatReportsPictures) {
  Start(160, 96, 2);
  EXPECT_EQ(Run(3, 1), "Kpp");
  EXPECT_EQ(Run(3, 2), "ppp");
  managers_[0].SetIntraRequestSend(kIntraRequestByReceiver);
  EXPECT_EQ(Run(3, 1), "K--");
  Run(30, 1);
  EXPECT_EQ(Run(3, 1), "ppp");
}

// With two receivers, eight pictures without a report all go out. Once uid 2 is gone, missing
// reports hold the stream back, and only one of nine pictures gets through.
TEST_F(AVEncoderTest, LeavesPicturesOutWhileTheLineOfTheOnlyReceiverIsBusy) {
  Start(160, 96, 2);
  Run(20, 2);
  EXPECT_EQ(Run(8, 0), "pppppppp");
  encoder_.DeRegisterBcManager(2);
  EXPECT_EQ(Run(9, 0), "-------p-");
}

// Noise at a low bitrate drives the size down; after the change an easy picture follows. The loop
// ends with the second frame of the new size, or after 400 pictures.
TEST_F(AVEncoderTest, GoesDownTheLadderAndTheReceiverSeesEveryPicture) {
  Start(160, 96);
  encoder_.SetMaxVideoBitrate(40, 0);
  Receiver receiver;
  uint32_t last_number = 0;
  std::string after_resize;
  for (int i = 0; i < 400 && after_resize.size() < 2; ++i) {
    ReportNetwork(managers_[0], 60, 0);
    // Taken before Offer, which may change width_ while it encodes a picture of the old size.
    const bool resized = width_ != 160;
    pictures::Picture picture = pictures::MovingBox(width_, height_, i);
    if (!resized) picture = pictures::Noise(width_, height_, i);
    const char outcome = Offer(picture);
    if (outcome == '-') continue;
    if (resized) after_resize += outcome;
    // last_number holds the lowest number allowed next: after frame 5 it is 6. Numbers may leave
    // gaps but never repeat or go back, also across the resize.
    EXPECT_GE(main().number, std::exchange(last_number, main().number + 1));
    ASSERT_EQ(receiver.Decode(main()).value().width, picture.width);
    ReportPicture(managers_[0], main().number, true);
  }
  EXPECT_EQ(std::pair(width_, height_), std::pair(112, 66));
  EXPECT_EQ(after_resize, "Kp");
  // A picture of the old size is now skipped, yet Encode still returns kCodecOk, which Offer
  // checks.
  EXPECT_EQ(Offer(pictures::Flat(160, 96, 100)), '-');
}

TEST_F(AVEncoderTest, EachOfTwoStreamsDecodesAlone) {
  BcManager::SetCodingScheme(kDualStreamCoding);
  for (bool broadcast : {false, true}) {
    g_tv_fec = !broadcast;
    gApplicationMode = broadcast;
    Start(320, 180);
    // A receiver for each stream, so that neither can lean on the other's pictures. Run has
    // already raised offered_, hence the - 1.
    std::array<Receiver, 2> receivers;
    std::array<int, 2> shown = {};
    for (int i = 0; i < 30; ++i) {
      Run(1, 1);
      for (const Frame& frame : frames_) {
        if (frame.bytes.empty()) continue;
        const pictures::Picture picture = receivers[frame.stream].Decode(frame).value();
        EXPECT_EQ(pictures::ReadNumber(picture), offered_ - 1);
        EXPECT_EQ(picture.width, frame.stream == kMainStream ? 320 : broadcast ? 192 : 144);
        ++shown[frame.stream];
      }
    }
    EXPECT_EQ(shown[kMainStream], 30);
    EXPECT_NEAR(shown[kLowStream], broadcast ? 10 : 12, 2);
  }
}

// The counters are set as if the stream were already under way, so the first picture is number
// 100. The bitrate changes before every picture, from 1000 to 1030, and must not disturb the
// coding.
TEST_F(AVEncoderTest, SliceThreadsGoOnAfterAResizeToALargeSize) {
  CoreSender sender(StreamConfig(kUsageFeedback, 1280, 720));
  sender.Set(kAvcSetPictureNumber, 99);
  sender.Set(kAvcSetInputCount, 100);
  Receiver receiver;
  for (int i = 100; i < 104; ++i) {
    sender.Set(kAvcSetBitrate, 10 * i);
    EXPECT_EQ(pictures::ReadNumber(receiver.Decode(sender.Next()).value()), i);
    sender.Confirm({i});
  }
}

// Before a successful InitEncode the answer is kCodecUninitialized. Afterwards an empty frame is a
// parameter error, and one of 160x90 in a stream started at 160x96 is an error.
TEST_F(AVEncoderTest, ReportsWhatItCannotDo) {
  I420VideoFrame frame;
  pictures::ToFrame(pictures::Flat(160, 90, 100), &frame);
  const VideoCodec odd = CodecSettings(161, 96, 500);
  EXPECT_EQ(encoder_.InitEncode(nullptr, 1, 0), kCodecParameterError);
  EXPECT_EQ(encoder_.InitEncode(&odd, 1, 0), kCodecError);
  EXPECT_EQ(encoder_.Encode(frame, nullptr, nullptr), kCodecUninitialized);
  Start(160, 96);
  EXPECT_EQ(encoder_.Encode(I420VideoFrame(), nullptr, nullptr), kCodecParameterError);
  EXPECT_EQ(encoder_.Encode(frame, nullptr, nullptr), kCodecError);
}

TEST_F(AVEncoderTest, ALowBitrateOpensTheLadderBelowItsFirstThreeRungs) {
  config_t config = StreamSettings(CodecSettings(640, 360, 500)).main;
  // Steps until StepLadder has nowhere to go, and returns the width where it stopped.
  const auto walk = [&](int32_t request, int kbps, int qp) {
    while (StepLadder(request, &config)) MoveLadderBase(kbps, kbps, qp, &config);
    return CurrentRung(config).width;
  };
  // At 300 kbit/s the way down ends at the third rung: 640, 452, 320. At 100 the base moves, and
  // 228 and 160 open up. The way back stops at 320 until a QP of 20 moves the base up again.
  EXPECT_EQ(walk(kLowerResolution, 300, 40), 320);
  EXPECT_EQ(MoveLadderBase(100, 100, 40, &config), kLowerResolution);
  EXPECT_EQ(walk(kLowerResolution, 100, 40), 160);
  EXPECT_EQ(walk(kRaiseResolution, 100, 24), 320);
  EXPECT_EQ(MoveLadderBase(100, 100, 20, &config), kRaiseResolution);
  EXPECT_EQ(walk(kRaiseResolution, 700, 24), 640);
}

TEST_F(AVEncoderTest, SettingsOfTheUsualCall) {
  const StreamSettings call(CodecSettings(640, 360, 500));
  std::vector<std::array<int, 3>> rungs;
  for (const auto& rung : call.main.ladder) {
    if (rung.width) rungs.push_back({rung.width, rung.height, rung.low_threshold});
  }
  EXPECT_EQ(
      rungs,
      (std::vector<std::array<int, 3>>{
          {640, 360, 200}, {452, 254, 118}, {320, 180, 70}, {228, 128, 42}, {160, 90, 25}, {112, 62, 14}}));
  // Width and height of the low stream, its starting bitrate, and the bitrate left to the main
  // stream.
  const auto low_stream = [](const StreamSettings& settings) {
    const auto& size = settings.low.ladder[0];
    return std::array{size.width, size.height, settings.low_start_kbps, settings.main.bitrate};
  };
  EXPECT_THAT(low_stream(call), ElementsAre(288, 162, 22, 455));
  // An upright picture gives an upright low stream.
  EXPECT_THAT(low_stream(StreamSettings(CodecSettings(360, 640, 2000))), ElementsAre(164, 288, 50, 1900));

  g_tv_fec = false;
  gApplicationMode = kApplicationModeLive;
  // In this mode the two bitrates add up to the 500 of the call: 50 + 450 and 68 + 432.
  EXPECT_THAT(low_stream(StreamSettings(CodecSettings(640, 360, 500))), ElementsAre(192, 108, 50, 450));
  EXPECT_THAT(low_stream(StreamSettings(CodecSettings(640, 180, 500))), ElementsAre(160, 44, 68, 432));
}

}  // namespace
}  // namespace VoctaRTC::h264_testing
