/*
 * Runs the hardware encoder and decoder on a simulated VideoToolbox, with software and stock
 * codecs as the measure. The pictures carry a number that can be read back after decoding, so a
 * test can tell which picture came out and not just that one did. The simulation can be told to
 * fail, drop or split the next piece of work. The clock is a fake one, and the encoder tests move
 * it on by a fixed interval with each picture offered.
 */
#include <gmock/gmock.h>

#include <array>

#include "modules/video_coding/codecs/h264/hardware/hardware_decoder.h"
#include "modules/video_coding/codecs/h264/hardware/hardware_encoder.h"
#include "modules/video_coding/codecs/h264/testing/streams.h"
#include "platform/living_objects.h"
#include "platform/simulated_video_toolbox.h"
#include "profile/device_profile.h"
#include "testing/pictures/footage.h"
#include "testing/pictures/patterns.h"
#include "testing/pictures/stock_codecs.h"
#include "testing/pictures/video_frames.h"

namespace VoctaRTC::h264_testing {
namespace {

namespace simulated = platform::video_toolbox;
using pictures::MovingBox;
using ::testing::ElementsAre;

// The fixture is also the encoder's callback and sorts the encoded frames by stream. The callbacks
// come on other threads, so a test calls Release before it reads streams_.
class HardwareEncoderTest : public ::testing::Test, public EncodedImageCallback {
 protected:
  HardwareEncoderTest() {
    const VideoCodec codec = CodecSettings(320, 180, 300);
    EXPECT_EQ(encoder_->InitEncode(&codec, 1, 1200), kCodecOk);
    encoder_->RegisterEncodeCompleteCallback(this);
  }
  ~HardwareEncoderTest() override {
    // The encoder has to be gone before the count, which then shows whether a pixel buffer has
    // leaked. The coding scheme is shared by all tests, so it goes back to single stream.
    encoder_.reset();
    BcManager::SetCodingScheme(kSingleStreamCoding);
    EXPECT_EQ(platform::living(platform::Kind::kPixelBuffer), 0);
  }

  int32_t Offer(const pictures::Picture& picture, VideoFrameType type = kDeltaFrame) {
    TickTime::AdvanceFakeClock(kIntervalMs);
    I420VideoFrame frame;
    pictures::ToFrame(picture, &frame);
    // The timestamp is the number of the offer, and OfferNext draws the same number into the
    // picture. That lets the tests compare ReadNumber with the timestamp.
    frame.set_timestamp(offered_++);
    const std::vector types = {type};
    return encoder_->Encode(frame, nullptr, &types);
  }
  int32_t OfferNext(VideoFrameType type = kDeltaFrame) { return Offer(MovingBox(320, 180, offered_), type); }

  // Begins anew.
  std::pair<int, int> LowStreamSizeOf(int width, int height) {
    const VideoCodec codec = CodecSettings(width, height, 300);
    encoder_->InitEncode(&codec, 1, 1200);
    BcManager::SetCodingScheme(kDualStreamCoding);
    Offer(MovingBox(width, height, 0));
    encoder_->Release();
    // at(0) is the first low stream frame since the fixture was made, so one call per test gives a
    // meaningful size.
    const pictures::Picture picture = Receiver().Decode(streams_[kLowStream].at(0)).value();
    return {picture.width, picture.height};
  }

  // Each stream has its own thread; Release waits for both.
  int32_t Encoded(EncodedImage& image, const CodecSpecificInfo*, const RTPFragmentationHeader* fragmentation,
                  uint32_t number, int32_t stream) override {
    streams_[stream].push_back(CopyFrame(image, *fragmentation, number, stream));
    return 0;
  }

