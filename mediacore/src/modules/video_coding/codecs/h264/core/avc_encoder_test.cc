/*
 * Tests that drive the encoder from outside: a CoreSender sets codes, reports received pictures
 * and codes the next one, and the stream that comes out is judged as a receiver would see it. The
 * parser shows which headers, marking and reference commands were written, while decoders turn the
 * stream back into pictures that are compared or have their number read. That number ties the
 * parts together: it goes into the picture, the reference SEI and the reports, so a mismatch shows
 * at once which picture went astray.
 */
#include "modules/video_coding/codecs/h264/core/avc_encoder.h"

#include <gmock/gmock.h>

#include <deque>
#include <random>

#include "modules/video_coding/codecs/h264/core/avc_parameters.h"
#include "modules/video_coding/codecs/h264/testing/streams.h"
#include "testing/pictures/footage.h"
#include "testing/pictures/patterns.h"
#include "testing/pictures/stock_codecs.h"

namespace VoctaRTC::h264_testing {
namespace {

using pictures::StockDecoder;
using ::testing::ElementsAre;
using Op = MarkingOperation;

constexpr char kWithoutIdr[] = "flags=output_corrupt";

class AvcEncoderTest : public ::testing::Test {
 protected:
  // The fixture's one parser takes the pictures in coding order, since a later slice can rely on
  // parameter sets that came with an earlier picture.
  const Slice_264& Parse(const Frame& frame) {
    EXPECT_TRUE(parser_.IsDecodable(frame.bytes, frame.number, false)) << frame.number;
    return parser_.slice();
  }

