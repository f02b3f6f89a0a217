#include <gmock/gmock.h>
#include <unistd.h>

#include <fstream>

#include "modules/rtp_rtcp/formats/h264_sps_parser.h"
#include "modules/rtp_rtcp/formats/rtp_dump.h"
#include "modules/rtp_rtcp/formats/rtp_format_vp8.h"
#include "modules/rtp_rtcp/formats/rtp_utility.h"
#include "testing/pictures/patterns.h"
#include "testing/pictures/stock_codecs.h"
#include "testing/transport/rtp_ends.h"
#include "testing/transport/rtp_peer.h"

namespace VoctaRTC::test {
namespace {

using testing::ElementsAre;
using testing::FieldsAre;

Packets RealFrames(const char* encoder_name, const char* options) {
  pictures::StockEncoder encoder(encoder_name, 168, 100, 25, options);
  Packets frames;
  for (int i = 0; i < 4; ++i) frames.push_back(encoder.Encode(pictures::Noise(168, 100, i)));
  return frames;
}
Packets RealVp8Frames() { return RealFrames("libvpx", "lag-in-frames=0 deadline=realtime"); }

// Joins payloads from one first packet to the next.
Packets Joined(const RecordingReceiver& output) {
  Packets units;
  for (size_t i = 0; i < output.payloads.size(); ++i) {
    if (output.headers[i].video.is_first_packet) units.emplace_back();
    units.back().insert(units.back().end(), output.payloads[i].begin(), output.payloads[i].end());
  }
  return units;
}

TEST(RtpHeaderParser, ReadsExtensionsUpToTheFirstFault) {
  const auto parser = RtpHeaderParser::Create();
  ASSERT_TRUE(parser->RegisterRtpHeaderExtension(kRtpExtensionTransmissionTimeOffset, 1));
  ASSERT_TRUE(parser->RegisterRtpHeaderExtension(kRtpExtensionAudioLevel, 2));
  ASSERT_TRUE(parser->RegisterRtpHeaderExtension(kRtpExtensionAbsoluteSendTime, 3));
  ASSERT_TRUE(parser->RegisterRtpHeaderExtension(kRtpExtensionVideoRotation, 4));
  EXPECT_FALSE(parser->RegisterRtpHeaderExtension(kRtpExtensionAudioLevel, 4));
  EXPECT_FALSE(parser->RegisterRtpHeaderExtension(kRtpExtensionAudioLevel, 15));
  const struct {
    const char* block;
    int offset;
    uint32_t send_time;
    int rotation;
  } cases[] = {{"bede0002 40030000 12ffffff", -1, 0, 3}, {"bede0002 20774001 32010203", 0, 0x10203, 1},
               {"bede0002 4002f000 12000001", 0, 0, 2},  {"bede0002 50000000 12000001", 0, 0, 0},
               {"bede0002 41010100 12000001", 0, 0, 0},  {"bede0002 40010000 00001200", 0, 0, 1},
               {"10000002 40030000 12ffffff", 0, 0, 0}};
  for (const auto& row : cases) {
    RTPHeader header;
    ASSERT_TRUE(parser->Parse(
        FromHex("b1e41234 00000e10 11223344 0a0b0c0d" + std::string(row.block) + "ff0002"), &header));
    EXPECT_THAT(header.extension, FieldsAre(row.offset, row.send_time, row.rotation)) << row.block;
    EXPECT_THAT(header, FieldsAre(true, 100, 0x1234, 3600, kSsrc, 1, testing::Contains(0x0a0b0c0d), 2, 28, 0,
                                  testing::_));
  }
}

TEST(RtpHeaderParser, RefusesWhatDoesNotFit) {
  for (const char* hex :
       {"80640000 00000000 000000", "40640000 00000000 00000000", "81640000 00000000 00000000",
        "90640000 00000000 00000000 bede", "90640000 00000000 00000000 bede1000 00000000",
        "a0640000 00000000 00000000 0003"}) {
    RTPHeader header;
    EXPECT_FALSE(RtpHeaderParser::Create()->Parse(FromHex(hex), &header)) << hex;
  }
  for (const auto& [type, rtcp] :
       {std::pair{192, true}, {193, false}, {195, true}, {207, true}, {208, false}}) {
    EXPECT_EQ(RtpHeaderParser::IsRtcp(Bytes{0x80, uint8_t(type), 0, 0}), rtcp);
  }
}

TEST(RtpHeaderExtensionMap, WritesEachEntryOnce) {
  RtpHeaderExtensionMap map;
  map.Register(kRtpExtensionVideoRotation, 9);
  map.Register(kRtpExtensionAudioLevel, 2);
  map.Register(kRtpExtensionVideoRotation, 4);
  map.Register(kRtpExtensionTransmissionTimeOffset, 1);
  Bytes block(map.GetTotalLengthInBytes());
  map.WriteBlock({.transmission_time_offset = -2, .rotation = 3}, block.data());
  EXPECT_EQ(block, FromHex("bede0003 12fffffe 40030000 90030000"));
  EXPECT_EQ(map.GetLengthUntilBlockStartInBytes(kRtpExtensionVideoRotation), 8);
  EXPECT_EQ(map.Next(map.First()), kRtpExtensionAudioLevel);
}

TEST(RtpFormatVp8, WritesAndReadsTheDescriptor) {
  const std::pair<RTPVideoHeaderVP8, const char*> cases[] = {
      {{}, "10"},
      {{.non_reference = true, .picture_id = 127}, "b0807f"},
      {{.key_idx = 5}, "901005"},
      {{.picture_id = 0x1234, .tl0_pic_idx = 7, .temporal_idx = 2, .layer_sync = true, .key_idx = 31},
       "90f0923407bf"}};
  for (const auto& [header, descriptor] : cases) {
    Bytes payload(10);
    RtpFormatVp8::Packet packet;
    ASSERT_EQ(RtpFormatVp8(FromHex("01"), header, 10).NextPacket(payload.data(), &packet), 0);
    payload.resize(packet.length);
    EXPECT_EQ(Hex(payload), descriptor + std::string("01"));
    RtpUtility::RTPPayload parsed;
    ASSERT_TRUE(RtpUtility::RTPPayloadParser(kRtpVideoVp8, payload, 0).Parse(parsed));
    EXPECT_THAT(parsed.header, FieldsAre(header.non_reference, header.picture_id, header.tl0_pic_idx,
                                         header.temporal_idx, header.layer_sync, header.key_idx, 0, true, 0));
  }
}

TEST(RtpFormatVp8, CutsFramesEvenly) {
  const auto sizes = [](size_t size, int max_length) {
    const Bytes frame(size);
    RtpFormatVp8 packetizer(frame, {}, max_length);
    Bytes buffer(max_length);
    std::vector<size_t> found;
    for (RtpFormatVp8::Packet packet; packetizer.NextPacket(buffer.data(), &packet) == 0;)
      found.push_back(packet.length - 1);
    return found;
  };
  EXPECT_THAT(sizes(2500, 1001), ElementsAre(833, 834, 833));
  EXPECT_THAT(sizes(1000, 1001), ElementsAre(500, 500));
  EXPECT_THAT(sizes(1000, 1), ElementsAre());
}

TEST(RtpPeer, ReadsOurVp8) {
  StandardMode mode;
  RecordingTransport transport;
  const auto module = MakeVideoModule({.outgoing_transport = &transport});
  module->RegisterSendRtpHeaderExtension(kRtpExtensionVideoRotation, 4);
  const Packets frames = RealVp8Frames();
  RTPVideoHeader header{.codec_header = {.vp8 = {.picture_id = 200}}};
  for (const Bytes& frame : frames) {
    module->SendOutgoingData(kVideoFrameDelta, kVp8, 3600 * ++header.codec_header.vp8.picture_id, 0, frame,
                             nullptr, &header);
  }
  EXPECT_GT(transport.packets.size(), frames.size());
  EXPECT_TRUE(PeerDepacketizeVp8(transport.packets) == frames);
}

TEST(RtpPeer, WritesVp8ThatWeRead) {
  const Packets frames = RealVp8Frames();
  ReceivingEnd end;
  for (const Bytes& packet : PeerPacketize(kRtpVideoVp8, kVp8, frames)) {
    EXPECT_EQ(end.Receive(packet), packet[1] != 200);
  }
  EXPECT_TRUE(Joined(end.output) == frames);
  EXPECT_EQ(end.output.headers[0].frame_type, kVideoFrameKey);
  EXPECT_THAT(end.output.headers[0].video, FieldsAre(168, 100, true, 0, kRtpVideoVp8, testing::_));
}

TEST(RtpPeer, WritesH264ThatWeRead) {
  const Packets frames = RealFrames("libx264", "tune=zerolatency profile=high");
  Bytes sent;
  for (const Bytes& frame : frames) sent.insert(sent.end(), frame.begin(), frame.end());
  ReceivingEnd end;
  for (const Bytes& packet : PeerPacketize(kRtpVideoH264, kH264, frames)) end.Receive(packet);

  std::string received;
  for (const Bytes& unit : Joined(end.output)) {
    if ((unit[0] & 31) != 24) received += "000001" + Hex(unit);
    for (size_t at = 1; (unit[0] & 31) == 24 && at < unit.size();) {
      const size_t length = RtpUtility::BufferToUWord16(&unit[at]);
      received += "000001" + Hex({&unit[at + 2], length});
      at += 2 + length;
    }
  }
  // With start codes of three bytes throughout.
  const Bytes long_code = FromHex("00000001");
  const auto find_long_code = [&] {
    return std::search(sent.begin(), sent.end(), long_code.begin(), long_code.end());
  };
  while (find_long_code() != sent.end()) sent.erase(find_long_code());
  EXPECT_TRUE(received == Hex(sent));
  EXPECT_THAT(end.output.headers[0].video, FieldsAre(168, 100, true, 0, kRtpVideoH264, testing::_));
  EXPECT_EQ(end.output.headers.back().frame_type, kVideoFrameDelta);
}

TEST(H264SpsParser, FindsThePictureSize) {
  const Bytes sps = FromHex("42c01ed900a02ff97011000003000100000300320f162e48");
  H264SpsParser parser(sps);
  ASSERT_TRUE(parser.Parse());
  EXPECT_EQ(parser.width(), 640);
  EXPECT_EQ(parser.height(), 360);
  EXPECT_FALSE(H264SpsParser(std::span(sps).first(7)).Parse());
  EXPECT_TRUE(H264SpsParser(FromHex("00 00 03 00 d900a02ff970")).Parse());
  EXPECT_FALSE(H264SpsParser(FromHex("64001e ad80 ffffffffffffffff")).Parse()) << "scaling lists";
}

TEST(RtpDump, WritesAFreshRtpdumpFile) {
  FakeClock clock;
  const std::string name = testing::TempDir() + "rtp_dump_" + std::to_string(getpid());
  const auto dump = RtpDump::CreateRtpDump();
  EXPECT_EQ(dump->DumpPacket(Bytes(5)), 0);
  EXPECT_EQ(dump->Start("/nowhere/dump"), -1);
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(dump->Start(name.c_str()), 0);
    clock.Advance(2500);
    for (const char* packet : {"80c3aa", "80c8"}) EXPECT_EQ(dump->DumpPacket(FromHex(packet)), 0);
    EXPECT_EQ(dump->DumpPacket(Bytes(65528)), -1);
  }
  dump->Stop();
  EXPECT_FALSE(dump->IsActive());
  std::ifstream file(name);
  std::string line;
  std::getline(file, line);
  EXPECT_EQ(line, "#!rtpplay1.0 ");
  EXPECT_EQ(Hex(Bytes(std::istreambuf_iterator(file), {})),
            std::string(32, '0') + Hex("000b0003000009c4 80c3aa 000a0000000009c4 80c8"));
  std::remove(name.c_str());
}

}  // namespace
}  // namespace VoctaRTC::test