  ScopedFakeClock clock_;
  std::vector<Frame> streams_[2];
  std::unique_ptr<VideoEncoder> encoder_ = H264HardwareEncoder::Create();
  int offered_ = 0;
};

TEST_F(HardwareEncoderTest, TheSoftwareDecoderShowsItsPictures) {
  for (int i = 0; i < 40; ++i) {
    // A sample in pieces has to be flattened before its units can be read.
    if (i == 3) simulated::splitNextSample();
    if (i == 20) simulated::dropNextFrame();
    // The key frame asked for at 5 also restarts the interval, so the next one comes 31 pictures
    // later, at 36.
    EXPECT_EQ(OfferNext(i == 5 ? kKeyFrame : kDeltaFrame), kCodecOk);
  }
  encoder_->Release();
  EncoderStats stats;
  encoder_->GetEncoderStatistics(&stats);
  // 40 pictures go in and 39 come out, as one is dropped at 20.
  EXPECT_THAT((std::array{stats.input_frames, stats.encoded_frames, stats.average_target_kbps}),
              ElementsAre(40, 39, 300));

  Receiver receiver;
  pictures::StockDecoder stock("h264");
  std::vector<uint32_t> key_frames;
  for (const Frame& frame : streams_[kMainStream]) {
    // A key frame is SPS, PPS and an IDR slice, and other frames are an SEI and a slice.
    EXPECT_EQ(NalTypes(frame.bytes), (frame.key ? std::vector{7, 8, 5} : std::vector{6, 1}));
    EXPECT_EQ(frame.fragmentation.fragments.size(), NalTypes(frame.bytes).size());
    if (frame.key) key_frames.push_back(frame.timestamp);
    const auto picture = receiver.Decode(frame);
    EXPECT_TRUE(picture == stock.Decode(frame.bytes));
    EXPECT_EQ(pictures::ReadNumber(picture.value()), frame.timestamp);
  }
  // 31 pictures of 66 ms are two seconds.
  EXPECT_THAT(key_frames, ElementsAre(0, 5, 36));
  EXPECT_THAT(streams_[kLowStream], ::testing::IsEmpty());
}

TEST_F(HardwareEncoderTest, FollowsItsBitrate) {
  const auto footage = pictures::Footage::Short(320, 180);
  Offer(footage[0]);
  encoder_->SetRates(500, 30);
  // The platform is given 95 percent of the 500 kbit/s.
  EXPECT_THAT(simulated::property(kVTCompressionPropertyKey_AverageBitRate), ElementsAre(475000));
  // The limit is in bytes over seconds: 213750 bytes in 2 seconds are 855000 bit/s, which is 1.8
  // times the average rate.
  EXPECT_THAT(simulated::property(kVTCompressionPropertyKey_DataRateLimits), ElementsAre(213750, 2));
  encoder_->SetMaxVideoBitrate(500, 100);
  while (offered_ < 60) Offer(footage[offered_]);
  encoder_->Release();

  size_t bytes = 0;
  // 30 pictures of 66 ms last about 2000 ms, and bits divided by milliseconds are kbit/s. The
  // expected 95 is again 95 percent, now of 100.
  for (const Frame& frame : std::span(streams_[kMainStream]).last(30)) bytes += frame.bytes.size();
  EXPECT_NEAR(bytes * 8 / 2000.0, 95, 25);
}

TEST_F(HardwareEncoderTest, TheLowStreamBeginsAnewWhenItComesBackOn) {
  for (int i = 0; i < 63; ++i) {
    // The low stream is on for pictures 0 to 44, off for 45 to 54 and on again from 55.
    BcManager::SetCodingScheme(i < 45 || i >= 55 ? kDualStreamCoding : kSingleStreamCoding);
    OfferNext(i == 20 ? kKeyFrame : kDeltaFrame);
  }
  encoder_->Release();

  Receiver receiver;
  std::vector<uint32_t> key_frames;
  int in_third_second = 0;
  for (const Frame& frame : streams_[kLowStream]) {
    const pictures::Picture picture = receiver.Decode(frame).value();
    EXPECT_EQ(std::pair(picture.width, picture.height), std::pair(192, 108));
    EXPECT_EQ(pictures::ReadNumber(picture), frame.timestamp);
    EXPECT_TRUE(frame.timestamp < 45 || frame.timestamp >= 55);
    if (frame.key) key_frames.push_back(frame.timestamp);
    // This counts the pictures 30 to 44, about one second.
    in_third_second += frame.timestamp / 15 == 2;
  }
  EXPECT_THAT(key_frames, ElementsAre(0, 21, 55));  // it had no picture 20
  // 5 of 15 pictures means that the low stream takes one in three. That is why the key frame asked
  // for at 20 comes at 21.
  EXPECT_EQ(in_third_second, 5);
  EXPECT_GT(streams_[kLowStream].back().timestamp, 55u);
}

TEST_F(HardwareEncoderTest, TheLowStreamKeepsThePicturesShape) {
  // Both sizes are twice as high as wide, so a tall picture isn't squeezed into the 192x108 of the
  // wide one.
  EXPECT_EQ(LowStreamSizeOf(400, 800), std::pair(80, 160));
}

TEST_F(HardwareEncoderTest, OneDeviceHasItsOwnLowStream) {
  vocta::profile::set(vocta::profile::kMagicId, 112);
  EXPECT_EQ(LowStreamSizeOf(320, 180), std::pair(320, 240));
  // The profile outlives the test, so it is emptied again for the tests that follow.
  vocta::profile::SetProfile("{}");
}

TEST_F(HardwareEncoderTest, AFailureCostsOnePicture) {
  // The first picture meets this failure before the encoder has worked once, and gives
  // kCodecUninitialized. The same failure later gives kCodecError.
  simulated::failNextCall(kVTParameterErr);
  EXPECT_EQ(OfferNext(), kCodecUninitialized);
  EXPECT_EQ(OfferNext(), kCodecOk);
  simulated::failNextCall(kVTParameterErr);
  EXPECT_EQ(OfferNext(), kCodecError);
  // A picture of another size than InitEncode was given is refused, and the next one of the right
  // size works again.
  EXPECT_EQ(Offer(MovingBox(160, 90, 0)), kCodecError);
  EXPECT_EQ(OfferNext(), kCodecOk);
  encoder_->Release();
  // Of the five offers the second and the fifth succeeded.
  EXPECT_EQ(streams_[kMainStream].size(), 2u);
  EXPECT_EQ(OfferNext(), kCodecUninitialized);
}

class HardwareDecoderTest : public ::testing::Test {
 protected:
  // The number on the picture that is delivered, or -1.
  int Show(Frame frame) {
    // The frame's own number serves as its time, so the time of a delivered picture tells which
    // frame it was taken from.
    frame.timestamp = frame.number;
    const auto picture = receiver_.Decode(frame);
    return picture ? pictures::ReadNumber(*picture).value() : -1;
  }