  ScopedFakeClock clock_;
  Parser_264 parser_;
};

// The number in the reference SEI, for one below 256.
int PredictsFrom(const Frame& frame) { return frame.bytes.at(7); }

// NAL types 7, 8, 6 and 1 are SPS, PPS, SEI and a slice that isn't IDR. Because no IDR picture
// empties the receiver's references, the first picture has to do so with marking commands: it
// limits the long-term indices, unmarks 16 short-term places and stores itself as long-term
// picture 0.
TEST_F(AvcEncoderTest, BeginsWithAnIPictureThatThePPictureNamesOnceItIsConfirmed) {
  CoreSender sender(StreamConfig(kUsageFeedback, 160, 96));
  const Frame first = sender.Next();
  EXPECT_THAT(NalTypes(first.bytes), ElementsAre(7, 8, 6, 1));
  // By default x264 writes an SEI with its name and options; the stream must not carry it.
  EXPECT_EQ(std::string(first.bytes.begin(), first.bytes.end()).find("x264"), std::string::npos);
  Marking marking = {{.operation = Op::kLimitLongTerm, .index = 15}};
  for (uint32_t i = 0; i < 16; ++i) marking.push_back({.operation = Op::kUnmarkShortTerm, .difference = i});
  marking.push_back({.operation = Op::kCurrentToLongTerm, .index = 0});
  EXPECT_EQ(Parse(first).marking, marking);
  EXPECT_EQ(parser_.slice().sps.log2_max_frame_num, 16u);

  sender.Confirm({0});
  const Frame second = sender.Next();
  // The SEI payload is the picture number 0 in four bytes. H.264 forbids a long run of zeros, so a
  // 3 is put in after the first two, and 0x80 ends the message.
  EXPECT_THAT(std::span(second.bytes).first(13), ElementsAre(0, 0, 0, 1, 6, 0x63, 4, 0, 0, 3, 0, 0, 0x80));
  EXPECT_THAT(Parse(second).list_commands[0], ElementsAre(ListCommand{ListCommand::kLongTerm, 0}));
}

TEST_F(AvcEncoderTest, CodesIPicturesWhileNoReferenceIsConfirmed) {
  CoreSender sender(StreamConfig(kUsageFeedback, 64, 48));
  for (int i = 0; i < 20; ++i) EXPECT_TRUE(sender.Next().key);
  // The order within a report doesn't matter: of 16, 17 and 18 the newest is used, so picture 20
  // predicts from 18.
  sender.Confirm({17, 18, 16});
  EXPECT_EQ(PredictsFrom(sender.Next()), 18);

  // What was confirmed before a requested key frame no longer counts.
  sender.Set(kAvcRequestKeyFrame, 0);
  EXPECT_TRUE(sender.Next().key);
  // Picture 21 was the requested key frame, so confirming 20 leaves picture 22 without a
  // reference. It becomes a key frame too, and for that reason the request to drop it has no
  // effect.
  sender.Confirm({20});
  sender.Set(kAvcSetDropByRequest, 1);
  sender.Set(kAvcSetDropRequest, 1);
  const Frame not_dropped = sender.Next();
  EXPECT_TRUE(not_dropped.key);
  EXPECT_FALSE(not_dropped.bytes.empty());
}

// One simulated connection. A report on picture i reaches the sender just before picture i +
// report_delay is coded, and a drop_every of 0 means no requested drops.
struct Road {
  const char* name;
  int pictures;
  int sync_interval;
  int loss_percent;
  int report_delay;
  double least_share_delivered;  // of those that arrive
  int drop_every = 0;
  int first_frame_num = 0;
};

class LossTest : public AvcEncoderTest, public ::testing::WithParamInterface<Road> {};

// Two decoders follow the same stream. The lossless one gets whatever was coded and so provides
// the truth; the receiver misses the lost pictures and may refuse others, but what it does show
// must equal the truth exactly.
TEST_P(LossTest, OneKeyFrameIsEnoughAndNoWrongPictureIsShown) {
  const Road road = GetParam();
  CoreSender sender(StreamConfig(kUsageFeedback, 64, 48));
  sender.Set(kAvcSetFrameNum, road.first_frame_num);
  sender.Set(kAvcSetDropByRequest, 1);
  Receiver receiver;
  StockDecoder lossless("h264", kWithoutIdr);
  // The fixed seed makes the same pictures go missing in each run, so the shares in the table are
  // repeatable.
  std::minstd_rand random(7);
  std::deque<std::vector<int32_t>> reports(road.report_delay);
  int key_frames = 0, arrived = 0, delivered = 0;

  for (int i = 0; i < road.pictures; ++i) {
    sender.Set(kAvcSetSyncInterval, road.sync_interval);
    // Picture 0 is never lost, and it is confirmed at once whatever the delay. Otherwise the
    // pictures coded before its report came would be key frames as well, and the count of one at
    // the end would fail.
    sender.Confirm(i == 1 ? std::vector{0} : reports.front());
    reports.pop_front();
    reports.emplace_back();
    // With drop_every 5 this drops pictures 2, 7, 12 and so on. A dropped picture comes out empty
    // but still uses up its number, which is why frame.number stays equal to i.
    const bool drop = road.drop_every && i % road.drop_every == 2;
    sender.Set(kAvcSetDropRequest, drop);
    const Frame frame = sender.Next();
    ASSERT_EQ(frame.number, i);
    ASSERT_EQ(frame.bytes.empty(), drop);
    if (drop) continue;
    key_frames += frame.key;
    // This must come before the loss is drawn: the lossless decoder needs the lost pictures too,
    // or its own references would be wrong.
    const auto truth = lossless.Decode(frame.bytes);
    ASSERT_TRUE(truth) << i;
    ASSERT_EQ(pictures::ReadNumber(*truth), i);
    if (i > 0 && static_cast<int>(random() % 100) < road.loss_percent) continue;

    ++arrived;
    if (const auto picture = receiver.Decode(frame)) {
      ASSERT_TRUE(picture == truth) << i;
      ++delivered;
      // Just the pictures that the receiver decoded are reported, not those that arrived and were
      // refused, so the sender doesn't predict from something the receiver lacks.
      reports.back().push_back(i);
    }
  }
  EXPECT_EQ(key_frames, 1);
  EXPECT_GE(delivered, arrived * road.least_share_delivered) << " of " << arrived;
}

// A sync interval of 1 goes with a share of 1: whatever arrives must be decodable. Longer
// intervals accept that a loss also costs some pictures after it. "Wrap" starts 40 below 65536, so
// the 16-bit frame_num passes through 0 early in the run.
INSTANTIATE_TEST_SUITE_P(
    Roads, LossTest,
    ::testing::Values(Road{"AlwaysSync", 1500, 1, 10, 3, 1}, Road{"RareSync", 600, 6, 10, 3, 0.75},
                      Road{"Drops", 400, 1, 10, 3, 1, 5}, Road{"Wrap", 300, 2, 10, 3, 0.85, 0, 65536 - 40},
                      Road{"HeavyLoss", 500, 3, 30, 6, 0.5}, Road{"LongDelay", 500, 2, 10, 12, 0.85},
                      Road{"VeryLongDelay", 500, 1, 5, 26, 1}),
    [](const auto& info) { return info.param.name; });

// Both encoders code the same 45 pictures with the same settings, so the difference in QP at
// picture 45 comes from the new bitrate alone. Six QP steps double the quantizer step, so about 5
// is a fitting answer to half the bitrate.
TEST_F(AvcEncoderTest, FollowsANewBitrateAtOnce) {
  const auto footage = pictures::Footage::Short(320, 240);
  CoreSender changed(StreamConfig(kUsageBroadcast, 320, 240));
  CoreSender steady(changed.config);
  for (CoreSender* sender : {&changed, &steady}) {
    sender->Set(kAvcSetKeyFrameInterval, 1000);
    sender->Set(kAvcSetBitrate, 500);
    for (int i = 0; i < 45; ++i) sender->Encode(footage[i]);
  }
  changed.Set(kAvcSetBitrate, 250);
  changed.Encode(footage[45]);
  steady.Encode(footage[45]);
  EXPECT_NEAR(changed.Get(kAvcQp) - steady.Get(kAvcQp), 5, 1);

  // Codes four seconds and measures the last two, when the rate has settled: 62500 bytes * 8 /
  // 2000 ms is 250 kbit/s. `next` lives on between calls, so the second measurement continues the
  // footage at picture 106.
  auto measure_kbps = [&, next = 46](int frame_rate) mutable {
    size_t bytes = 0;
    for (int i = 0; i < 4 * frame_rate; ++i) {
      const size_t size = changed.Encode(footage[next++]).bytes.size();
      if (i >= 2 * frame_rate) bytes += size;
    }
    return bytes * 8 / 2000.0;
  };
  EXPECT_NEAR(measure_kbps(15), 250, 37);
  changed.Set(kAvcSetFrameRate, 10);
  changed.Set(kAvcSetKeyFrameInterval, 1000);
  EXPECT_NEAR(measure_kbps(10), 250, 37);
}

// Noise hardly compresses, so at 20 kbit/s a coded picture overdraws the buffer and the next must
// be dropped. The substring leaves open how the first few pictures go.
TEST_F(AvcEncoderTest, DropsEverySecondPictureWhileTheBufferIsStarved) {
  CoreSender sender(StreamConfig(kUsageFeedback, 160, 96));
  sender.Set(kAvcSetBitrate, 20);
  std::string coded;
  for (int i = 0; i < 12; ++i) {
    coded += sender.Encode(pictures::Noise(160, 96, i)).bytes.empty() ? '-' : 'x';
    sender.Confirm({i});
  }
  EXPECT_THAT(coded, ::testing::HasSubstr("x-x-x-x-"));
}

TEST_F(AvcEncoderTest, KeyFramesOfEachUsage) {
  struct Case {
    AvcUsage usage;
    int interval;
    int slice_type;
  };
  for (const Case& c : {Case{kUsageLowStream, 6, kNalSlice}, Case{kUsageSmallP, 12, kNalIdrSlice},
                        Case{kUsageBroadcast, 30, kNalIdrSlice}}) {
    CoreSender sender(StreamConfig(c.usage, 96, 64));
    if (c.usage == kUsageLowStream) sender.Set(kAvcSetKeyFrameInterval, 6);
    EXPECT_EQ(sender.Set(kAvcSetSyncInterval, 1), -1);
    Receiver receiver;
    for (int i = 0; i < 40; ++i) {
      const Frame frame = sender.Next();
      ASSERT_EQ(frame.key, i % c.interval == 0) << c.usage << " " << i;
      EXPECT_EQ(NalTypes(frame.bytes).back(), frame.key ? c.slice_type : kNalSlice);
      // For small P pictures without references between them, the source is the last IDR picture:
      // 17 predicts from 12. The other usages predict from the picture just before.
      if (!frame.key) EXPECT_EQ(PredictsFrom(frame), c.usage == kUsageSmallP ? i - i % 12 : i - 1);
      EXPECT_EQ(pictures::ReadNumber(receiver.Decode(frame).value()), i);
    }
  }
}

TEST_F(AvcEncoderTest, SmallPPicturesLieBetweenReferencesThatPredictFromTheIdrPicture) {
  CoreSender sender(StreamConfig(kUsageSmallP, 96, 64));
  AvcParameters parameters;
  parameters.x264.i_width = 96;
  parameters.x264.i_height = 64;
  AVCEncoder_Config_Common_Param(&parameters, &sender.config);
  // CoreSender's own opening leaves this count at 0, so the stream is opened again with parameters
  // made by hand, the size first.
  ASSERT_EQ(ParseAvcParameter(&parameters, "numsmallp", "2"), 0);
  ASSERT_EQ(AVCEncoder_Open(&sender.handle, parameters), 0);

  StockDecoder decoder("h264");
  for (int i = 0; i < 12; ++i) {
    const Frame frame = sender.Next();
    const Slice_264& slice = Parse(frame);
    EXPECT_EQ(slice.long_term_reference_flag, i == 0);
    EXPECT_EQ(slice.is_reference, i % 3 == 0);
    EXPECT_EQ(slice.sps.log2_max_pic_order_cnt_lsb, 16u);
    // With two small P pictures between references, 3 predicts from 0, while 4 and 5 predict from
    // 3.
    if (i > 0) EXPECT_EQ(PredictsFrom(frame), i % 3 == 0 ? 0 : i - i % 3);
    EXPECT_EQ(pictures::ReadNumber(decoder.Decode(frame.bytes).value()), i);
  }
}

TEST_F(AvcEncoderTest, StaysDecodableThroughEveryComplexityAndANewSpsId) {
  for (AvcUsage usage : {kUsageBroadcast, AvcUsage{}}) {
    CoreSender sender(StreamConfig(usage, 160, 96));
    StockDecoder decoder("h264");
    for (int i = 0; i < 21; ++i) {
      // The level runs from 6 at picture 0, which changes nothing, through 5 down to 0 at picture
      // 18.
      if (i % 3 == 0) sender.Set(kAvcSetComplexity, 6 - i / 3);
      if (i == 7) sender.Set(kAvcSetSpsId, 40);
      const Frame frame = sender.Next();
      EXPECT_GT(pictures::Psnr(pictures::MovingBox(160, 96, i), decoder.Decode(frame.bytes).value()), 28)
          << i;
      // H.264 allows SPS ids up to 31, so the 40 that was asked for becomes 31.
      EXPECT_EQ(Parse(frame).sps.seq_parameter_set_id, i < 7 ? 0u : 31u);
    }
    // Level 0 turns CABAC off, so the last picture shows that a level set in mid-stream reaches
    // the PPS.
    EXPECT_FALSE(parser_.slice().pps.entropy_coding_mode_flag);
  }
}

TEST_F(AvcEncoderTest, EachWidthKeepsItsSpsId) {
  CoreSender sender(StreamConfig(kUsageFeedback, 32, 32));
  const auto id_at = [&](int width) {
    AVCEncoder_Init_Resize(&sender.handle, &sender.config, width, 32);
    return Parse(sender.Next()).sps.seq_parameter_set_id;
  };
  // Widths 34 to 62 get ids 1 to 15 after the 0 of width 32. The next new width, 100, starts again
  // at 0, and 38 finds its 3 because sender.config is passed along at each reopening.
  for (uint32_t i = 1; i < 16; ++i) EXPECT_EQ(id_at(32 + 2 * i), i);
  EXPECT_EQ(id_at(100), 0u);
  EXPECT_EQ(id_at(38), 3u);
}

TEST_F(AvcEncoderTest, DenoisesOnlySmallPictures) {
  const auto size_of_grain = [](int height, bool denoise) {
    config_t config = StreamConfig(kUsageBroadcast, 320, height);
    config.pre_denoise = denoise;
    // With QP pinned to 15 rate control can't even out the sizes, so a smaller picture means that
    // grain was removed. The samples stay between 100 and 107, faint enough to count as grain.
    config.min_qp = config.max_qp = 15;
    pictures::Picture grain = pictures::Noise(320, height, 1);
    for (uint8_t& sample : grain.bytes) sample = 100 + sample % 8;
    return CoreSender(config).Encode(grain).bytes.size();
  };
  EXPECT_LT(size_of_grain(180, true), size_of_grain(180, false) * 0.8);
  EXPECT_EQ(size_of_grain(182, true), size_of_grain(182, false));
}

TEST_F(AvcEncoderTest, RefusesWhatItCannotDo) {
  // An odd width doesn't fit 4:2:0 chroma, so nothing is opened.
  EXPECT_FALSE(CoreSender(StreamConfig(kUsageFeedback, 65, 48)).handle);
  EXPECT_EQ(AVCEncoder_SetParameters(nullptr, kAvcSetBitrate, 1), -1);
  CoreSender sender(StreamConfig(kUsageFeedback, 64, 48));
  for (int count : {-1, 33}) {
    const PictureFeedback feedback = {.count = count};
    EXPECT_EQ(AVCEncoder_SetParameters(sender.handle.get(), kAvcSetFeedback, 0, &feedback), -1);
  }
  EXPECT_EQ(sender.Get(8209), -1);
  EXPECT_EQ(sender.Set(9999, 0), 0);
  // Senseless values for bitrate and frame rate must still leave an encoder that codes the next
  // picture.
  sender.Set(kAvcSetBitrate, -5);
  sender.Set(kAvcSetCurrentFrameRate, 0);
  EXPECT_FALSE(sender.Next().bytes.empty());
}

}  // namespace
}  // namespace VoctaRTC::h264_testing
