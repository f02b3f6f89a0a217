#include <gmock/gmock.h>

#include <deque>
#include <random>

#include "modules/video_coding/codecs/vp8/testing/streams.h"
#include "system_wrappers/logging/test_trace.h"
#include "testing/pictures/footage.h"
#include "testing/pictures/patterns.h"

namespace VoctaRTC::vp8_testing {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr int kWidth = 160;
constexpr int kHeight = 96;

TEST(FeedbackStreamTest, FirstPartitionBeginsWithTheFrameNumbers) {
  CoreSender sender(64, 48);
  Frame frame;
  while (frame.number < 300) {
    if (frame.number <= 295) sender.good_frames = {frame.number};
    frame = sender.Next();
  }
  EXPECT_THAT(std::span(frame.bytes).subspan(3, 5), ElementsAre(0x00, 0x00, 0x12, 0xC0, 0x42));
  EXPECT_EQ(frame.bytes[8] >> 4, 0xB);
}

TEST(FeedbackStreamTest, WithoutConfirmationsFrame257IsAKeyFrame) {
  CoreSender sender(64, 48);
  std::vector<uint32_t> key_frames;
  for (Frame frame; frame.number < 260;) {
    frame = sender.Next();
    if (frame.key) key_frames.push_back(frame.number);
  }
  EXPECT_THAT(key_frames, ElementsAre(0, 257));
}

struct Outcome {
  int arrived = 0;
  int shown = 0;
  int key_frames = 0;
};

// Loses a tenth of the frames; confirmations take three frames. Each picture shown must be that without loss.
Outcome SendOverLossyLink(int loss_class) {
  CoreSender sender(kWidth, kHeight);
  sender.steering.loss_class = loss_class;
  Receiver lossless(VP8Decoder::Create());
  Receiver lossy(VP8Decoder::Create());
  std::mt19937 random(7);
  std::deque<std::vector<uint32_t>> confirmations(3);
  Outcome outcome;
  for (int i = 0; i < 600; ++i) {
    sender.good_frames = confirmations.front();
    confirmations.pop_front();
    confirmations.emplace_back();
    const Frame frame = sender.Next();
    if (frame.bytes.empty()) continue;
    outcome.key_frames += frame.key;
    const auto expected = lossless.Decode(frame);
    // Both decoders would agree on a picture that has drifted from the encoder's.
    EXPECT_GT(expected ? pictures::Psnr(pictures::MovingBox(kWidth, kHeight, i), *expected) : 0, 30) << i;
    if (i > 0 && random() % 10 == 0) continue;

    ++outcome.arrived;
    if (const auto picture = lossy.Decode(frame)) {
      EXPECT_TRUE(picture == expected) << i;
      ++outcome.shown;
      confirmations.back() = {frame.number};
    }
  }
  return outcome;
}

TEST(FeedbackStreamTest, WithLossClass0EveryFrameThatArrivesIsShown) {
  const Outcome outcome = SendOverLossyLink(0);
  EXPECT_GT(outcome.arrived, 500);
  EXPECT_EQ(outcome.shown, outcome.arrived);
  EXPECT_EQ(outcome.key_frames, 1);
}

TEST(FeedbackStreamTest, WithLossClass5SomeFramesLackTheirReference) {
  const Outcome outcome = SendOverLossyLink(5);
  EXPECT_NEAR(1.0 * outcome.shown / outcome.arrived, 0.75, 0.1);
}

TEST(FeedbackStreamTest, DecoderSaysWhyItShowsNothing) {
  TraceCapture trace;
  CoreSender sender(kWidth, kHeight);
  sender.steering.loss_class = 5;
  const Frame frames[] = {sender.Next(), sender.Next(), sender.Next(), sender.Next()};
  Receiver receiver(VP8Decoder::Create());

  EXPECT_EQ(receiver.Feed(frames[1]), kCodecBackChannelUninitialized);
  EXPECT_THAT(trace.LastLine(), HasSubstr("failed to decode one frame, decoder uninitialized"));
  EXPECT_EQ(receiver.Feed(frames[0]), kCodecOk);
  EXPECT_EQ(receiver.last_frame().reference_status(), 1);
  EXPECT_EQ(receiver.Feed(frames[2]), kCodecError);
  EXPECT_THAT(trace.LastLine(), HasSubstr("failed to decode one frame, reference lost"));
  EXPECT_EQ(receiver.Feed(frames[1]), kCodecOk);
  EXPECT_EQ(receiver.Feed(frames[2]), kCodecOk);
  EXPECT_EQ(receiver.last_frame().reference_status(), 2);
}

TEST(FeedbackStreamTest, FrameThatFailsHalfwayLeavesNoTrace) {
  CoreSender sender(kWidth, kHeight);
  Receiver intact(VP8Decoder::Create());
  Receiver hurt(VP8Decoder::Create());
  for (int i = 0; i < 8; ++i) {
    const Frame frame = sender.Next();
    const auto expected = intact.Decode(frame);
    ASSERT_TRUE(expected && hurt.Decode(frame) == expected) << i;

    // One cut inside the coefficients, one inside the first partition.
    for (const size_t length : {frame.bytes.size() * 3 / 4, size_t{12}}) {
      if (!frame.key) EXPECT_FALSE(hurt.Decode({.bytes = Bytes(&frame.bytes[0], &frame.bytes[length])})) << i;
    }
  }
}

TEST(FeedbackStreamTest, HugePictureIsRefusedAndTheStreamGoesOn) {
  CoreSender sender(kWidth, kHeight);
  Receiver receiver(VP8Decoder::Create());
  Frame key = sender.Next();
  ASSERT_TRUE(receiver.Decode(key));
  key.bytes[7] = key.bytes[9] = 0x3F;
  EXPECT_EQ(receiver.Feed(key), kCodecError);
  EXPECT_TRUE(receiver.Decode(sender.Next()));
}

TEST(FeedbackStreamTest, DropsAtMostTwoFramesInARowAndReusesTheirNumber) {
  CoreSender sender(kWidth, kHeight);
  sender.steering = {.loss_class = 5, .target_kbps = 0, .frame_rate = 15};
  Receiver receiver(VP8Decoder::Create());
  std::vector<int> sent;
  int previous_q = 0;
  for (int i = 0; i < 7; ++i) {
    const Frame frame = sender.Encode(pictures::Noise(kWidth, kHeight, i));
    sent.push_back(frame.bytes.empty() ? -1 : frame.number);
    if (!frame.bytes.empty()) EXPECT_TRUE(receiver.Decode(frame));
    const int q = sender.core.frame().base_q;
    if (i > 0) EXPECT_LE(std::abs(q - previous_q), 10);
    previous_q = q;
  }
  EXPECT_THAT(sent, ElementsAre(0, -1, -1, 1, -1, -1, 2));
  EXPECT_EQ(previous_q, 51);
}

TEST(FeedbackStreamTest, FollowsTheTargetOfEachFrame) {
  const pictures::Footage footage = pictures::Footage::Short(320, 240);
  CoreSender sender(320, 240);
  int count = 0;
  for (const int kbps : {400, 150}) {
    sender.steering.target_kbps = kbps;
    size_t bytes = 0;
    for (int i = 0; i < 120; ++i) {
      const Frame frame = sender.Encode(footage[count++]);
      sender.good_frames = {frame.number};
      if (i >= 45) bytes += frame.bytes.size();
    }
    EXPECT_NEAR(bytes * 8 / 5000.0, kbps, 0.15 * kbps);
  }
}

TEST(FeedbackStreamTest, ChangeOfSizeNeedsAKeyFrameUnlessFramesCarryTheirSize) {
  for (const auto mode : {vp8::StreamMode::kFeedback, vp8::StreamMode::kFeedbackWithSizes}) {
    CoreSender sender(kWidth, kHeight, mode);
    sender.steering.target_kbps = 2000;
    Receiver receiver(VP8Decoder::Create());
    int key_frames = 0;
    // The second size has as many macroblocks as the first.
    for (const auto& [width, height] :
         {std::pair(kWidth, kHeight), {156, 90}, {112, 68}, {kWidth, kHeight}}) {
      for (int i = 0; i < 3; ++i) {
        const pictures::Picture picture = pictures::MovingBox(width, height, i);
        const Frame frame = sender.Encode(picture);
        key_frames += frame.key;
        const auto decoded = receiver.Decode(frame);
        ASSERT_TRUE(decoded && decoded->width == width);
        EXPECT_GT(pictures::Psnr(picture, *decoded), 30) << width;
      }
    }
    EXPECT_EQ(key_frames, mode == vp8::StreamMode::kFeedback ? 4 : 1);
  }
}

}  // namespace
}  // namespace VoctaRTC::vp8_testing
