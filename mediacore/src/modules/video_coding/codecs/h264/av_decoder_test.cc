#include "modules/video_coding/codecs/h264/av_decoder.h"

#include <gmock/gmock.h>

#include "modules/video_coding/codecs/h264/testing/streams.h"
#include "testing/pictures/patterns.h"
#include "testing/pictures/stock_codecs.h"

namespace VoctaRTC::h264_testing {
namespace {

class AVDecoderTest : public ::testing::Test, public DecoderStatusCallback {
 protected:
  AVDecoderTest() { receiver_.manager.SetDecoderStatusHandler(this); }
  void OnDecodingResult(bool key_frame, int result) override {
    outcomes_ += result ? '-' : key_frame ? 'I' : 'P';
  }

  // Each picture but the sync pictures predicts from the one before.
  static CoreSender StartedSender(Frame* first) {
    CoreSender sender(StreamConfig(kUsageFeedback, 160, 96));
    sender.Set(kAvcSetSyncInterval, 4);
    *first = sender.Next();
    sender.Confirm({0});
    return sender;
  }

  ScopedFakeClock clock_;
  Receiver receiver_;
  std::string outcomes_;
};

TEST_F(AVDecoderTest, ShowsTheFirstPictureAtOnceAlsoAfterTheSenderRestarts) {
  for (int start = 0; start < 3; ++start) {
    Frame first;
    CoreSender sender = StartedSender(&first);
    // One receiver meets three senders in turn, so the picture order starts over twice. A decoder
    // that held a picture back would show an earlier number or none.
    EXPECT_EQ(pictures::ReadNumber(receiver_.Decode(first).value()), 0);
    for (int i = 1; i < 4; ++i) EXPECT_EQ(pictures::ReadNumber(receiver_.Decode(sender.Next()).value()), i);
  }
  EXPECT_EQ(outcomes_, "IPPPIPPPIPPP");
}

TEST_F(AVDecoderTest, ShowsTheFirstPictureOfANewSizeAtOnce) {
  CoreSender sender(StreamConfig(kUsageFeedback, 640, 360));
  receiver_.Feed(sender.Next());
  ASSERT_EQ(AVCEncoder_Init_Resize(&sender.handle, &sender.config, 452, 254), 0);
  sender.Set(kAvcSetFrameNum, 1);
  const pictures::Picture picture = receiver_.Decode(sender.Next()).value();
  // H.264 codes blocks of 16x16, and neither 452 nor 254 is a multiple of 16, so the SPS's
  // cropping has to be applied.
  EXPECT_EQ(std::pair(picture.width, picture.height), std::pair(452, 254));
}

TEST_F(AVDecoderTest, WithholdsACutPictureAndWhatPredictsFromIt) {
  Frame frame;
  CoreSender sender = StartedSender(&frame);
  receiver_.Feed(frame);
  for (int i = 1; i < 7; ++i) {
    frame = sender.Next();
    // Pictures 3 and 4 are lost with picture 2, from which they predict. Picture 5 is a sync
    // picture and doesn't, so the output goes on there.
    if (i == 2) frame.bytes.resize(frame.bytes.size() / 2);
    receiver_.Feed(frame);
  }
  EXPECT_EQ(outcomes_, "IP---PP");
}

TEST_F(AVDecoderTest, AfterAResetOnlyAKeyFrameHelps) {
  Frame first;
  CoreSender sender = StartedSender(&first);
  receiver_.Feed(first);
  // The parser outlives the reset, but with all its pictures marked damaged, since the new decoder
  // has none of them. The next P picture is therefore refused.
  receiver_.decoder->Reset();
  receiver_.Feed(sender.Next());
  EXPECT_EQ(receiver_.decoder->GetDecodeQp(), -1);
  sender.Set(kAvcRequestKeyFrame, 0);
  receiver_.Feed(sender.Next());
  EXPECT_EQ(outcomes_, "I-I");
}

TEST_F(AVDecoderTest, DecodesAnotherEncodersStreamsUntilTheyAreDamaged) {
  for (const char* options :
       {"tune=zerolatency refs=4 g=6", "tune=zerolatency refs=1 weightp=0 g=6 slices=3"}) {
    pictures::StockEncoder encoder("libx264", 160, 96, 15, options);
    for (uint32_t i = 0; i < 8; ++i) {
      Frame frame = {encoder.Encode(pictures::MovingBox(160, 96, i)), i};
      if (i == 3) frame.bytes.resize(frame.bytes.size() / 2);
      receiver_.Feed(frame);
    }
    // With g=6 the frames 0 and 6 are intra, so the cut in frame 3 costs 3, 4 and 5. The exchange
    // empties the string for the next options.
    EXPECT_EQ(std::exchange(outcomes_, ""), "IPP---IP") << options;
  }
}

TEST_F(AVDecoderTest, AMangledSpsDoesNoHarmBeyondTheNextKeyFrame) {
  for (AvcUsage usage : {kUsageBroadcast, kUsageLowStream}) {
    CoreSender sender(StreamConfig(usage, 64, 48));
    sender.Set(kAvcSetKeyFrameInterval, 2);
    const Frame frames[] = {sender.Next(), sender.Next(), sender.Next(), sender.Next()};
    Parser_264 parser;
    parser.IsDecodable(frames[0].bytes, 0, false);
    const auto sps = parser.nal_units().fragments.front();
    for (size_t bit = 8 * sps.offset; bit < 8 * (sps.offset + sps.length); ++bit) {
      Frame mangled = frames[0];
      // Counts from the top bit of each byte: bit 10 is mask 0x20 in byte 1.
      mangled.bytes[bit / 8] ^= 0x80 >> bit % 8;
      Receiver receiver;
      receiver.Feed(mangled);
      receiver.Feed(frames[1]);
      // What frames 0 and 1 give is left open; frame 2 is a key frame with an unharmed SPS.
      for (int i : {2, 3}) {
        const auto picture = receiver.Decode(frames[i]);
        EXPECT_EQ(picture ? pictures::ReadNumber(*picture) : -1, i) << "usage " << usage << ", bit " << bit;
      }
    }
  }
}

TEST_F(AVDecoderTest, AFalseLongTermPictureDoesNoHarmBeyondTheNextKeyFrame) {
  CoreSender sender(StreamConfig(kUsageLowStream, 64, 48));
  sender.Set(kAvcSetKeyFrameInterval, 4);
  Receiver unharmed;
  for (int i = 0; i < 12; ++i) {
    Frame frame = sender.Next();
    const pictures::Picture expected = unharmed.Decode(frame).value();
    if (i == 4) {
      // One bit makes it an IDR picture, in whose header another then reads as long_term_reference_flag.
      Parser_264 parser;
      parser.IsDecodable(frame.bytes, i, false);
      // The two NAL types, 1 and 5, differ in a single bit. Frames 4 to 7 may come out wrong; from
      // key frame 8 on they have to match.
      frame.bytes[parser.nal_units().fragments.back().offset] ^= kNalSlice ^ kNalIdrSlice;
    }
    const auto picture = receiver_.Decode(frame);
    if (i >= 8) EXPECT_TRUE(picture == expected) << i;
  }
}

TEST_F(AVDecoderTest, RefusesBadInputAndDecodesTheNextKeyFrame) {
  // 16 rows above the limit of kMaxDecodedPixels, 4096 * 2304.
  const pictures::Picture huge(4096, 2320);
  const Bytes too_large =
      pictures::StockEncoder("libx264", 4096, 2320, 15, "preset=ultrafast tune=zerolatency").Encode(huge);
  EXPECT_EQ(receiver_.Feed({too_large}), kCodecError);
  EXPECT_EQ(receiver_.Feed({pictures::Noise(16, 16, 1).bytes}), kCodecError);
  EXPECT_EQ(receiver_.Feed({}), kCodecParameterError);

  Frame first;
  StartedSender(&first);
  EXPECT_EQ(receiver_.Feed(first), kCodecOk);
  receiver_.decoder->Release();
  EXPECT_EQ(receiver_.Feed(first), kCodecUninitialized);
  EXPECT_EQ(outcomes_, "---I-");
}

}  // namespace
}  // namespace VoctaRTC::h264_testing
