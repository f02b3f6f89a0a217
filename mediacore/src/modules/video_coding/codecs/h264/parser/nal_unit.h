#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "system_wrappers/containers/bit_buffer.h"

namespace VoctaRTC {

enum NalUnitType : uint8_t { kNalSlice = 1, kNalIdrSlice = 5, kNalSei = 6, kNalSps = 7, kNalPps = 8 };

inline constexpr std::array<uint8_t, 4> kStartCode = {0, 0, 0, 1};

inline uint8_t NalTypeOf(uint8_t header) { return header & 0x1F; }

enum class ParseResult {
  kOk,
  kMalformed,
  kOutOfScope,  // valid H.264, with tools that the parser doesn't follow
};

// Takes the first unit off an Annex B stream: its bytes from the header on, without trailing zeros. The
// result is empty when the stream doesn't begin with a start code and a unit.
std::span<const uint8_t> TakeNalUnit(std::span<const uint8_t>& stream);

// One unit, with its emulation prevention removed.
struct NALU_264 {
  // Returns false for bytes that no unit may hold.
  bool Read(std::span<const uint8_t> unit);

  uint8_t nal_ref_idc = 0;
  uint8_t nal_unit_type = 0;
  std::vector<uint8_t> rbsp;  // behind the header
};

// Reads H.264's syntax elements, up to the trailing bits. After a failure every read gives 0, so a caller
// asks ok() once at its end, and in loops that the stream controls.
class VLC_264 {
 public:
  explicit VLC_264(std::span<const uint8_t> rbsp);

  uint32_t u(size_t bits);
  bool flag() { return u(1); }
  // A value above `max` is a failure.
  uint32_t ue(uint32_t max = UINT32_MAX);
  int32_t se(int32_t min = INT32_MIN, int32_t max = INT32_MAX);

  void Fail() { ok_ = false; }
  bool ok() const { return ok_; }

 private:
  uint32_t Checked(bool read, uint32_t value);

  BitBuffer bits_;
  size_t trailing_bits_ = 0;
  bool ok_ = true;
};

}  // namespace VoctaRTC