  ScopedFakeClock clock_;
  Receiver receiver_{H264HardwareDecoder::Create()};
};

TEST_F(HardwareDecoderTest, ShowsPicturesOfSeveralSlicesOneLateAndTheFirstTwice) {
  CoreSender sender(StreamConfig(kUsageBroadcast, 1280, 720));
  // An interval of 3 puts a second key frame among the five frames, and the count of sessions
  // below shows that it starts no new session.
  sender.Set(kAvcSetKeyFrameInterval, 3);
  sender.Set(kAvcSetBitrate, 1000);
  pictures::StockDecoder stock("h264");
  const int sessions = simulated::sessionsCreated();
  std::optional<pictures::Picture> previous;
  for (int i = 0; i < 5; ++i) {
    const Frame frame = sender.Next();
    const auto current = stock.Decode(frame.bytes);
    // Output runs one picture behind: frame 0 shows picture 0, frame 1 shows it again, and frame 2
    // shows picture 1.
    EXPECT_TRUE(receiver_.Decode(frame).value() == (i == 0 ? current : previous)) << i;
    previous = current;
  }
  EXPECT_EQ(simulated::sessionsCreated(), sessions + 1);
}

TEST_F(HardwareDecoderTest, ARefusedFrameCanBeOfferedAgain) {
  CoreSender sender(StreamConfig(kUsageBroadcast, 160, 96));
  const Frame frames[] = {sender.Next(), sender.Next(), sender.Next(), sender.Next(), sender.Next()};
  // A delta frame can't begin a stream, so it shows nothing.
  EXPECT_EQ(Show(frames[1]), -1);
  simulated::failNextCall(kVTParameterErr);  // no session
  EXPECT_EQ(Show(frames[0]), -1);
  EXPECT_EQ(Show(frames[0]), 0);
  // Frame 1 is still missing, so frame 2 is refused. When frame 1 comes, the output is one behind
  // and shows 0.
  EXPECT_EQ(Show(frames[2]), -1);
  EXPECT_EQ(Show(frames[1]), 0);
  simulated::failNextCall(kVTVideoDecoderBadDataErr);
  // After the platform's error the same frame is offered again and decodes, so the failure hasn't
  // used up its place in the order.
  EXPECT_EQ(receiver_.Feed(frames[2]), kCodecError);
  EXPECT_EQ(Show(frames[2]), 1);
  EXPECT_EQ(Show(frames[3]), 2);
  // The delivered picture has its own time, 2, and not that of frame 3, which pushed it out.
  EXPECT_EQ(receiver_.last_frame().timestamp(), 2u);

  receiver_.decoder->Reset();
  // Reset forgets the stream, so a delta frame is refused until a key frame comes, here one of
  // another size.
  EXPECT_EQ(Show(frames[4]), -1);
  EXPECT_EQ(Show(CoreSender(StreamConfig(kUsageBroadcast, 192, 96)).Next()), 0);
}

TEST_F(HardwareDecoderTest, BPicturesComeInTheirOrderWithRisingTimes) {
  pictures::StockEncoder encoder("libx264", 160, 96, 15, "refs=1 weightp=0 bf=1 b_strategy=0 sc_threshold=0");
  std::vector<std::pair<int, uint32_t>> shown;
  for (int i = 0; shown.size() < 6; ++i) {
    const Frame frame = {encoder.Encode(MovingBox(160, 96, i)), static_cast<uint32_t>(shown.size())};
    // The encoder holds pictures back to reorder them, so some calls give no bytes. The frames are
    // therefore numbered by what reached the decoder and not by `i`.
    if (frame.bytes.empty()) continue;
    const int number = Show(frame);
    shown.emplace_back(number, receiver_.last_frame().timestamp());
  }
  // Pairs of picture number and time. Picture 2 is coded ahead of the B picture 1 and arrives with
  // time 1, yet picture 1 is shown with time 1 and picture 2 with time 2.
  EXPECT_EQ(shown, (decltype(shown){{0, 0}, {0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}}));
}

TEST_F(HardwareDecoderTest, RefusesHugePicturesBeforeThePlatformSeesThem) {
  pictures::StockEncoder encoder("libx264", 4096, 2320, 15, "preset=ultrafast tune=zerolatency");
  const int sessions = simulated::sessionsCreated();
  EXPECT_EQ(receiver_.Feed({encoder.Encode(pictures::Picture(4096, 2320))}), kCodecError);
  // The count stays the same, so the refusal came before a session was made.
  EXPECT_EQ(simulated::sessionsCreated(), sessions);
}

TEST(BothH264Decoders, TakeOnlyEightBit420) {
  // A grey macroblock.
  const Bytes k420 = {0x00, 0x00, 0x00, 0x01, 0x67, 0x64, 0x00, 0x0A, 0xAC, 0xB4, 0xF6, 0x02, 0x20,
                      0x00, 0x00, 0x03, 0x00, 0x20, 0x00, 0x00, 0x06, 0x51, 0xE2, 0x44, 0xD4, 0x00,
                      0x00, 0x00, 0x01, 0x68, 0xEF, 0x0F, 0x2C, 0x8B, 0x00, 0x00, 0x01, 0x65, 0x88,
                      0x84, 0x04, 0xBF, 0xFE, 0xF7, 0xAD, 0xDF, 0x81, 0x36, 0x83};
  const Bytes k444 = {0x00, 0x00, 0x00, 0x01, 0x67, 0xF4, 0x00, 0x0A, 0x91, 0x96, 0x9E, 0xC0, 0x44, 0x00,
                      0x00, 0x03, 0x00, 0x04, 0x00, 0x00, 0x03, 0x00, 0xCA, 0x3C, 0x48, 0x9A, 0x80, 0x00,
                      0x00, 0x00, 0x01, 0x68, 0xEF, 0x0F, 0x11, 0x21, 0x10, 0x00, 0x00, 0x01, 0x65, 0x88,
                      0x84, 0x04, 0xBF, 0xFE, 0xF7, 0x84, 0x7E, 0x04, 0xDA, 0x0F, 0xFF};
  const Bytes kTenBit = {0x00, 0x00, 0x00, 0x01, 0x67, 0x6E, 0x00, 0x0A, 0xA6, 0xCB, 0x4F, 0x60, 0x22,
                         0x00, 0x00, 0x03, 0x00, 0x02, 0x00, 0x00, 0x03, 0x00, 0x65, 0x1E, 0x24, 0x4D,
                         0x40, 0x00, 0x00, 0x00, 0x01, 0x68, 0xEF, 0x0F, 0x2C, 0x8B, 0x00, 0x00, 0x01,
                         0x65, 0x88, 0x84, 0x05, 0xBF, 0xFE, 0xF7, 0xD3, 0x3F, 0xCC, 0xAD, 0x94, 0xB9};
  Receiver software;
  Receiver hardware(H264HardwareDecoder::Create());
  for (Receiver* receiver : {&software, &hardware}) {
    EXPECT_EQ(receiver->Feed({k444}), kCodecError);
    EXPECT_EQ(receiver->Feed({kTenBit}), kCodecError);
    // The good stream comes last, so this also shows that two refusals leave the decoder able to
    // work.
    EXPECT_TRUE(receiver->Decode({k420}));
  }
}

}  // namespace
}  // namespace VoctaRTC::h264_testing
