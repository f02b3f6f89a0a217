#pragma once

#include <cstdint>

namespace VoctaRTC {

// Tags the trace lines of one part of a coding module. The module's id may be any user id.
constexpr int32_t VCMId(int32_t module_id, int32_t part_id = 0) {
  return static_cast<int32_t>(static_cast<uint32_t>(module_id) * 65536 + part_id);
}

}  // namespace VoctaRTC
