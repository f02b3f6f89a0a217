/*
 * Tests the receiver with RTP packets written in hex, the payload registry directly, and the
 * receive statistics on a fake clock. The receiver tests send packets through a ReceivingEnd and
 * compare the payloads or events that come out. The statistics tests feed numbers and timestamps
 * of a single SSRC, so the expected reports follow from the gaps and the clock's steps.
 */
#include <gmock/gmock.h>

#include "modules/rtp_rtcp/receiver/receive_statistics.h"
#include "testing/transport/rtp_ends.h"

namespace VoctaRTC::test {
namespace {

using testing::ElementsAre;

// The rows cover payload headers, padding counted by the last byte, and truncated payloads that
// must be refused. In H.264, 7c85 aa is the first fragment of a NAL unit of type 5: version 10
// rebuilds the unit's header as (7c & e0) | 05 = 65, while version 9 only drops the first byte.
TEST(RtpReceiver, UnpacksEachFormat) {
  const struct {
    const char* first_bytes;
    int version;
    const char* payload;
    const char* data;  // null: refused
    FrameType type = kVideoFrameDelta;
    bool first = false;
  } cases[] = {{"8060", 0, "01 aabb", "aabb", kVideoFrameKey},
               {"a060", 0, "02 aa 0002", "aa", kVideoFrameDelta, true},
               {"a060", 0, "000003", "", kFrameEmpty},
               {"806b", 9, "7c85 aa", "85aa"},
               {"806b", 10, "7c85 aa", "65aa", kVideoFrameKey, true},
               {"806b", 10, "7c07 aa", "aa"},
               {"806b", 10, "06 aa", "06aa", kVideoFrameKey, true},
               {"806b", 10, "18 000141 000168", "18000141000168", kVideoFrameDelta, true},
               {"806b", 10, "18 000141 000268", nullptr},
               {"806b", 10, "7c", nullptr},
               {"8064", 0, "18 00", "00"},
               {"8064", 0, "19 00", nullptr},
               {"8064", 0, "908080", nullptr},
               {"8064", 0, "90808080", nullptr},
               {"8064", 0, "10 000000000000000000", nullptr},
               {"8005", 0, "01 aa", nullptr}};
  for (const auto& row : cases) {
    SCOPED_TRACE(row.payload);
    ReceivingEnd end;
    const Bytes packet = FromHex(row.first_bytes + std::string("0001 00000000 11223344") + row.payload);
    ASSERT_EQ(end.Receive(packet, row.version), row.data != nullptr);
    if (!row.data) continue;
    ASSERT_THAT(end.output.payloads, ElementsAre(FromHex(row.data)));
    EXPECT_EQ(end.output.headers[0].frame_type, row.type);
    EXPECT_EQ(end.output.headers[0].video.is_first_packet, row.first);
  }
}

// Writes the callbacks into one text, so that a step checks their order too.
struct EventLog : RtpFeedback {
  int32_t OnInitializeDecoder(int32_t, int8_t, const char* name, int32_t, uint8_t, uint32_t) override {
    text += std::string(name) + " ";
    return 0;
  }
  void OnIncomingSSRCChanged(int32_t, uint32_t ssrc) override { text += "ssrc" + std::to_string(ssrc) + " "; }
  void OnIncomingCSRCChanged(int32_t, uint32_t csrc, bool added) override {
    text += (added ? "+" : "-") + std::to_string(csrc) + " ";
  }
  void ResetStatistics(uint32_t ssrc) override { text += "reset" + std::to_string(ssrc) + " "; }

