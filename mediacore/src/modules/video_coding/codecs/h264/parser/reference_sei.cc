/*
 * Writes and reads an SEI message with one or two 32-bit picture numbers, lowest byte first.
 * generate_SEI adds the escape bytes itself, while InterpretSEI expects them to be gone already.
 */
#include "modules/video_coding/codecs/h264/parser/reference_sei.h"

#include <algorithm>

#include "modules/video_coding/codecs/h264/parser/marking.h"
#include "modules/video_coding/codecs/h264/parser/nal_unit.h"

namespace VoctaRTC {
namespace {

constexpr uint8_t kTrailingBits = 0x80;
constexpr size_t kIdBytes = 4;

// Reads a type or a size, which is the sum of bytes up to the first that isn't 255.
size_t TakeNumber(std::span<const uint8_t>& bytes) {
  size_t number = 0;
  // The bytes 255 and 10 give 265. Running out of bytes also ends the number.
  for (uint8_t byte = 0xFF; byte == 0xFF && !bytes.empty(); bytes = bytes.subspan(1))
    number += byte = bytes[0];
  return number;
}

std::optional<uint32_t> ReadId(std::span<const uint8_t> payload, size_t offset) {
  if (payload.size() < offset + kIdBytes) return std::nullopt;
  uint32_t id = 0;
  for (size_t i = 0; i < kIdBytes; ++i) id |= uint32_t{payload[offset + i]} << 8 * i;
  return id;
}

}  // namespace

void SEI_264::InterpretSEI(std::span<const uint8_t> rbsp) {
  do {
    const size_t type = TakeNumber(rbsp);
    const size_t size = TakeNumber(rbsp);
    // A size beyond the end is cut to what is left, and ReadId then gives no number if too few
    // bytes remain.
    const auto payload = rbsp.first(std::min(size, rbsp.size()));
    if (type == kReferenceSeiType) frame_ids = {ReadId(payload, 0), ReadId(payload, kIdBytes)};
    rbsp = rbsp.subspan(payload.size());
  } while (!rbsp.empty() && rbsp[0] != kTrailingBits);
}

void SEI_264::generate_SEI(std::vector<uint8_t>* stream) const {
  const uint8_t size = frame_ids[1] ? 2 * kIdBytes : kIdBytes;
  stream->insert(stream->end(), kStartCode.begin(), kStartCode.end());
  stream->insert(stream->end(), {kNalSei, kReferenceSeiType, size});
  for (size_t i = 0; i < size; ++i) {
    // The first number must be set, even when only the second is of interest.
    const uint8_t byte = *frame_ids[i / kIdBytes] >> 8 * (i % kIdBytes);
    // Two zeros followed by a byte up to 3 could pass for a start code, so a 3 goes between them.
    // The number 0 is written as 0 0 3 0 0.
    if (byte <= 3 && stream->end()[-1] == 0 && stream->end()[-2] == 0) stream->push_back(3);
    stream->push_back(byte);
  }
  stream->push_back(kTrailingBits);
}

}  // namespace VoctaRTC
