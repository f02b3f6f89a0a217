#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace VoctaRTC {

// Our own SEI message: the sender's numbers of the pictures that a picture predicts from. With it a receiver
// notices that it holds another picture under the same frame_num or long-term index.
struct SEI_264 {
  // Looks for the message among those of one SEI unit.
  void InterpretSEI(std::span<const uint8_t> rbsp);
  // Appends a whole unit, with its start code: at most 19 bytes.
  void generate_SEI(std::vector<uint8_t>* stream) const;

  std::array<std::optional<uint32_t>, 2> frame_ids;  // of each list's first entry
};

}  // namespace VoctaRTC