  std::string text;
};

// A new SSRC resets the old one's statistics, and a CSRC is reported once when it appears. The
// first packet of type 116 names 116 again inside and changes nothing; in the second, the inner 60
// is type 96, so the codec goes back to I420.
TEST(RtpReceiver, ReportsChangesOfTheStream) {
  // Has to outlive the ReceivingEnd, whose destruction still reports the last CSRC as gone.
  EventLog log;
  {
    ReceivingEnd end(&log);
    end.receiver->RegisterReceivePayload("red", 116, 90000, 0, 0);
    const std::pair<const char*, const char*> steps[] = {
        {"8060 0001 00000000 00000001 00aa", "reset0 ssrc1 I420 reset1 "},
        {"8060 0002 00000000 00000001 00aa", ""},
        {"8060 0001 00000000 00000002 00aa", "reset1 ssrc2 I420 "},
        {"8164 0002 00000000 00000002 00000007 00aa", "VP8 reset2 +7 "},
        {"8264 0003 00000000 00000002 00000007 00000000 00aa", "+0 "},
        {"8074 0004 00000000 00000002 74aa", ""},
        {"8174 0005 00000e10 00000002 00000008 60aa", "I420 reset2 +8 -7 "}};
    for (const auto& [packet, events] : steps) {
      end.Receive(FromHex(packet));
      EXPECT_EQ(std::exchange(log.text, ""), events) << packet;
    }
    EXPECT_EQ(end.receiver->Timestamp(), 3600u);
  }
  EXPECT_EQ(log.text, "-8 ");
}

TEST(RTPPayloadRegistry, KeepsVideoTypesAndMovesAudioCodecs) {
  RTPPayloadRegistry video(0, RTPPayloadStrategy::CreateStrategy(false));
  EXPECT_EQ(video.RegisterReceivePayload("VP8", 72, 90000, 0, 0, nullptr), -1);
  // The second name meets a type that is taken: the call succeeds, yet type 100 stays VP8, as the
  // lookups below show.
  for (const char* name : {"VP8", "H264"})
    EXPECT_EQ(video.RegisterReceivePayload(name, 100, 90000, 0, 0, nullptr), 0);
  video.RegisterReceivePayload("ULPFEC", 117, 90000, 0, 0, nullptr);
  EXPECT_EQ(video.ulpfec_payload_type(), 117);
  int8_t type;
  EXPECT_EQ(video.ReceivePayloadType("H264", 90000, 0, 0, &type), -1);
  ASSERT_EQ(video.ReceivePayloadType("vp8", 90000, 0, 0, &type), 0);
  EXPECT_EQ(type, 100);

  RTPPayloadRegistry audio(0, RTPPayloadStrategy::CreateStrategy(true));
  // The codec moves from 96 to 97, so 96 is unknown afterwards. The refused change to 8000 Hz
  // leaves 16000 in place.
  for (const int8_t each : {96, 97}) audio.RegisterReceivePayload("L16", each, 16000, 1, 0, nullptr);
  EXPECT_EQ(audio.RegisterReceivePayload("L16", 97, 8000, 1, 0, nullptr), -1);
  EXPECT_EQ(audio.GetPayloadTypeFrequency(96), -1);
  EXPECT_EQ(audio.GetPayloadTypeFrequency(97), 16000);
}

class ReceiveStatisticsTest : public testing::Test {
 protected:
  static RTPHeader Header(uint16_t number, uint32_t timestamp) {
    return {.sequence_number = number, .timestamp = timestamp, .ssrc = 1, .payload_type_frequency = 90000};
  }
  void Receive(uint16_t number, uint32_t timestamp = 0) {
    all_->IncomingPacket(Header(number, timestamp), 100, false);
  }
  StreamStatistician& stream() { return *all_->GetStatistician(1); }
  StreamStatistician::Statistics Report() {
    StreamStatistician::Statistics statistics;
    EXPECT_TRUE(stream().GetStatistics(&statistics, true));
    return statistics;
  }

  FakeClock clock_;
  const std::unique_ptr<ReceiveStatistics> all_ = ReceiveStatistics::Create(&clock_);
};

TEST_F(ReceiveStatisticsTest, CountsLossAndWraps) {
  for (uint16_t number = 100; number <= 109; ++number) {
    if (number != 105) Receive(number);
  }
  // One packet of 10 is lost, and 255 / 10 = 25.
  EXPECT_EQ(Report().fraction_lost, 25);
  Receive(112);
  EXPECT_EQ(Report().cumulative_lost, 3u);
  // 102 is only 10 behind the highest number, 112. 52 is 60 behind, beyond the threshold of 50,
  // and is taken for a restart.
  EXPECT_FALSE(stream().IsPacketInOrder(102));
  EXPECT_TRUE(stream().IsPacketInOrder(52));

  stream().ResetStatistics();
  for (const uint16_t number : {65535, 0}) Receive(number);
  EXPECT_EQ(Report().extended_highest_sequence_number, 65536u);
  clock_.Advance(7999);
  EXPECT_EQ(all_->GetActiveStatisticians().size(), 1u);
  clock_.Advance(1);
  EXPECT_EQ(all_->GetActiveStatisticians().size(), 0u);
}

TEST_F(ReceiveStatisticsTest, CountsLossFromNumberZeroAndAcrossAWrap) {
  // Each batch spans 4 numbers and lacks one. From 65530, the second batch is 65534, 65535 and 1,
  // with 0 missing.
  for (const uint16_t first : {0, 65530}) {
    for (const int offset : {0, 1, 3}) Receive(first + offset);
    EXPECT_EQ(Report().fraction_lost, 255 / 4) << first;
    for (const int offset : {4, 5, 7}) Receive(first + offset);
    EXPECT_EQ(Report().fraction_lost, 255 / 4) << first;
    stream().ResetStatistics();
  }
}

TEST_F(ReceiveStatisticsTest, MeasuresJitter) {
  for (uint16_t number = 0; number < 200; ++number) {
    Receive(number, 1'000'000 + number * 3600);
    // Timestamps advance by 40 ms but arrivals by 50 and 30 in turn, so each is 10 ms or 900 ticks
    // off, where the jitter settles.
    clock_.Advance(number % 2 ? 30 : 50);
  }
  // A timestamp that jumps by over 80 seconds must not count as jitter.
  Receive(200, 9'000'000);
  EXPECT_NEAR(Report().jitter, 900, 2);
}

TEST_F(ReceiveStatisticsTest, TellsARetransmissionByItsLateness) {
  for (const uint16_t number : {1, 3}) Receive(number, 9000);
  RTPHeader old = Header(2, 9000);
  // The old packet shares its neighbours' timestamp, so the clock's advance is its lateness: 31 ms
  // still pass as reordering, 32 do not.
  clock_.Advance(31);
  EXPECT_FALSE(stream().IsRetransmitOfOldPacket(old, 90));
  clock_.Advance(1);
  EXPECT_TRUE(stream().IsRetransmitOfOldPacket(old, 90));
  old.payload_type_frequency = 0;
  EXPECT_FALSE(stream().IsRetransmitOfOldPacket(old, 90));
}

}  // namespace
}  // namespace VoctaRTC::test
