#include "modules/rtp_rtcp/packet_fec/fec_decoder.h"

#include <gmock/gmock.h>
#include <pthread.h>

#include <future>
#include <random>

#include "testing/transport/transport_tools.h"

namespace VoctaRTC::test {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::IsEmpty;

// The stream: frames of 5000 bytes in 4 + 2 packets, each 40 ms. The test does the thread's work, and answers
// for the video decoder.
class FecDecoderTest : public testing::Test, public FecFrameReceiver {
 protected:
  FecDecoderTest() {
    decoder_.StopDecodeThread();
    decoder_.RegisterDecodeCallBack(this);
  }

  int32_t OnReceivedPayloadData(uint32_t uid, std::span<const uint8_t> frame, const VrtcRTPHeader& header,
                                int low_stream) override {
    EXPECT_EQ(uid, 9u);
    EXPECT_TRUE(std::ranges::equal(frame, padded_));
    delivered_.push_back((header.header.timestamp - first_timestamp_) / 3600);
    last_header_ = header;
    decoder_.OnDecodingResult(delivered_.back() == 0, verdict_);
    return 0;
  }

  Packets Frame(uint32_t number) const {
    Packets packets = EvpPackets(
        std::span(padded_).first(5000),
        {number, first_timestamp_ + number * 3600, 1, static_cast<uint16_t>(first_number_ + 6 * number)}, 2);
    for (Bytes& packet : packets) packet[1] = payload_type_;
    return packets;
  }
  // Bit i of `lost` stands for packet i.
  void Send(uint32_t number, unsigned lost = 0) {
    for (const Bytes& packet : Frame(number)) {
      if (!(lost >> packet[18] & 1)) decoder_.Decode(packet, number == 0);
    }
    Pass(0);
  }
  void Pass(int ms) {
    clock_.Advance(ms);
    while (decoder_.ProcessDecode()) continue;
  }
  void Stream(uint32_t first, uint32_t last, int interval_ms = 40) {
    for (uint32_t number = first; number <= last; ++number) {
      Send(number);
      Pass(interval_ms);
    }
  }

  static Bytes Padded() {
    Bytes frame = CountingFrame(5000);
    frame.resize(5004);
    return frame;
  }

