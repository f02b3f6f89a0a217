#include "modules/rtp_rtcp/sender/rtp_sender.h"

#include <gmock/gmock.h>

#include "testing/transport/rtp_ends.h"

namespace VoctaRTC::test {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

TEST(SSRCDatabase, LivesWhileItHasReferences) {
  EXPECT_EQ(SSRCDatabase::StaticInstance(SSRCDatabase::kAddRefNoCreate), nullptr);
  SSRCDatabase::Reference first = SSRCDatabase::GetSSRCDatabase();
  SSRCDatabase* const second = SSRCDatabase::StaticInstance(SSRCDatabase::kAddRefNoCreate);
  ASSERT_EQ(second, first.get());
  first.reset();
  EXPECT_NE(second->CreateSSRC(), 0u);
  SSRCDatabase::ReturnSSRCDatabase();
  EXPECT_EQ(SSRCDatabase::StaticInstance(SSRCDatabase::kAddRefNoCreate), nullptr);
}

class SenderTest : public testing::Test, public PacedSender::Callback {
 protected:
  explicit SenderTest(bool audio) : sender_(0, audio, &clock_, &transport_, nullptr, &pacer_) {
    sender_.SetSSRC(kSsrc);
    sender_.SetSequenceNumber(256);
  }
  bool TimeToSendPacket(uint32_t, uint16_t number, int64_t capture_time_ms) override {
    return sender_.TimeToSendPacket(number, capture_time_ms);
  }
  int32_t TimeToSendPadding(int32_t bytes) override { return sender_.TimeToSendPadding(bytes); }

  FakeClock clock_;
  RecordingTransport transport_;
  Packets& sent_ = transport_.packets;
  PacedSender pacer_{this, 2000, 1};
  RTPSender sender_;
};

class VideoSender : public SenderTest {
 protected:
  VideoSender() : SenderTest(false) {
    for (const auto& [name, type] : kVideoPayloads) sender_.RegisterPayload(name, type, 90000, 0, 0);
  }
  ~VideoSender() override { BcManager::Instance()->Reset(); }

  int32_t Send(int8_t payload_type, size_t size, int32_t stream = 0, const RTPVideoTypeHeader& header = {}) {
    const Bytes frame = CountingFrame(size);
    return sender_.SendOutgoingData({size > 0 ? kVideoFrameKey : kFrameEmpty, payload_type, 3600,
                                     clock_.TimeInMilliseconds(), frame, nullptr, &header, 7, stream});
  }
  std::string Start(size_t packet, size_t bytes) const {
    return Hex(std::span(sent_.at(packet)).first(bytes));
  }

