#pragma once

#include <cstdint>
#include <vector>

namespace VoctaRTC {

inline constexpr int32_t kMaxReferences = 16;

// The payload type of our own SEI message, which names the pictures that a picture predicts from: for each,
// the sender's number in 4 bytes, the lowest first.
inline constexpr uint8_t kReferenceSeiType = 99;

// H.264's memory management control operations.
enum class MarkingOperation : uint32_t {
  kEnd = 0,
  kUnmarkShortTerm = 1,
  kUnmarkLongTerm = 2,
  kShortTermToLongTerm = 3,
  kLimitLongTerm = 4,
  kUnmarkAll = 5,
  kCurrentToLongTerm = 6,
};

struct MarkingCommand {
  MarkingOperation operation;
  uint32_t difference = 0;  // names a short-term picture: its frame_num is this and 1 below the current one
  uint32_t index = 0;       // of a long-term picture; for kLimitLongTerm the count of indices

  bool operator==(const MarkingCommand&) const = default;
};

// What a reference picture's slice header says about the pictures to keep.
using Marking = std::vector<MarkingCommand>;

}  // namespace VoctaRTC