  FakeClock clock_;
  DatagramLog reports_;
  const Bytes padded_ = Padded();
  uint32_t first_timestamp_ = 0;
  uint16_t first_number_ = 1000;
  uint8_t payload_type_ = kEvpVp8PayloadType;
  int verdict_ = 0;
  std::vector<uint32_t> delivered_;
  VrtcRTPHeader last_header_;
  FecDecoder decoder_{9};
};

TEST_F(FecDecoderTest, AnyFourOfSixPacketsRebuildAFrame) {
  std::mt19937 random(1);
  Packets packets = Frame(0);
  for (unsigned choice = 0; choice < 64; ++choice) {
    decoder_.FEC_ResetStatus();
    delivered_.clear();
    std::ranges::shuffle(packets, random);
    for (const Bytes& packet : packets) {
      if (choice >> packet[18] & 1) decoder_.Decode(packet, false);
    }
    Pass(40);
    EXPECT_EQ(delivered_.size(), std::popcount(choice) >= 4) << choice;
  }
}

TEST_F(FecDecoderTest, ItsThreadSkipsAGapWithoutAnotherPacket) {
  struct Receiver : FecFrameReceiver {
    int32_t OnReceivedPayloadData(uint32_t, std::span<const uint8_t> frame, const VrtcRTPHeader&,
                                  int) override {
      char name[32];
      pthread_getname_np(pthread_self(), name, sizeof name);
      delivery.set_value({name, Copy(frame)});
      return 0;
    }
    std::promise<std::pair<std::string, Bytes>> delivery;
  } receiver;
  auto delivery = receiver.delivery.get_future();
  FecDecoder decoder(9);
  decoder.RegisterDecodeCallBack(&receiver);
  for (const int index : {5, 0, 4, 2}) EXPECT_EQ(decoder.Decode(Frame(3)[index], false), 0);
  clock_.Advance(31);
  ASSERT_EQ(delivery.wait_for(std::chrono::minutes(1)), std::future_status::ready);
  EXPECT_THAT(delivery.get(), testing::Pair(testing::StartsWith("videoDecodeThre"), padded_));
}

TEST_F(FecDecoderTest, ReportsWhichFramesWereDecoded) {
  Stream(0, 2);
  Send(3, 0b111);
  Pass(40);
  Send(4);
  Pass(30);
  EXPECT_THAT(delivered_, ElementsAre(0, 1, 2));
  Pass(1);
  Send(5);
  verdict_ = -1;
  Send(6);
  std::vector<std::string> expected(6, "aaaa080600010000000080");
  expected.insert(expected.end(),
                  {"aaaa0806000100000001c0", "aaaa0806000100000002e0", "aaaa08070002000000037800",
                   "aaaa0806000100000005dc", "aaaa08060001000000066e"});
  EXPECT_THAT(reports_.Of(kGoodBadPictureMessage), ElementsAreArray(expected));
}

TEST_F(FecDecoderTest, WaitsNoMoreForGapsUntilAFrameComesInOrder) {
  Send(0);
  Send(2);
  Pass(31);
  Send(4);
  Send(5);
  Send(7);
  EXPECT_THAT(delivered_, ElementsAre(0, 2, 4, 5));
}

TEST_F(FecDecoderTest, ReportsACleanNetwork) {
  Stream(0, 15);
  EXPECT_THAT(reports_.Of(kNetworkReportMessage),
              ElementsAre("aaaa84120011df0b00000d0000000e8000000080000000"));
}

TEST_F(FecDecoderTest, ReportsLossThatParityMadeUpFor) {
  for (uint32_t number = 0; number <= 15; ++number) {
    Send(number, number % 5 == 2 ? 0b110 : 0);
    Pass(40);
  }
  EXPECT_THAT(reports_.Of(kNetworkReportMessage),
              ElementsAre("aaaa84120010ad0b08880d0202030e8000000080000000"));
  EXPECT_EQ(delivered_.size(), 16u);
  EXPECT_EQ(decoder_.loss_after_fec(), 0);
}

TEST_F(FecDecoderTest, MeasuresLossThatRemains) {
  Stream(0, 4);
  Send(5, 0b111);
  Stream(6, 16);
  EXPECT_DOUBLE_EQ(decoder_.loss_after_fec(), 3.0 / 90 * 3 / 8);
}

TEST_F(FecDecoderTest, ReportsLossThatLetsNoFrameThrough) {
  for (uint32_t number = 0; number <= 16; ++number) {
    Send(number, 0b001110);
    Pass(40);
  }
  const Bytes datagram = FromHex(reports_.Of(kNetworkReportMessage).at(0));
  const NetworkReport report = NetworkReport::Read(std::span(datagram).last<NetworkReport::kSize>());
  EXPECT_NEAR(report.loss, 0.5, 0.01);
}

TEST_F(FecDecoderTest, ReportsAGrowingDelay) {
  Stream(0, 15, 44);
  EXPECT_THAT(reports_.Of(kNetworkReportMessage),
              ElementsAre("aaaa841200103e0b00000d0000000e7ffffff67fffffcb"));
}

// The parameter is the first sequence number: the wrap falls at each place of a frame, around a report.
class FecDecoderWrapTest : public FecDecoderTest, public testing::WithParamInterface<int> {};
INSTANTIATE_TEST_SUITE_P(, FecDecoderWrapTest, testing::Range(65344, 65362));

TEST_P(FecDecoderWrapTest, SeesNeitherLossNorDelay) {
  first_number_ = GetParam();
  first_timestamp_ = -3600;
  Stream(0, 80);
  const std::vector<std::string> reports = reports_.Of(kNetworkReportMessage);
  EXPECT_GE(reports.size(), 3u);
  for (const std::string& hex : reports) {
    const Bytes datagram = FromHex(hex);
    const NetworkReport report = NetworkReport::Read(std::span(datagram).last<NetworkReport::kSize>());
    EXPECT_EQ(report.loss, 0) << hex;
    EXPECT_EQ(report.delay_trend_ms, 0) << hex;
  }
}

TEST_F(FecDecoderTest, HoldsFramesForTheVideoDelay) {
  EXPECT_EQ(decoder_.SetVideoDelay(-1), -1);
  decoder_.SetVideoDelay(200);
  for (uint32_t number = 0; number <= 4; ++number) Send(number);
  Pass(150);
  EXPECT_THAT(delivered_, IsEmpty());
  Pass(1);
  EXPECT_THAT(delivered_, ElementsAre(0));
  Send(5);
  EXPECT_THAT(delivered_, ElementsAre(0, 1));
}

TEST_F(FecDecoderTest, DescribesH264AndKeepsQuietAboutItsLowStream) {
  payload_type_ = kEvpH264PayloadType | 3;
  decoder_.ResetBwEst(5);
  Stream(0, 20);
  EXPECT_EQ(last_header_.header.payload_type, 107);
  EXPECT_EQ(last_header_.header.extension.rotation, 3);
  EXPECT_EQ(last_header_.video.codec, kRtpVideoH264);
  EXPECT_EQ(last_header_.video.codec_header.h264.frame_number, 20u);
  EXPECT_EQ(last_header_.arrival_time_ms, clock_.TimeInMilliseconds() - 40);
  decoder_.send_intra_request();
  EXPECT_THAT(reports_.Of(kNetworkReportMessage), IsEmpty());
  EXPECT_THAT(reports_.Of(kGoodBadPictureMessage), IsEmpty());
  EXPECT_THAT(reports_.Of(kIntraRequestMessage), ElementsAre("aaaa030000"));
}

TEST_F(FecDecoderTest, BeginsAgainWithItsSenderOrAfterAStall) {
  Send(500);
  Pass(31);
  EXPECT_EQ(decoder_.Decode(Frame(150)[0], false), 0);
  EXPECT_EQ(decoder_.Decode(Frame(1)[0], false), -4);
  Send(400);
  Pass(31);
  Pass(5001);
  // The first packet ends the stall, and counts. What was missed may be needed.
  EXPECT_THAT(reports_.Of(kIntraRequestMessage), IsEmpty());
  Send(150, 0b110000);
  Pass(31);
  EXPECT_THAT(reports_.Of(kIntraRequestMessage), ElementsAre("aaaa030000"));
  EXPECT_EQ(decoder_.Decode(Frame(2000)[0], false), -1);
  EXPECT_EQ(reports_.Of(kGoodBadPictureMessage).back(), "aaaa08060001000007d000");
  EXPECT_THAT(delivered_, ElementsAre(500, 400, 150));
}

TEST_F(FecDecoderTest, HearsNoVerdictOnAFrameFromBeforeAReset) {
  Stream(0, 2);
  decoder_.ResetBwEst(1);
  const size_t reports = reports_.Of(kGoodBadPictureMessage).size();
  decoder_.OnDecodingResult(false, -1);
  EXPECT_EQ(reports_.Of(kGoodBadPictureMessage).size(), reports);
  Send(0);
  EXPECT_GT(reports_.Of(kGoodBadPictureMessage).size(), reports);
}

TEST_F(FecDecoderTest, BeginsAgainWithASenderThatHadJustBegun) {
  Stream(0, 9);
  EXPECT_EQ(decoder_.Decode(Frame(8)[0], false), 0);
  delivered_.clear();
  first_timestamp_ = 10 * 3600;
  EXPECT_EQ(decoder_.Decode(Frame(0)[0], true), -4);
  Stream(0, 2);
  EXPECT_THAT(delivered_, ElementsAre(0, 1, 2));
}

TEST_F(FecDecoderTest, AssemblesSixteenFramesAtMost) {
  for (uint32_t number = 0; number <= 16; ++number) Send(number, 0b111000);
  Send(1, 0b110111);
  Send(0, 0b110111);
  Pass(31);
  EXPECT_THAT(delivered_, ElementsAre(1));
}

TEST_F(FecDecoderTest, BeginsAnewWithAKeyFrameWhenTooManyFramesWait) {
  decoder_.RegisterDecodeCallBack(nullptr);
  for (uint32_t number = 0; number < 360; ++number) Send(number);
  EXPECT_THAT(reports_.Of(kIntraRequestMessage), IsEmpty());
  Send(360);
  Send(361);
  EXPECT_THAT(reports_.Of(kIntraRequestMessage), ElementsAre("aaaa030000"));
  decoder_.RegisterDecodeCallBack(this);
  Send(362);
  EXPECT_THAT(delivered_, ElementsAre(360, 361, 362));
}

TEST_F(FecDecoderTest, BeginsAnewWithAKeyFrameWhenTheDecoderStaysBehind) {
  // Frames come at their time, and each takes the decoder so long.
  uint32_t next = 0;
  const auto watch = [&](int seconds, int decode_ms) {
    for (int ms = 0; ms < seconds * 1000; ms += 10, clock_.Advance(10)) {
      if (ms % 40 == 0) {
        for (const Bytes& packet : Frame(next++)) decoder_.Decode(packet, false);
      }
      if (ms % decode_ms == 0) decoder_.ProcessDecode();
    }
  };
  watch(3, 20);
  // The machine sleeps while a frame waits, and a network that stood still brings much at once.
  for (const Bytes& packet : Frame(next++)) decoder_.Decode(packet, false);
  clock_.Advance(4000);
  while (next < 180) {
    for (const Bytes& packet : Frame(next++)) decoder_.Decode(packet, false);
  }
  watch(5, 20);
  EXPECT_EQ(delivered_.size(), next);
  EXPECT_THAT(reports_.Of(kIntraRequestMessage), IsEmpty());

  for (int i = 0; i < 10; ++i) {
    watch(3, 60);
    EXPECT_LE((next - delivered_.back()) * 40, 3500u);
  }
  EXPECT_THAT(reports_.Of(kIntraRequestMessage),
              testing::SizeIs(testing::AllOf(testing::Ge(2), testing::Le(4))));
}

TEST_F(FecDecoderTest, DropsBadPacketsAndGoesOn) {
  const Packets frame = Frame(0);
  decoder_.Decode(frame[0], false);
  for (const size_t size : {3, 19, 20, 1501}) {
    Bytes packet = frame[1];
    packet.resize(size);
    EXPECT_EQ(decoder_.Decode(packet, false), -1) << size;
  }
  for (const char* shape : {"020300", "808000", "040206", "000000", "c83701", "040101"}) {
    Bytes packet = frame[1];
    std::ranges::copy(FromHex(shape), &packet[16]);
    EXPECT_EQ(decoder_.Decode(packet, false), -1) << shape;
  }
  for (int i = 0; i < 3; ++i) EXPECT_EQ(decoder_.Decode(frame[0], false), 0);
  Send(0);
  decoder_.Decode(std::span(Frame(1)[0]).first(100), false);
  Send(1);
  Send(2);
  EXPECT_THAT(delivered_, ElementsAre(0, 2));
}

}  // namespace
}  // namespace VoctaRTC::test
