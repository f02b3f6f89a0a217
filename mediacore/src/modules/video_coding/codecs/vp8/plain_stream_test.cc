/*
 * Runs encoder and decoder against each other outside the feedback mode's numbered buffers, and
 * checks the pictures, the bitrate and what happens on loss or damage. Stock decoders and
 * receivers that are denied some frames show which frames the others depend on. The last tests
 * call the temporal layers and the reference picture selection directly, where the order of calls
 * matters because both keep state from frame to frame.
 */
#include <gmock/gmock.h>

#include "modules/video_coding/codecs/vp8/reference_picture_selection.h"
#include "modules/video_coding/codecs/vp8/temporal_layers.h"
#include "modules/video_coding/codecs/vp8/testing/streams.h"
#include "testing/pictures/footage.h"
#include "testing/pictures/patterns.h"
#include "testing/pictures/stock_codecs.h"

namespace VoctaRTC::vp8_testing {
namespace {

using testing::ElementsAre;

class PlainStreamTest : public testing::Test {
 protected:
  ScopedFakeClock clock_;
  PlainMode mode_;
  // Neither side is a multiple of 16, so the macroblocks at the right and bottom edges are only
  // partly covered: 162 is 10 * 16 + 2, and 90 is 5 * 16 + 10.
  VideoCodec codec_ = CodecSettings(162, 90, 300);
  Receiver receiver_{VP8Decoder::Create()};
};

TEST_F(PlainStreamTest, AnotherDecoderAgreesAlsoWithoutTheTopLayer) {
  for (int layers = 1; layers <= 4; ++layers) {
    codec_.vp8.temporal_layers = layers;
    Sender sender(codec_);
    pictures::StockDecoder all("vp8");
    pictures::StockDecoder lower_layers("vp8");
    for (int i = 0; i < 24; ++i) {
      const Frame frame = sender.Next().at(0);
      const auto picture = receiver_.Decode(frame);
      ASSERT_TRUE(picture && all.Decode(frame.bytes) == picture) << layers << " layers, frame " << i;
      EXPECT_EQ(pictures::ReadNumber(*picture), i);
      // This decoder isn't given the top layer, so equal pictures show that no lower frame
      // predicts from it.
      if (sender.last_info.temporal_idx < layers - 1)
        EXPECT_TRUE(lower_layers.Decode(frame.bytes) == picture);
    }
  }
}

TEST_F(PlainStreamTest, FramesPredictFromTheKeyFrameAlone) {
  codec_.vp8.key_frame_interval = 10;
  Sender sender(codec_);
  Receiver every_third(VP8Decoder::Create());
  for (int i = 0; i < 25; ++i) {
    const Frame frame = sender.Next().at(0);
    EXPECT_EQ(frame.key, i % 10 == 0);
    EXPECT_EQ(frame.number, i);
    const auto picture = receiver_.Decode(frame);
    // This receiver gets frames 0, 3, 6, 9, 10, 12 and so on. If a frame predicted from one that
    // is skipped, such as 12 from 11, the pictures would differ.
    if (frame.key || i % 3 == 0) EXPECT_TRUE(every_third.Decode(frame) == picture);
  }
  EXPECT_EQ(sender.last_info.temporal_idx, kNoTemporalIdx);
  EXPECT_EQ(sender.last_info.tl0_pic_idx, -1);
}

TEST_F(PlainStreamTest, FollowsItsMaximumUnlessThatIs0) {
  const pictures::Footage footage = pictures::Footage::Short(320, 240);
  for (const int layers : {1, 3}) {
    codec_ = CodecSettings(320, 240, 400);
    codec_.vp8.temporal_layers = layers;
    Sender sender(codec_);
    int count = 0;
    // With 0 the 400 from the settings holds; the 200 then has to take effect in the running
    // stream.
    for (const auto& [max_kbps, kbps] : {std::pair(0, 400), {200, 200}}) {
      sender.encoder->SetMaxVideoBitrate(max_kbps, 0);
      size_t bytes = 0;
      for (int i = 0; i < 120; ++i) {
        const Frame frame = sender.Encode(footage[count++]).at(0);
        // The first 45 pictures leave the rate control time to settle. The other 75 last 5 seconds
        // at 15 a second, and bits divided by 5000 ms are kbps: 125000 bytes make 200.
        if (i >= 45) bytes += frame.bytes.size();
      }
      EXPECT_NEAR(bytes * 8 / 5000.0, kbps, 0.15 * kbps) << layers;
    }
  }
}

TEST_F(PlainStreamTest, PicturesShareTheRateHoweverManyComeEachSecond) {
  const pictures::Footage footage = pictures::Footage::Short(320, 240);
  for (const int frame_rate : {5, 30}) {
    Sender sender(CodecSettings(320, 240, 400));
    sender.encoder->SetFrameRateToEncoder(frame_rate);
    size_t bytes = 0;
    for (int i = 0; i < 6 * frame_rate; ++i) {
      // The footage steps 15 pictures a second whatever the frame rate: at 5 every third one is
      // taken, at 30 each is used twice.
      const Frame frame = sender.Encode(footage[i * 15 / frame_rate]).at(0);
      // Skips the first second, so that 5 seconds are measured at either rate.
      if (i >= frame_rate) bytes += frame.bytes.size();
    }
    EXPECT_NEAR(bytes * 8 / 5000.0, 400, 60) << frame_rate;
  }
}

TEST_F(PlainStreamTest, APictureThatTheRateLeavesOutIsNoError) {
  codec_ = CodecSettings(320, 240, 20);
  codec_.vp8.frame_dropping = true;
  Sender sender(codec_);
  const pictures::Footage footage = pictures::Footage::Short(320, 240);
  int left_out = 0;
  for (int i = 0; i < 60; ++i) {
    const bool is_left_out = sender.Encode(footage[i]).empty();
    EXPECT_EQ(sender.result, is_left_out ? kCodecFrameHeldBack : kCodecOk) << i;
    left_out += is_left_out;
  }
  // Without a picture left out, the loop would have checked only the ordinary result.
  EXPECT_GT(left_out, 0);
}

TEST_F(PlainStreamTest, EmptyFrameRepeatsThePicture) {
  Sender sender(codec_);
  EXPECT_EQ(receiver_.Feed({}), kCodecNoOutput);
  receiver_.Feed(sender.Next().at(0));
  const auto picture = receiver_.Decode(sender.Next().at(0));
  EXPECT_TRUE(picture && receiver_.Decode({}) == picture);
}

TEST_F(PlainStreamTest, DamageThatLastsBecomesAnError) {
  Sender sender(codec_);
  const auto decode = [&](bool key, bool complete) {
    Frame frame = sender.Next(key).at(0);
    return receiver_.decoder->Decode({.frame_type = key ? kKeyFrame : kDeltaFrame,
                                      .buffer = frame.bytes.data(),
                                      .length = static_cast<uint32_t>(frame.bytes.size()),
                                      .complete_frame = complete},
                                     false, nullptr, nullptr, 0);
  };
  ASSERT_EQ(decode(true, true), kCodecOk);
  // Only frame 1 is incomplete, but its damage stays in the pictures after it. The error comes
  // once, at frame 31, and frame 32 passes again.
  for (int i = 1; i <= 32; ++i) EXPECT_EQ(decode(false, i > 1), i == 31 ? kCodecError : kCodecOk) << i;
  // The key frame ends the damage: the run is long enough to reach the point where the error came
  // before.
  for (int i = 0; i < 32; ++i) EXPECT_EQ(decode(i == 0, true), kCodecOk) << i;
}

TEST_F(PlainStreamTest, MissingFramesMakeTheDecoderAskForARefresh) {
  codec_.vp8.feedback_mode = true;
  Sender sender(codec_);
  receiver_.decoder->InitDecode(&codec_, 1);
  receiver_.Feed(sender.Next().at(0));
  EXPECT_EQ(receiver_.Feed(sender.Next().at(0)), kCodecOk);
  Frame frame = sender.Next().at(0);
  const EncodedImage image = {.buffer = frame.bytes.data(),
                              .length = static_cast<uint32_t>(frame.bytes.size()),
                              .complete_frame = true};
  EXPECT_EQ(receiver_.decoder->Decode(image, true, nullptr, nullptr, 0), kCodecRequestSli);
}

TEST_F(PlainStreamTest, AcknowledgedReferenceRepairsALossWithoutAKeyFrame) {
  codec_.vp8.feedback_mode = true;
  Sender sender(codec_);
  Receiver lossy(VP8Decoder::Create());
  Receiver without_alt_ref(VP8Decoder::Create());
  uint64_t acknowledged_id = 0;
  for (int i = 0; i < 5; ++i) {
    // The key frame is acknowledged, and so is frame 1, which renews the alt-ref frame. Frame 2, which renews
    // the golden one, is lost.
    const CodecSpecificInfo info = {.vp8 = {.has_received_sli = i == 3,
                                            .has_received_rpsi = i == 1 || i == 2,
                                            .picture_id_rpsi = acknowledged_id}};
    const Frame frame = sender.Encode(pictures::MovingBox(162, 90, i), false, &info).at(0);
    // Read after encoding, so the next turn acknowledges this frame: turn 1 the key frame, turn 2
    // frame 1.
    acknowledged_id = sender.last_info.picture_id;
    EXPECT_EQ(frame.key, i == 0);
    const auto expected = receiver_.Decode(frame);
    if (i != 2) EXPECT_TRUE(expected && lossy.Decode(frame) == expected) << i;
    // Without frame 1 the later pictures are wrong, also the repair in frame 3. So the repair
    // rests on the alt-ref frame renewed there and not on the key frame.
    if (i != 1) EXPECT_EQ(without_alt_ref.Decode(frame) == expected, i == 0) << i;
  }
}

TEST(TemporalLayersTest, ThreeLayers) {
  const auto layers = TemporalLayers::Factory().Create(3, 254);
  vpx_codec_enc_cfg_t config = {};
  ASSERT_TRUE(layers->ConfigureBitrates(500, 500, 30, &config));
  // The targets add up from layer to layer: 200, 300 and 500 are 40, 60 and 100 percent of 500.
  // The decimators make 7.5, 15 and 30 frames a second.
  EXPECT_THAT(std::span(config.ts_target_bitrate, 3), ElementsAre(200, 300, 500));
  EXPECT_THAT(std::span(config.ts_rate_decimator, 3), ElementsAre(4, 2, 1));

  std::vector<int> flags, ids, syncs, tl0;
  for (int i = 0; i < 8; ++i) {
    flags.push_back(layers->EncodeFlags(i));
    CodecSpecificInfoVP8 info;
    layers->PopulateCodecSpecific(i == 0, &info, i);
    ids.push_back(info.temporal_idx);
    syncs.push_back(info.layer_sync);
    tl0.push_back(info.tl0_pic_idx);
  }
  EXPECT_THAT(flags,
              ElementsAre(0x820000, 0xD60000, 0x860000, 0xD40000, 0xC20000, 0xD40000, 0x840000, 0xD40000));
  EXPECT_THAT(ids, ElementsAre(0, 2, 1, 2, 0, 2, 1, 2));
  EXPECT_THAT(syncs, ElementsAre(1, 1, 1, 0, 0, 0, 0, 0));
  // The index begins at 254 and steps with each base layer frame: to 255 at frame 0, then round to
  // 0 at frame 4, as it has 8 bits.
  EXPECT_THAT(tl0, ElementsAre(255, 255, 255, 255, 0, 0, 0, 0));
}

TEST(TemporalLayersTest, RealTimeLayersFollowTheFrameRateReluctantly) {
  const auto layers = RealTimeTemporalLayersFactory().Create(3, 0);
  std::vector<int> counts;
  // One object takes all the rates, as the answer depends on the ones before: 22 gives two layers
  // on the way up but three on the way down, and 9 gives one and later two.
  for (const int frame_rate : {9, 22, 24, 22, 19, 9, 8}) {
    vpx_codec_enc_cfg_t config = {};
    layers->ConfigureBitrates(500, 500, frame_rate, &config);
    counts.push_back(config.ts_number_layers);
  }
  EXPECT_THAT(counts, ElementsAre(1, 2, 3, 3, 2, 2, 1));
}

TEST(ReferencePictureSelectionTest, RenewsOneReferenceWhileTheOtherRepairs) {
  constexpr int kKeepBoth = VP8_EFLAG_NO_UPD_GF | VP8_EFLAG_NO_UPD_ARF;
  ReferencePictureSelection selection;
  selection.SetRtt(100);
  selection.EncodedKeyFrame(5);
  selection.ReceivedRPSI(6);
  // Id 6 isn't that of key frame 5, so nothing is acknowledged yet and the refresh asked for has
  // no effect.
  EXPECT_EQ(selection.EncodeFlags(6, true, 90000), kKeepBoth | VP8_EFLAG_NO_REF_GF);

  selection.ReceivedRPSI(5 + 0x4000);
  EXPECT_EQ(selection.EncodeFlags(7, false, 96000),
            VP8_EFLAG_FORCE_ARF | VP8_EFLAG_NO_UPD_GF | VP8_EFLAG_NO_REF_ARF | VP8_EFLAG_NO_REF_LAST);
  EXPECT_TRUE(selection.ReceivedSLI(102000));
  // Only 6000 ticks have passed since the renewal at 96000, fewer than 1.33 * 9000 = 11970, so
  // both references stay. The refresh uses the golden frame, as the new alt-ref frame isn't
  // acknowledged.
  EXPECT_EQ(selection.EncodeFlags(8, true, 102000), kKeepBoth | VP8_EFLAG_NO_REF_ARF | VP8_EFLAG_NO_REF_LAST);
  // A round trip of 100 ms is 9000 ticks, so 111000 is just too early after 102000.
  EXPECT_FALSE(selection.ReceivedSLI(111000));
  EXPECT_TRUE(selection.ReceivedSLI(111001));
}

}  // namespace
}  // namespace VoctaRTC::vp8_testing
