/*
 * Rewrites lists of received packets into smaller ones, working on bytes and on lengths taken from
 * the codec. RED payloads have to be unpacked first, because the other list operations look at the
 * payload type of what is inside. Unpacking puts the primary block in front, which is how the
 * check for foreign codecs finds the main one. The pieces inherit the identity of their packet and
 * get timestamps of their own.
 */
#include "modules/audio_coding/neteq/buffers/payload_splitter.h"

#include <algorithm>
#include <cstddef>
#include <span>
#include <utility>

#include "modules/audio_coding/neteq/buffers/decoder_database.h"

namespace VoctaRTC {
namespace {

// A payload that is a part of another one.
Packet MakePiece(const Packet& packet, uint32_t timestamp, std::span<const uint8_t> payload) {
  // The sequence number is shared by all pieces, so the timestamp has to tell them apart. The sync
  // flag and waiting time start from their defaults.
  return {.payload_type = packet.payload_type,
          .sequence_number = packet.sequence_number,
          .timestamp = timestamp,
          .ssrc = packet.ssrc,
          .payload = {payload.begin(), payload.end()},
          .primary = packet.primary};
}

// A block that a RED payload announces. The primary block comes last and fills what the others leave.
struct RedBlock {
  uint8_t payload_type;
  uint32_t timestamp_offset;
  size_t length;
  bool primary;
};

// Appends the blocks of one RED payload, newest first. Returns false if a length doesn't fit.
bool UnpackRed(const Packet& red, PacketList& unpacked) {
  std::span<const uint8_t> rest = red.payload;
  std::vector<RedBlock> blocks;
  // A set top bit means a header of four bytes with another one after it. The header of the
  // primary block is a single byte with that bit clear.
  while (!rest.empty() && (rest[0] & 0x80) != 0) {
    if (rest.size() < 4) return false;
    // Seven bits of type, 14 of offset, 10 of length. The bytes 0xE0, 0x02, 0x81, 0x04 give type
    // 96, offset 2 * 64 + 32 = 160 and length 256 + 4 = 260.
    blocks.push_back({.payload_type = static_cast<uint8_t>(rest[0] & 0x7F),
                      .timestamp_offset = static_cast<uint32_t>(rest[1] << 6 | rest[2] >> 2),
                      .length = static_cast<size_t>((rest[2] & 3) << 8 | rest[3]),
                      .primary = false});
    rest = rest.subspan(4);
  }
  if (rest.empty()) return false;
  blocks.push_back({.payload_type = rest[0], .timestamp_offset = 0, .length = 0, .primary = true});
  rest = rest.subspan(1);

  PacketList pieces;
  for (const RedBlock& block : blocks) {
    // The length 0 of the primary block always fits, so only a redundant block can end the loop
    // early.
    if (block.length > rest.size()) break;
    const std::span<const uint8_t> data = block.primary ? rest : rest.first(block.length);
    Packet piece = MakePiece(red, red.timestamp - block.timestamp_offset, data);
    piece.payload_type = block.payload_type;
    piece.primary = block.primary;
    // The primary block comes last in the payload, so adding at the front puts it first.
    pieces.push_front(std::move(piece));
    rest = rest.subspan(data.size());
  }
  const bool complete = pieces.size() == blocks.size();
  unpacked.splice(unpacked.end(), pieces);
  return complete;
}

constexpr int kMinSplitMs = 40;

struct SampleCodec {
  NetEqDecoder codec_type;
  int bytes_per_ms;
  int timestamps_per_ms;
};
// Bytes count all channels, timestamps count one: 16-bit stereo at 8 kHz has 2 * 2 * 8 = 32 bytes
// but 8 timestamps per ms. G.722 has 16, as its timestamps here count output samples.
constexpr SampleCodec kSampleCodecs[] = {
    {kNetEqPcmu, 8, 8},
    {kNetEqPcma, 8, 8},
    {kNetEqPcmu2ch, 16, 8},
    {kNetEqPcma2ch, 16, 8},
    {kNetEqPcm16b, 16, 8},
    {kNetEqPcm16bWb, 32, 16},
    {kNetEqPcm16bSwb32, 64, 32},
    {kNetEqPcm16bSwb48, 96, 48},
    {kNetEqPcm16b2ch, 32, 8},
    {kNetEqPcm16bWb2ch, 64, 16},
    {kNetEqPcm16bSwb32_2ch, 128, 32},
    {kNetEqPcm16bSwb48_2ch, 192, 48},
    {kNetEqPcm16b5ch, 80, 8},
    {kNetEqG722, 8, 16},
};

}  // namespace

PayloadSplitter::Result PayloadSplitter::SplitRed(PacketList& packets) {
  PacketList unpacked;
  bool complete = true;
  // `&=` doesn't short-circuit, so the packets after a faulty one are unpacked too.
  for (const Packet& red : packets) complete &= UnpackRed(red, unpacked);
  packets = std::move(unpacked);
  return complete ? kOk : kRedLengthMismatch;
}

int PayloadSplitter::CheckRedPayloads(PacketList& packets, const DecoderDatabase& decoders) {
  const auto carries_speech = [&](const Packet& packet) {
    return !decoders.IsDtmf(packet.payload_type) && !decoders.IsComfortNoise(packet.payload_type);
  };
  const auto main = std::ranges::find_if(packets, carries_speech);
  if (main == packets.end()) return 0;
  const uint8_t main_type = main->payload_type;
  return static_cast<int>(packets.remove_if(
      [&](const Packet& packet) { return carries_speech(packet) && packet.payload_type != main_type; }));
}

PayloadSplitter::Result PayloadSplitter::SplitFec(PacketList& packets, DecoderDatabase& decoders) {
  for (auto packet = packets.begin(); packet != packets.end(); ++packet) {
    const DecoderDatabase::DecoderInfo* info = decoders.GetDecoderInfo(packet->payload_type);
    if (info == nullptr) return kUnknownPayloadType;
    if (packet->sync) continue;
    const AudioDecoder* decoder = decoders.GetDecoder(packet->payload_type);
    if (decoder == nullptr || !decoder->PacketHasFec(packet->payload)) continue;
    if (info->codec_type != kNetEqOpus && info->codec_type != kNetEqOpus2ch) return kFecSplitError;

    Packet earlier = *packet;
    // A packet at 2000 whose copy lasts 320 gives one at 1680. Both hold the whole payload, and
    // the primary flag tells them apart.
    earlier.timestamp -= static_cast<uint32_t>(decoder->PacketDurationRedundant(packet->payload));
    earlier.primary = false;
    // Goes in before the current packet, so the loop doesn't visit the copy and split it again.
    packets.insert(packet, std::move(earlier));
  }
  return kOk;
}

PayloadSplitter::Result PayloadSplitter::SplitAudio(PacketList& packets, const DecoderDatabase& decoders) {
  for (auto packet = packets.begin(); packet != packets.end();) {
    const DecoderDatabase::DecoderInfo* info = decoders.GetDecoderInfo(packet->payload_type);
    if (info == nullptr) return kUnknownPayloadType;
    const auto codec = std::ranges::find(kSampleCodecs, info->codec_type, &SampleCodec::codec_type);
    if (packet->sync || codec == std::end(kSampleCodecs) ||
        packet->payload.size() < static_cast<size_t>(kMinSplitMs * codec->bytes_per_ms)) {
      ++packet;
      continue;
    }
    // The pieces hold their own bytes, so the packet can be erased afterwards. They stand before
    // it and aren't visited again.
    packets.splice(packet, SplitBySamples(*packet, codec->bytes_per_ms, codec->timestamps_per_ms));
    packet = packets.erase(packet);
  }
  return kOk;
}

PacketList PayloadSplitter::SplitBySamples(const Packet& packet, int bytes_per_ms, int timestamps_per_ms) {
  // Halves until a piece is below 40 ms. At 64 bytes per ms, 5120 bytes (80 ms) become 2560, which
  // is still 40 ms, and then 1280.
  size_t chunk = packet.payload.size();
  while (chunk >= static_cast<size_t>(kMinSplitMs * bytes_per_ms)) chunk /= 2;
  const auto timestamps_per_chunk = static_cast<uint32_t>(chunk * timestamps_per_ms / bytes_per_ms);

  PacketList pieces;
  uint32_t timestamp = packet.timestamp;
  for (std::span<const uint8_t> rest = packet.payload; !rest.empty(); timestamp += timestamps_per_chunk) {
    // The last piece takes what the halving rounded off: 1925 bytes at 32 per ms are cut into 962
    // and 963.
    const size_t length = rest.size() >= 2 * chunk ? chunk : rest.size();
    pieces.push_back(MakePiece(packet, timestamp, rest.first(length)));
    rest = rest.subspan(length);
  }
  return pieces;
}

PayloadSplitter::Result PayloadSplitter::SplitByFrames(const Packet& packet, int bytes_per_frame,
                                                       int timestamps_per_frame, PacketList& frames) {
  // The frame size must not be 0. An empty payload passes and adds no frames.
  if (packet.payload.size() % bytes_per_frame != 0) return kFrameSplitError;
  // Nothing is added to `frames` here; the caller goes on with the packet itself.
  if (packet.payload.size() == static_cast<size_t>(bytes_per_frame)) return kNoSplit;
  uint32_t timestamp = packet.timestamp;
  for (std::span<const uint8_t> rest = packet.payload; !rest.empty(); rest = rest.subspan(bytes_per_frame)) {
    frames.push_back(MakePiece(packet, timestamp, rest.first(bytes_per_frame)));
    timestamp += timestamps_per_frame;
  }
  return kOk;
}

}  // namespace VoctaRTC
