/*
 * Checks the splitting of payloads, from hand-built RED payloads to long audio and packets that
 * carry an earlier frame. Expected packets are compared by type, timestamp, primary flag and
 * bytes, so a piece that is cut right but timed wrong fails. RED unpacking and cutting into frames
 * need no decoders. The other tests share a fixture with a database, where they register what the
 * splitter has to recognise.
 */
#include "modules/audio_coding/neteq/buffers/payload_splitter.h"

#include <gmock/gmock.h>

#include <numeric>

#include "modules/audio_coding/neteq/buffers/decoder_database.h"

namespace VoctaRTC {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::Field;

constexpr uint8_t kSpeech = 96;
constexpr uint8_t kOther = 97;
constexpr uint8_t kNoise = 13;

auto IsPacket(uint8_t type, uint32_t timestamp, bool primary, std::vector<uint8_t> payload) {
  return AllOf(Field(&Packet::payload_type, type), Field(&Packet::timestamp, timestamp),
               Field(&Packet::primary, primary), Field(&Packet::payload, payload));
}

// A header of a redundant block.
std::vector<uint8_t> RedHeader(uint8_t type, uint32_t offset, size_t length) {
  // The reverse of what the splitter reads: type 96, offset 640 and length 2 give 0xE0, 10, 0, 2.
  return {static_cast<uint8_t>(0x80 | type), static_cast<uint8_t>(offset >> 6),
          static_cast<uint8_t>((offset & 0x3F) << 2 | length >> 8), static_cast<uint8_t>(length)};
}

std::vector<uint8_t> Join(std::initializer_list<std::vector<uint8_t>> parts) {
  std::vector<uint8_t> all;
  for (const auto& part : parts) all.insert(all.end(), part.begin(), part.end());
  return all;
}

TEST(PayloadSplitterTest, UnpacksRedundancyNewestFirst) {
  // The headers come first and the data follows in the same order. The offsets lead to 1000 - 640
  // = 360 and 1000 - 320 = 680.
  PacketList packets = {
      {.payload_type = 117,
       .timestamp = 1000,
       .payload =
           Join({RedHeader(kSpeech, 640, 2), RedHeader(kNoise, 320, 1), {kSpeech}, {1, 2}, {3}, {4, 5, 6}})}};
  EXPECT_EQ(PayloadSplitter::SplitRed(packets), PayloadSplitter::kOk);
  EXPECT_THAT(packets, ElementsAre(IsPacket(kSpeech, 1000, true, {4, 5, 6}),
                                   IsPacket(kNoise, 680, false, {3}), IsPacket(kSpeech, 360, false, {1, 2})));
}

TEST(PayloadSplitterTest, RefusesRedundancyThatDoesNotFit) {
  // In none of these does a block come out whole, so nothing may be left in the list. The last one
  // announces four bytes and has three.
  const std::vector<uint8_t> kPayloads[] = {
      {},
      {0x80 | kSpeech},                                          // half a header
      Join({RedHeader(kSpeech, 160, 4)}),                        // no primary block
      Join({RedHeader(kSpeech, 160, 4), {kSpeech}, {1, 2, 3}}),  // too short
  };
  for (const std::vector<uint8_t>& payload : kPayloads) {
    PacketList packets = {{.payload = payload}};
    EXPECT_EQ(PayloadSplitter::SplitRed(packets), PayloadSplitter::kRedLengthMismatch) << payload.size();
    EXPECT_TRUE(packets.empty());
  }
}

class SplitterWithDecodersTest : public testing::Test {
 protected:
  void Register(uint8_t payload_type, NetEqDecoder codec) {
    ASSERT_EQ(decoders_.RegisterPayload(payload_type, codec), DecoderDatabase::kOk);
  }
  DecoderDatabase decoders_;
};

TEST_F(SplitterWithDecodersTest, KeepsRedundancyOfTheMainCodecOnly) {
  // Only noise is registered. The other two types are unknown to the database and so count as
  // speech.
  Register(kNoise, kNetEqCngNb);
  PacketList packets = {{.payload_type = kNoise},
                        {.payload_type = kSpeech},
                        {.payload_type = kOther},
                        {.payload_type = kSpeech}};
  // The noise in front isn't taken for the main codec: that is `kSpeech`, and the one packet of
  // `kOther` goes.
  EXPECT_EQ(PayloadSplitter::CheckRedPayloads(packets, decoders_), 1);
  EXPECT_THAT(packets,
              ElementsAre(Field(&Packet::payload_type, kNoise), Field(&Packet::payload_type, kSpeech),
                          Field(&Packet::payload_type, kSpeech)));
}

TEST_F(SplitterWithDecodersTest, CutsLongPayloadsOfSampleCodecs) {
  // Sizes are in bytes. 960 bytes at 16 per ms are 60 ms, cut into two of 30 ms with 240
  // timestamps each. Opus isn't a sample codec and stays whole at any size.
  struct {
    NetEqDecoder codec;
    size_t bytes;
    std::vector<size_t> pieces;
    uint32_t timestamps;  // of the first piece
  } const kCases[] = {
      {kNetEqPcm16b, 320, {320}, 0},                             // 20 ms
      {kNetEqPcm16b, 960, {480, 480}, 240},                      // 60 ms
      {kNetEqPcm16bWb, 1924, {962, 962}, 481},                   // a little more
      {kNetEqPcm16bWb2ch, 5120, {1280, 1280, 1280, 1280}, 320},  // 80 ms
      {kNetEqG722, 480, {240, 240}, 480},
      {kNetEqOpus, 5000, {5000}, 0},
  };
  for (const auto& c : kCases) {
    // The cases use the same payload type, and registering it twice would be refused.
    decoders_.Reset();
    Register(kSpeech, c.codec);
    std::vector<uint8_t> payload(c.bytes);
    // Numbered bytes, wrapping at 256, show whether pieces are lost or swapped when joined again.
    std::iota(payload.begin(), payload.end(), 0);
    PacketList packets = {{.payload_type = kSpeech, .timestamp = 500, .payload = payload}};
    ASSERT_EQ(PayloadSplitter::SplitAudio(packets, decoders_), PayloadSplitter::kOk);

    std::vector<size_t> pieces;
    std::vector<uint8_t> joined;
    for (const Packet& packet : packets) {
      // `pieces` holds the ones before this packet, so its size is the packet's index.
      EXPECT_EQ(packet.timestamp, 500 + pieces.size() * c.timestamps) << c.codec;
      pieces.push_back(packet.payload.size());
      joined.insert(joined.end(), packet.payload.begin(), packet.payload.end());
    }
    EXPECT_EQ(pieces, c.pieces) << c.codec;
    EXPECT_EQ(joined, payload);
  }
  PacketList unknown = {{.payload_type = kOther}};
  EXPECT_EQ(PayloadSplitter::SplitAudio(unknown, decoders_), PayloadSplitter::kUnknownPayloadType);
}

TEST_F(SplitterWithDecodersTest, CutsWholeFrames) {
  const Packet packet = {.timestamp = 100, .payload = {1, 2, 3, 4}};
  PacketList frames;
  // Four bytes aren't a multiple of three. Neither this call nor the next adds frames, so the list
  // at the end has just the two of the third call.
  EXPECT_EQ(PayloadSplitter::SplitByFrames(packet, 3, 160, frames), PayloadSplitter::kFrameSplitError);
  EXPECT_EQ(PayloadSplitter::SplitByFrames(packet, 4, 160, frames), PayloadSplitter::kNoSplit);
  EXPECT_EQ(PayloadSplitter::SplitByFrames(packet, 2, 160, frames), PayloadSplitter::kOk);
  EXPECT_THAT(frames, ElementsAre(IsPacket(0, 100, true, {1, 2}), IsPacket(0, 260, true, {3, 4})));
}

// A decoder whose payloads carry the frame 20 ms before their own.
class FecDecoder : public AudioDecoder {
 public:
  FecDecoder() : AudioDecoder(kNetEqOpus) {}
  int Decode(std::span<const uint8_t>, std::span<int16_t>, SpeechType*) override { return 0; }
  int Init() override { return 0; }
  // The first byte of the payload serves as the flag, so payloads mustn't be empty.
  bool PacketHasFec(std::span<const uint8_t> payload) const override { return payload[0] == 1; }
  int PacketDurationRedundant(std::span<const uint8_t>) const override { return 320; }
};

TEST_F(SplitterWithDecodersTest, DoublesPacketsThatCarryTheFrameBefore) {
  FecDecoder decoder;
  // The codec given here matters: for one other than Opus, the splitter answers a payload with an
  // earlier frame with kFecSplitError.
  ASSERT_EQ(decoders_.InsertExternal(kSpeech, kNetEqOpus, 16000, &decoder), DecoderDatabase::kOk);
  PacketList packets = {{.payload_type = kSpeech, .timestamp = 1000, .payload = {0}},
                        {.payload_type = kSpeech, .timestamp = 2000, .payload = {1}}};
  EXPECT_EQ(PayloadSplitter::SplitFec(packets, decoders_), PayloadSplitter::kOk);
  // Only the second packet is doubled. Its copy is at 2000 - 320 = 1680, has the same payload and
  // stands right before it.
  EXPECT_THAT(packets, ElementsAre(IsPacket(kSpeech, 1000, true, {0}), IsPacket(kSpeech, 1680, false, {1}),
                                   IsPacket(kSpeech, 2000, true, {1})));
}

}  // namespace
}  // namespace VoctaRTC