  StandardMode mode_;
};

TEST_F(VideoSender, SendsEvpPacketsAtTheManagersLevel) {
  g_tv_fec = true;
  BcManager::Instance()->set_fec_ratio_level(2, false, 0);
  Send(kVp8, 2000);
  Send(kH264, 2000, 1);
  Send(kH264, 2000);
  std::string types;
  for (const Bytes& packet : sent_) types += Hex({&packet[1], 1});
  EXPECT_EQ(types, Hex("a42424 a828 a82828"));
  EXPECT_EQ(HeaderOf(sent_[5]).sequence_number, uint16_t(HeaderOf(sent_[2]).sequence_number + 1));
  EXPECT_NE(HeaderOf(sent_[3]).ssrc, HeaderOf(sent_[0]).ssrc);
  EXPECT_THAT(transport_.places[4], testing::FieldsAre(kVideoFrameKey, 7, 2, 1, 1));
  EXPECT_EQ(sender_.Packets(), 0u);
  EXPECT_EQ(Send(5, 10), -1);
}

TEST_F(VideoSender, PacesTheEvpPacketsThatItCanStore) {
  g_tv_fec = true;
  sender_.RegisterRtpHeaderExtension(kRtpExtensionAbsoluteSendTime, 3);
  sender_.SetPacedSenderStatus(true);
  Send(kVp8, 100);
  sender_.SetStorePacketsStatus(true, 100);
  Send(kVp8, 1363);
  Send(kVp8, 100);
  EXPECT_THAT(sent_, ElementsAre(SizeIs(121), SizeIs(1384)));
  pacer_.Process();
  EXPECT_EQ(Start(2, 22), Hex("80a4010200000e1011223344 00000007 01000000 0001"));
}

TEST_F(VideoSender, WritesVp8WithTheRotation) {
  sender_.RegisterRtpHeaderExtension(kRtpExtensionVideoRotation, 4);
  sender_.SetCVO(1);
  Send(kVp8, 3000, 0, {.vp8 = {.picture_id = 128}});
  EXPECT_THAT(sent_, ElementsAre(SizeIs(1024), SizeIs(1024), SizeIs(1024)));
  EXPECT_EQ(Start(0, 24), Hex("9064010000000e1011223344 bede000140010000 90808080"));
  EXPECT_EQ(Start(2, 24), Hex("90e4010200000e1011223344 bede000140010000 80808080"));
  EXPECT_THAT(transport_.places[1], testing::FieldsAre(kVideoFrameKey, 7, 3, 1, 0));
}

TEST_F(VideoSender, WritesH264InTheGenericFormat) {
  sender_.SetMaxPayloadLength(1013, 28);
  Send(kH264, 2500, 1);
  EXPECT_THAT(sent_, ElementsAre(SizeIs(13 + 834), SizeIs(13 + 834), SizeIs(13 + 832)));
  EXPECT_EQ(Start(0, 14), Hex("807f010000000e1011223344 03 00"));
  EXPECT_EQ(Start(2, 14), Hex("80ff010200000e1011223344 01 a2"));
  EXPECT_EQ(sender_.SequenceNumber(), 256);
  EXPECT_EQ(sender_.Bytes(), 2503u);
}

TEST_F(VideoSender, StampsAPacketWhenItLeaves) {
  sender_.RegisterRtpHeaderExtension(kRtpExtensionAbsoluteSendTime, 3);
  sender_.RegisterRtpHeaderExtension(kRtpExtensionTransmissionTimeOffset, 1);
  sender_.SetStorePacketsStatus(true, 10);
  sender_.SetPacedSenderStatus(true);
  Send(kGeneric, 1);
  clock_.Advance(500);
  pacer_.Process();
  EXPECT_THAT(sent_, ElementsAre(FromHex("90e0010000000e1011223344 bede0002 1200afc8 32920000 0300")));
}

TEST_F(VideoSender, ResendsAStoredPacketOnceAsRtx) {
  sender_.SetStorePacketsStatus(true, 2);
  sender_.SetRTXStatus(kRtxRetransmitted, true, 0xabcdef01);
  sender_.SetRtxPayloadType(98);
  Send(kGeneric, 2);
  Send(kGeneric, 3);
  Send(kVp8, 4, 0, {.vp8 = {.temporal_idx = 1}});
  sender_.SetPacedSenderStatus(true);
  sender_.OnReceivedNACK(std::vector<uint16_t>{256, 257, 258, 257}, 20);
  ASSERT_THAT(sent_, SizeIs(4));
  EXPECT_THAT(Hex(sent_[3]), testing::MatchesRegex("80e2....00000e10abcdef01010103000102"));

  ReceivingEnd end;
  end.registry.SetRtxStatus(true, 0xabcdef01);
  end.registry.SetRtxPayloadType(98);
  Bytes buffer(100);
  const auto restore = [&] {
    return Copy(end.registry.RestoreOriginalPacket(buffer, sent_[3], kSsrc, HeaderOf(sent_[3])));
  };
  EXPECT_THAT(restore(), IsEmpty());
  for (const int index : {0, 3}) end.registry.SetIncomingPayloadType(HeaderOf(sent_[index]));
  EXPECT_EQ(restore(), sent_[1]);
}

TEST_F(VideoSender, ResendsWithinItsBudget) {
  sender_.SetStorePacketsStatus(true, 100);
  sender_.SetTargetSendBitrate(100'000);
  std::vector<uint16_t> lost;
  for (uint16_t i = 0; i < 30; ++i) {
    Send(kGeneric, 987);
    lost.push_back(256 + i);
  }
  std::vector<size_t> resent;
  for (const int pause_ms : {0, 10, 10, 1000}) {
    sent_.clear();
    clock_.Advance(pause_ms);
    sender_.OnReceivedNACK(lost, 500);
    resent.push_back(sent_.size());
  }
  EXPECT_THAT(resent, ElementsAre(7, 7, 0, 7));
}

TEST_F(VideoSender, PadsUpToItsTargetAndBetweenFrames) {
  sender_.SetTargetSendBitrate(500'000);
  EXPECT_EQ(Send(kVp8, 0), 0);
  EXPECT_EQ(sender_.Bytes(), 9 * 224 + 64u);
  EXPECT_EQ(HeaderOf(sent_.back()).padding_length, 64);
  EXPECT_EQ(sender_.TimeToSendPadding(300), 0);
  Send(kVp8, 10);
  sent_.clear();
  EXPECT_EQ(sender_.TimeToSendPadding(300), 448);
  EXPECT_THAT(sent_, Each(SizeIs(12 + 224)));
}

TEST_F(VideoSender, ProtectsTheBaseLayerWithUlpfec) {
  sender_.SetGenericFECStatus(true, 116, 117);
  sender_.SetFecParameters({}, {.protection_factor = 128});
  sender_.ProcessBitrate();
  Send(kVp8, 2600, 0, {.vp8 = {.temporal_idx = 0}});
  Send(kVp8, 100, 0, {.vp8 = {.temporal_idx = 1}});
  std::string types;
  for (const Bytes& packet : sent_) types += Hex(Bytes{packet[1], packet[12]});
  EXPECT_EQ(types, Hex("7464 f464 7475 f464"));
  clock_.Advance(1000);
  sender_.ProcessBitrate();
  EXPECT_EQ(sender_.FecOverheadRate(), 8 * sent_[2].size());
  EXPECT_EQ(sender_.BitrateSent(), sender_.VideoBitrateSent() + sender_.FecOverheadRate());
}

TEST_F(VideoSender, ProtectsEachStreamByItself) {
  sender_.SetGenericFECStatus(true, 116, 117);
  sender_.SetFecParameters({}, {.protection_factor = 128, .max_fec_frames = 2});
  std::vector<std::vector<uint16_t>> numbers(2);
  for (const int32_t stream : {0, 1, 0, 0, 1}) Send(kGeneric, 100, stream);
  for (size_t i = 0; i < sent_.size(); ++i) {
    numbers[transport_.places[i].stream_index].push_back(HeaderOf(sent_[i]).sequence_number);
  }
  EXPECT_THAT(numbers, ElementsAre(ElementsAre(256, 257, 258, 259), ElementsAre(256, 257, 258)));
}

class AudioSender : public SenderTest {
 protected:
  AudioSender() : SenderTest(true) {
    sender_.RegisterPayload("PCMU", 0, 8000, 1, 64000);
    sender_.RegisterPayload("CN", 13, 8000, 1, 0);
    sender_.RegisterPayload("telephone-event", 106, 8000, 1, 0);
  }

  int32_t Send(FrameType type, const RTPFragmentationHeader* fragments = nullptr, uint32_t samples = 160) {
    const Bytes frame = FromHex("a1a2b1");
    const OutgoingFrame outgoing{type,     int8_t(type == kAudioFrameCN ? 13 : 0), timestamp_, -1, frame,
                                 fragments};
    timestamp_ += samples;
    return sender_.SendOutgoingData(outgoing);
  }
  std::vector<std::string> Payloads() const {
    std::vector<std::string> payloads;
    for (const Bytes& packet : sent_) payloads.push_back(Hex(std::span(packet).subspan(12)));
    return payloads;
  }

  uint32_t timestamp_ = 0;
};

TEST_F(AudioSender, SendsATelephoneEventInPlaceOfFrames) {
  EXPECT_EQ(sender_.SendTelephoneEvent(5, 100, 10), 0);
  for (int i = 0; i < 7; ++i) Send(kAudioFrameSpeech);
  EXPECT_THAT(Payloads(), ElementsAre("050a00a0", "050a0140", "050a01e0", "050a0280", "058a0320", "058a0320",
                                      "058a0320", "a1a2b1"));
  int8_t key;
  EXPECT_TRUE(sender_.SendTelephoneEventActive(key));
  clock_.Advance(100);
  EXPECT_FALSE(sender_.SendTelephoneEventActive(key));
  for (int i = 0; i <= 20; ++i) EXPECT_EQ(sender_.SendTelephoneEvent(1, 100, 10), i < 20 ? 0 : -1);
}

TEST_F(AudioSender, SplitsALongEvent) {
  sender_.SendTelephoneEvent(5, 10000, 10);
  Send(kAudioFrameSpeech, nullptr, 65600);
  Send(kAudioFrameSpeech, nullptr, 14465);
  Send(kAudioFrameSpeech);
  EXPECT_THAT(Payloads(), ElementsAre("050affff", "050a0041", "058a3881", "058a3881", "058a3881"));
  EXPECT_EQ(HeaderOf(sent_[1]).timestamp, 65600u);
}

TEST_F(AudioSender, MarksTheStartOfSpeechAndTellsItsLevel) {
  sender_.SetAudioLevelIndicationStatus(true, 1);
  sender_.SetAudioLevel(30);
  for (const FrameType type : {kAudioFrameCN, kAudioFrameSpeech, kAudioFrameSpeech, kAudioFrameCN})
    Send(type);
  sender_.RegisterRtpHeaderExtension(kRtpExtensionVideoRotation, 4);
  Send(kAudioFrameSpeech);
  std::string types;
  for (const Bytes& packet : sent_) types += Hex({&packet[1], 1});
  EXPECT_EQ(types, Hex("0d 80 00 0d 80"));
  EXPECT_EQ(Payloads()[0], Hex("bede0001 101e0000 a1a2b1"));
  EXPECT_EQ(Payloads()[4], Hex("bede0002 40000000 109e0000 a1a2b1"));
}

TEST_F(AudioSender, RepeatsTheFrameBeforeWithRed) {
  sender_.SetRED(127);
  RTPFragmentationHeader parts{
      {{.offset = 0, .length = 2, .payload_type = 0}, {.offset = 2, .length = 1, .payload_type = 8}}};
  Send(kAudioFrameSpeech, &parts);
  Send(kAudioFrameSpeech, &parts, 0x4000);
  Send(kAudioFrameSpeech, &parts);
  EXPECT_THAT(Payloads(), ElementsAre("00a1a2", Hex("88028001 00 b1 a1a2"), "00a1a2"));
  EXPECT_EQ(HeaderOf(sent_[1]).payload_type, 127);
  parts.fragments[1].length = 2;
  EXPECT_EQ(Send(kAudioFrameSpeech, &parts), -1);
}

}  // namespace
}  // namespace VoctaRTC::test
