/*
 * Pins the byte layout of the protocol's messages. Each test fills messages in, packs them and
 * compares the hex text or the size; some also go through readBack, to check that unpacking
 * mirrors packing. Numbers travel with the lowest byte first, and a message starts with its total
 * length, service and uri, two bytes each.
 */
#include <gtest/gtest.h>

#include <string>

#include "common/formats/test_hex.h"
#include "protocol/ice_messages.h"
#include "protocol/peer_messages.h"
#include "protocol/vocs_messages.h"
#include "protocol/vos_messages.h"

namespace vocta::rtc {
namespace {

std::string packed(const Packet& message) { return toHex(message.packed()); }

// Packs a message and unpacks it again. A string_view in the result would point into packed bytes
// that are gone after the return, so compare other fields.
template <class M>
M readBack(const M& sent) {
  Packer packer;
  const std::span<const uint8_t> bytes = sent.pack(packer);
  // Starts behind the two length bytes; the position counts from the very start, so it must end at
  // bytes.size().
  Unpacker unpacker(bytes, 2);
  M message;
  message.unmarshal(unpacker);
  EXPECT_TRUE(unpacker.ok());
  EXPECT_EQ(unpacker.position(), bytes.size());
  return message;
}

TEST(MessagesTest, BytesThatOlderPeersSpeak) {
  VocsCreateChannelRequest join;
  join.clientTs = 0x0102030405060708;
  join.key = "app1";
  join.channelName = "room";
  join.uid = 1001;
  EXPECT_EQ(packed(join),
            "2200000024000807060504030201040061707031"
            "0400726f6f6d00000000e9030000");

  VocsCreateChannelResponse channel;
  channel.cid = 0x11223344;
  channel.uid = 1001;
  channel.serverTs = 1700000000000;
  channel.servers = {{0, {127, 0, 0, 1}, 4001, "tk"}};
  EXPECT_EQ(packed(channel),
            "2c00000025000000000044332211e90300000068e5cf8b0100000000010000007f000001a10f0200746b0000");

  VosAudioPacket audio;
  audio.cid = 0x11223344;
  audio.uid = 1001;
  audio.seq = 5;
  audio.senderClock = 0x1234;
  audio.payloadType = 85;
  audio.timestamp = 640;
  // The explicit size keeps the zero bytes, at which a plain C string would end.
  audio.payload = std::string_view("\x00\x00\x10\x55", 4);
  audio.length = static_cast<uint16_t>(audio.payload.size() + VosAudioPacket::kLengthOverhead);
  EXPECT_EQ(packed(audio), "1f000100190044332211e9030000050034120b005580020000040000001055");

  P2pAudioPacket direct;
  direct.cid = audio.cid;
  direct.uid = audio.uid;
  direct.seq = audio.seq;
  direct.senderClock = audio.senderClock;
  direct.length = audio.length;
  direct.payloadType = audio.payloadType;
  direct.flags = P2pAudioPacket::kSpeech;
  direct.timestamp = audio.timestamp;
  direct.payload = audio.payload;
  // One byte longer than the packet above: the flags, 01, stand between payload type 55 and
  // timestamp 80020000, and the length grows from 1f to 20.
  EXPECT_EQ(packed(direct), "20000100190044332211e9030000050034120b00550180020000040000001055");

  VosLogout logout;
  logout.cid = 0x11223344;
  logout.uid = 1001;
  EXPECT_EQ(packed(logout), "0e000100030044332211e9030000");
  EXPECT_EQ(packed(PeerQuit()), "060005000000");

  PeerEngineMessage engine;
  engine.message = "\x01\x02";
  EXPECT_EQ(packed(engine),
            "0e0003000000000000000200"
            "0102");
  // The uri fills the upper half: 2 << 16 | 0 is 0x20000, and 25 << 16 | 1 is 0x190001.
  EXPECT_EQ(kPeerCommandKey<PeerStateMessage>, 0x20000u);
  EXPECT_EQ(kPeerCommandKey<VosAudioPacket>, 0x190001u);
}

TEST(MessagesTest, VideoDescriptionIsSixteenBytesAndSplitsItsNibbles) {
  VosVideoPacket video;
  video.info = {0x00abcdef, 3, 1, VosVideoInfo::pack(2, 1), 4, 5, 6, 0, 0};
  video.payload = "rtp";
  // Two hex digits make a byte, so this skips 18 bytes and takes 16. pack(2, 1) appears as 21,
  // with the frame kind in the high nibble and the stream type in the low one.
  EXPECT_EQ(packed(video).substr(36, 32), "efcdab00030121040506000000000000");

  const VosVideoPacket read = readBack(video);
  EXPECT_EQ(read.info.frameKind(), 2);
  EXPECT_EQ(read.info.streamType(), 1);
}

TEST(MessagesTest, StatisticsKeepTheirWidths) {
  VosPeerAudioNetStat stat;
  stat.links = {{{10, 0, 0, 1}, {0x0f, 0xa1}}};
  stat.stat.list = {7, 8};
  stat.stat.packetRate = 9;
  // header 6, three ids, the list of links, then: head 16, bandwidth 2, jitter 10, list 6, losses 3, two
  // words.
  EXPECT_EQ(packed(stat).size() / 2, 6 + 12 + (2 + 6) + 16 + 2 + 10 + 6 + 3 + 4u);
  EXPECT_EQ(readBack(stat).stat.packetRate, 9);

  VosStreamStatList streams;
  streams.streams.resize(2);
  streams.streams[1].sustainableKbps = 77;
  // That is 51 bytes: 6 of header, 9 of single fields, a 2-byte count and two streams of 17.
  EXPECT_EQ(packed(streams).size() / 2, 6 + 9 + 2 + 2 * 17u);
  EXPECT_EQ(readBack(streams).streams[1].sustainableKbps, 77);
  EXPECT_EQ(packed(VosVideoStateReport()).size() / 2, 24u);
}

}  // namespace
}  // namespace vocta::rtc
