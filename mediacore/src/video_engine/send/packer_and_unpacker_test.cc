#include <gmock/gmock.h>

#include "common_video/video_mode.h"
#include "system_wrappers/logging/test_trace.h"
#include "system_wrappers/tick_time.h"
#include "video_engine/send/send_transport.h"
#include "video_engine/video_context.h"

namespace VoctaRTC {
namespace {

using namespace testing;
using Bytes = std::vector<uint8_t>;

constexpr uint32_t kUid = 7;

// VP8 in the standard mode, from a packer to an unpacker.
class PackerAndUnpackerTest : public Test, ViEPackerReceiver, ViEUnpackerReceiver, ViEUnpackerBcManager {
 protected:
  PackerAndUnpackerTest() {
    g_tv_fec = false;
    transport_.open();
    packer_.RegisterReceiver(*this);
    VideoCodingModule::Codec(kVideoCodecVP8, &codec_);
    coding_->InitializeSender();
    coding_->RegisterSendCodec(&codec_, 1, packer_.MaxDataPayloadLength());
    packer_.RegisterSendPayload(codec_, true);
    unpacker_.RegisterReceiver(this);
    unpacker_.RegisterEncoderMsg(this);
    unpacker_.SetReceiveCodec(codec_);
    unpacker_.StartReceive();
  }
  ~PackerAndUnpackerTest() override {
    unpacker_.DeleteAllFarendParticipants();
    g_tv_fec = true;
  }

  std::vector<Bytes> Pack(size_t size) {
    const Bytes frame(size, 0x11);
    RTPFragmentationHeader fragmentation;
    fragmentation.fragments = {{.length = static_cast<uint32_t>(size)}};
    const RTPVideoHeader video = {.codec = kRtpVideoVp8};
    packer_.SendData(kVideoFrameDelta, codec_.payload_type, 9000, 100, frame, fragmentation, &video, 1, 0);
    return std::exchange(packets_, {});
  }

  int Unpack(const Bytes& packet) {
    return unpacker_.ReceivedRTPPacket(
        kUid, {.data = packet.data(), .length = static_cast<uint16_t>(packet.size())}, 0, 0);
  }

  const ScopedFakeClock clock_;
  std::vector<Bytes> packets_;
  size_t payload_bytes_ = 0;
  std::vector<BcManager*> encoder_managers_, decoder_managers_;

  VideoCodec codec_;
  const std::unique_ptr<ProcessThread> process_thread_ = ProcessThread::CreateProcessThread();
  const vocta::media::CodingModulePtr coding_{VideoCodingModule::Create(0)};
  ViEUnpacker unpacker_{0};
  vocta::media::SendTransport transport_{1, *process_thread_, *coding_, unpacker_};
  ViEPacker& packer_ = transport_.packer();

