/*
 * Checks the order, the flushing and the counting of the packet buffer, and the single copy per
 * timestamp that the low bit rate stream keeps. Packets are made with just a timestamp and a
 * payload type; their other fields decide only where a test sets them. Most results are read by
 * draining the buffer, so that comes last in a test.
 */
#include "modules/audio_coding/neteq/buffers/packet_buffer.h"

#include <gmock/gmock.h>

#include "modules/audio_coding/neteq/buffers/decoder_database.h"
#include "modules/audio_coding/neteq/buffers/lbr_stream.h"

namespace VoctaRTC {
namespace {

using testing::ElementsAre;

constexpr uint8_t kSpeech = 96;
constexpr uint8_t kOtherSpeech = 97;
constexpr uint8_t kNoise = 13;
constexpr uint8_t kOtherNoise = 98;
constexpr uint8_t kDtmf = 101;

// The sequence number stays 0, so packets with equal timestamps are ranked by their sync and
// primary flags.
Packet MakePacket(uint32_t timestamp, uint8_t payload_type = kSpeech) {
  return {.payload_type = payload_type, .timestamp = timestamp, .payload = {1, 2, 3, 4}};
}

// Empties the buffer. It's a template because LbrStream derives from PacketBuffer privately and
// can't be passed as one.
template <typename Buffer>
std::vector<uint32_t> Timestamps(Buffer& buffer) {
  std::vector<uint32_t> timestamps;
  while (const auto packet = buffer.GetNextPacket()) timestamps.push_back(packet->timestamp);
  return timestamps;
}

TEST(PacketBufferTest, PlaysInOrderAcrossTheWrapOfTimestamps) {
  PacketBuffer buffer(10);
  // Counted from the wrap, these are 160, 0, -160, 320 and -320.
  for (uint32_t timestamp : {160U, 0U, 0xFFFFFF60U, 320U, 0xFFFFFEC0U}) {
    EXPECT_FALSE(buffer.InsertPacket(MakePacket(timestamp)));
  }
  EXPECT_EQ(buffer.HighestTimestamp()->highest, 320U);
  EXPECT_EQ(buffer.HighestTimestamp()->lowest, 0xFFFFFEC0U);
  buffer.DiscardOldPackets(0xFFFFFF60);  // which isn't older than itself
  EXPECT_THAT(Timestamps(buffer), ElementsAre(0xFFFFFF60, 0, 160, 320));
}

TEST(PacketBufferTest, PrefersThePrimaryPacketAndDropsItsCopies) {
  PacketBuffer buffer(10);
  Packet copy = MakePacket(160);
  copy.primary = false;
  Packet sync = MakePacket(160);
  sync.sync = true;
  // The least preferred packet goes in first, so order of arrival can't explain the result.
  buffer.InsertPacket(sync);
  buffer.InsertPacket(copy);
  buffer.InsertPacket(MakePacket(160));
  int discarded = 0;
  const std::optional<Packet> packet = buffer.GetNextPacket(&discarded);
  ASSERT_TRUE(packet.has_value());
  EXPECT_TRUE(packet->primary && !packet->sync);
  EXPECT_EQ(discarded, 2);
  EXPECT_TRUE(buffer.Empty());
}

TEST(PacketBufferTest, AFullBufferStartsAnew) {
  PacketBuffer buffer(3);
  for (uint32_t timestamp : {0, 160, 320}) EXPECT_FALSE(buffer.InsertPacket(MakePacket(timestamp)));
  // The fourth packet finds three stored, drops them and remains alone.
  EXPECT_TRUE(buffer.InsertPacket(MakePacket(480)));
  EXPECT_THAT(Timestamps(buffer), ElementsAre(480));
}

TEST(PacketBufferTest, AChangeOfCodecFlushes) {
  DecoderDatabase decoders;
  decoders.RegisterPayload(kSpeech, kNetEqPcm16b);
  decoders.RegisterPayload(kOtherSpeech, kNetEqPcm16bWb);
  decoders.RegisterPayload(kNoise, kNetEqCngNb);
  decoders.RegisterPayload(kOtherNoise, kNetEqCngWb);
  decoders.RegisterPayload(kDtmf, kNetEqAvt);
  PacketBuffer buffer(10);
  uint8_t speech = DecoderDatabase::kNoPayloadType;
  uint8_t noise = DecoderDatabase::kNoPayloadType;

  // What each packet should cause, and the current types after it. The steps build on each other,
  // so their order matters.
  struct {
    uint8_t payload_type;
    bool flushes;
    uint8_t speech;
    uint8_t noise;
  } constexpr kSteps[] = {
      {kSpeech, false, kSpeech, DecoderDatabase::kNoPayloadType},
      {kNoise, false, kSpeech, kNoise},
      {kDtmf, false, kSpeech, kNoise},
      {kOtherSpeech, true, kOtherSpeech, DecoderDatabase::kNoPayloadType},
      {kNoise, false, kOtherSpeech, kNoise},
      {kOtherNoise, true, DecoderDatabase::kNoPayloadType, kOtherNoise},
  };
  uint32_t timestamp = 0;
  for (const auto& step : kSteps) {
    // One packet per list, 160 after the last, so a flush can be traced to its step.
    PacketList packets = {MakePacket(timestamp += 160, step.payload_type)};
    EXPECT_EQ(buffer.InsertPacketList(packets, decoders, &speech, &noise), step.flushes) << timestamp;
    EXPECT_EQ(speech, step.speech) << timestamp;
    EXPECT_EQ(noise, step.noise) << timestamp;
  }
  // The last step flushed too, which leaves its own packet at 960.
  EXPECT_THAT(Timestamps(buffer), ElementsAre(timestamp));
}

TEST(PacketBufferTest, CountsWhatWaitsOnce) {
  DecoderDatabase decoders;
  decoders.RegisterPayload(kSpeech, kNetEqPcm16b);
  PacketBuffer buffer(10);
  Packet packet = MakePacket(0);
  packet.payload.resize(320);
  buffer.InsertPacket(packet);
  packet.timestamp = 160;
  buffer.InsertPacket(packet);
  packet.primary = false;
  buffer.InsertPacket(packet);
  buffer.InsertPacket(MakePacket(320, kOtherSpeech));  // of unknown length
  // 320 bytes of 16-bit samples are 160 samples. Two primary packets give 320, the copy gives
  // nothing, and the unregistered type takes over 160 from before. The 80 would count only if the
  // first packet didn't tell its length.
  EXPECT_EQ(buffer.NumSamplesInBuffer(decoders, 80), 480);
}

TEST(PacketBufferTest, ReadsWithoutTakingOut) {
  PacketBuffer buffer(10);
  for (uint32_t timestamp : {0xFFFFFF60U, 0U, 160U}) buffer.InsertPacket(MakePacket(timestamp));
  // The second pass finds the same packets only because the reading position was reset.
  for (int pass = 0; pass < 2; ++pass) {
    buffer.ResetStartTimestamp();
    std::vector<uint32_t> timestamps;
    while (const Packet* packet = buffer.GetNextPacketWoDelete(160)) timestamps.push_back(packet->timestamp);
    EXPECT_THAT(timestamps, ElementsAre(0xFFFFFF60, 0, 160));
  }
  EXPECT_EQ(buffer.NumPacketsInBuffer(), 3U);
}

TEST(LbrStreamTest, KeepsOnePacketForEachTimestamp) {
  LbrStream stream(3);
  Packet second = MakePacket(160);
  second.payload = {9};
  PacketList packets = {MakePacket(320), MakePacket(160), second};
  EXPECT_FALSE(stream.InsertPacketList(packets));
  ASSERT_EQ(stream.NumPacketsInBuffer(), 2U);
  // Four bytes: the first packet at 160 stayed and the later one, of one byte, was dropped.
  EXPECT_EQ(stream.NextPacket()->payload.size(), 4U);
  EXPECT_FALSE(stream.InsertPacket(MakePacket(480)));
  // 480 filled the last of three places, so this one flushes.
  EXPECT_TRUE(stream.InsertPacket(MakePacket(640)));
  EXPECT_THAT(Timestamps(stream), ElementsAre(640));
}

}  // namespace
}  // namespace VoctaRTC
