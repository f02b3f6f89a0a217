/*
 * Turns Annex B bytes into syntax elements in three steps: TakeNalUnit cuts the next unit off the
 * stream, NALU_264 strips its emulation prevention, and VLC_264 reads fields from what is left.
 * The first two report a failure at once, while VLC_264 remembers it until it is asked.
 */
#include "modules/video_coding/codecs/h264/parser/nal_unit.h"

#include <algorithm>
#include <bit>

namespace VoctaRTC {
namespace {

constexpr uint8_t kEmulationPrevention = 3;

// Returns where two zeros in a row begin, at `from` or later, or else the size.
size_t FindZeroPair(std::span<const uint8_t> bytes, size_t from) {
  // Of two zeros in a row, one is at an index that a step of 2 visits, so looking at its
  // neighbours finds each pair.
  for (size_t i = from + 1; i < bytes.size(); i += 2) {
    if (bytes[i] != 0) continue;
    if (bytes[i - 1] == 0) return i - 1;
    if (i + 1 < bytes.size() && bytes[i + 1] == 0) return i;
  }
  return bytes.size();
}

std::span<const uint8_t> WithoutTrailingZeros(std::span<const uint8_t> bytes) {
  while (!bytes.empty() && bytes.back() == 0) bytes = bytes.first(bytes.size() - 1);
  return bytes;
}

}  // namespace

std::span<const uint8_t> TakeNalUnit(std::span<const uint8_t>& stream) {
  const size_t zeros =
      std::find_if(stream.begin(), stream.end(), [](uint8_t byte) { return byte; }) - stream.begin();
  if (zeros < 2 || zeros == stream.size() || stream[zeros] != 1) return {};
  stream = stream.subspan(zeros + 1);

  // Behind a unit, 0 0 0 1 first gives a pair with 0 behind it. The search moves on by one byte
  // and finds the pair before the 1; the zero left over is trimmed from the unit.
  size_t end = FindZeroPair(stream, 0);
  while (end + 2 < stream.size() && stream[end + 2] != 1) end = FindZeroPair(stream, end + 1);
  const auto unit = WithoutTrailingZeros(stream.first(end));
  stream = stream.subspan(end + 2 < stream.size() ? end : stream.size());
  return unit;
}

bool NALU_264::Read(std::span<const uint8_t> unit) {
  if (unit.empty()) return false;
  nal_ref_idc = unit[0] >> 5 & 3;
  nal_unit_type = NalTypeOf(unit[0]);

  rbsp.clear();
  for (size_t from = 1; from < unit.size();) {
    const size_t behind_pair = std::min(FindZeroPair(unit, from) + 2, unit.size());
    rbsp.insert(rbsp.end(), unit.begin() + from, unit.begin() + behind_pair);
    from = behind_pair;
    if (from == unit.size() || unit[from] > kEmulationPrevention) continue;
    // Behind two zeros, 0, 1 and 2 may not appear bare, and a 3 is only there to shield a byte of
    // 0 to 3 or to end the unit.
    if (unit[from++] != kEmulationPrevention) return false;
    if (from < unit.size() && unit[from] > kEmulationPrevention) return false;
  }
  return true;
}

VLC_264::VLC_264(std::span<const uint8_t> rbsp) : bits_(WithoutTrailingZeros(rbsp)) {
  // The lowest 1 in the last byte is the stop bit: 0x30 ends in 5 trailing bits.
  if (bits_.RemainingBits() > 0) trailing_bits_ = std::countr_zero(rbsp[bits_.RemainingBits() / 8 - 1]) + 1;
}

uint32_t VLC_264::Checked(bool read, uint32_t value) {
  ok_ = ok_ && read && bits_.RemainingBits() >= trailing_bits_;
  return ok_ ? value : 0;
}

uint32_t VLC_264::u(size_t bits) {
  uint32_t value = 0;
  const bool read = bits_.ReadBits(&value, bits);
  return Checked(read, value);
}

uint32_t VLC_264::ue(uint32_t max) {
  uint32_t value = 0;
  const bool read = ok_ && bits_.ReadExponentialGolomb(&value);
  return Checked(read && value <= max, value);
}

int32_t VLC_264::se(int32_t min, int32_t max) {
  const int64_t code = ue();
  // Codes 1, 2, 3, 4 stand for 1, -1, 2, -2.
  const int64_t value = code % 2 ? (code + 1) / 2 : -code / 2;
  return Checked(min <= value && value <= max, value);
}

}  // namespace VoctaRTC