 private:
  int SendVideoPacket(std::span<const uint8_t> packet, const PacketPlace&) override {
    packets_.emplace_back(packet.begin(), packet.end());
    return 0;
  }
  int SendVideoRTCPPacket(uint32_t, std::span<const uint8_t>) override { return 0; }
  int32_t OnReceivePayload(uint32_t uid, std::span<const uint8_t> payload, const VrtcRTPHeader&) override {
    EXPECT_EQ(uid, kUid);
    payload_bytes_ += payload.size();
    return 0;
  }
  void RegisterDecoderBcManager(uint32_t, BcManager* manager) override {
    decoder_managers_.push_back(manager);
  }
  void RegisterBcManager2Encoder(uint32_t, BcManager* manager) override {
    encoder_managers_.push_back(manager);
  }
};

TEST(AllocateStreamBitratesTest, FillsStreamsInOrder) {
  const SimulcastStream streams[] = {{.max_bitrate = 150}, {.max_bitrate = 500}, {.max_bitrate = 1200}};
  EXPECT_THAT(AllocateStreamBitrates(700'000, streams), ElementsAre(150'000, 500'000, 50'000));
  EXPECT_THAT(AllocateStreamBitrates(700'000, {}), ElementsAre(700'000));
}

// Some networks swallow what is larger. The headers of IP and UDP, the message to the relay and the
// encryption come on top.
TEST_F(PackerAndUnpackerTest, PacketsStayWithin1400BytesOnTheirWay) {
  for (size_t size = 1200; size < 1400; size += 10) {
    const size_t largest = std::ranges::max(Pack(size), {}, &Bytes::size).size();
    const size_t encrypted = 10 + (largest + 15) / 16 * 16;
    EXPECT_LE(28 + 40 + encrypted, 1400u) << size;
  }
}

TEST_F(PackerAndUnpackerTest, TheFramesClockGoesOnInANewTransport) {
  const auto timestamp = [&] {
    const Bytes packet = Pack(100).at(0);
    return Bytes(packet.begin() + 4, packet.begin() + 8);
  };
  const Bytes before = timestamp();
  TickTime::AdvanceFakeClock(5000);
  transport_.open();
  packer_.RegisterSendPayload(codec_, true);
  EXPECT_EQ(timestamp(), before);
}

TEST_F(PackerAndUnpackerTest, ACsrcOfOneIsTheOwnSsrc) {
  packer_.SetCSRCs(std::array{1u, 7u});
  ASSERT_EQ(Unpack(Pack(100).at(0)), 0);
  EXPECT_THAT(unpacker_.GetCsrcs(), ElementsAre(unpacker_.GetRemoteSsrc(), 7));
}

TEST_F(PackerAndUnpackerTest, IntraRequestsAre300MsApart) {
  TraceCapture trace;
  const auto filter = Trace::level_filter_.exchange(kTraceStream);
  const auto refusals = [&] {
    return std::ranges::count_if(trace.Lines(), Matches(HasSubstr("due to timing")));
  };
  ASSERT_TRUE(packer_.SetSsrcs(std::array{5u}));
  packer_.OnReceivedIntraFrameRequest(5);
  packer_.OnLocalSsrcChanged(5, 6);
  TickTime::AdvanceFakeClock(299);
  packer_.OnReceivedIntraFrameRequest(6);
  EXPECT_EQ(refusals(), 1);
  TickTime::AdvanceFakeClock(1);
  packer_.OnReceivedIntraFrameRequest(6);
  EXPECT_EQ(refusals(), 1);
  Trace::level_filter_ = filter;
}

TEST_F(PackerAndUnpackerTest, TheEstimateSteersTheEncoderInTheStandardModeAlone) {
  uint32_t bitrate_bps = 0;
  packer_.OnNetworkChanged(150'000, 0, 50);
  g_tv_fec = true;
  packer_.OnNetworkChanged(90'000, 0, 50);
  coding_->Bitrate(&bitrate_bps);
  EXPECT_EQ(bitrate_bps, 150'000u);
}

TEST_F(PackerAndUnpackerTest, UlpfecRebuildsALostPacket) {
  for (const auto& [name, type] : {std::pair("red", 116), {"ulpfec", 117}}) {
    VideoCodec codec = {.payload_type = static_cast<uint8_t>(type)};
    codec.set_name(name);
    ASSERT_TRUE(unpacker_.RegisterPayload(codec));
  }
  transport_.rtp().SetGenericFECStatus(true, 116, 117);
  ASSERT_EQ(packer_.UpdateProtectionMethod(false), 0);
  const FecProtectionParams strong = {.protection_factor = 200};
  uint32_t video_bps, nack_bps, fec_bps;
  packer_.ProtectionRequest(&strong, &strong, &video_bps, &nack_bps, &fec_bps);

  std::vector<Bytes> packets = Pack(6000);
  packets.erase(packets.begin() + 2);
  for (const Bytes& packet : packets) Unpack(packet);
  EXPECT_EQ(payload_bytes_, 6000u);
}

TEST_F(PackerAndUnpackerTest, RtxCarriesOnePacketButNoFurtherRtx) {
  const auto wrap = [](Bytes packet) {
    packet.insert(packet.begin() + 12, {packet[2], packet[3]});
    std::ranges::copy(Bytes{0, 0, 0, 99}, packet.begin() + 8);
    return packet;
  };
  transport_.rtp().DeregisterSendRtpHeaderExtension(kRtpExtensionVideoRotation);
  transport_.rtp().SetSSRC(5);
  unpacker_.SetRtxStatus(true, 99);
  ASSERT_EQ(Unpack(Pack(100).at(0)), 0);
  EXPECT_EQ(Unpack(wrap(Pack(50).at(0))), 0);
  EXPECT_EQ(payload_bytes_, 150u);

  unpacker_.SetRtxStatus(true, 5);
  EXPECT_EQ(Unpack(Pack(50).at(0)), -1);
  EXPECT_EQ(payload_bytes_, 150u);
}

TEST_F(PackerAndUnpackerTest, AnEvpUserGetsAManagerWithAMessageAndADecoderWithAPacket) {
  const Bytes message = {0xAA, 0xAA, 0, 0};
  EXPECT_EQ(unpacker_.ReceivedRTCPPacket(kUid, message, 0), 0);
  g_tv_fec = true;
  EXPECT_EQ(unpacker_.RequestRemoteKeyFrame(kUid), -2);
  unpacker_.ReceivedRTCPPacket(kUid, message, 1);
  ASSERT_EQ(encoder_managers_.size(), 1u);
  EXPECT_EQ(encoder_managers_[0]->uid(), kUid);
  EXPECT_EQ(encoder_managers_[0]->GetRequestedStreamType(), 1u);
  EXPECT_EQ(unpacker_.RequestRemoteKeyFrame(kUid), -3);

  Bytes short_packet(23);
  short_packet[0] = 0x80;
  EXPECT_EQ(Unpack(short_packet), -1);
  EXPECT_EQ(decoder_managers_, encoder_managers_);
  EXPECT_EQ(unpacker_.RequestRemoteKeyFrame(kUid), 0);
}

}  // namespace
}  // namespace VoctaRTC
