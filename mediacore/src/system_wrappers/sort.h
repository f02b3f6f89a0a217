#pragma once

#include <cstdint>

namespace VoctaRTC {

enum Type : int32_t {
  kInt8 = 0,
  kUint8 = 1,
  kInt16 = 2,
  kUint16 = 3,
  kInt32 = 4,
  kUint32 = 5,
  kInt64 = 6,
  kUint64 = 7,
  kFloat32 = 8,
  kFloat64 = 9,
};

// Sorts in ascending order and in place. Returns 0, or -1 for null.
int32_t Sort(void* data, uint32_t count, Type type);

}  // namespace VoctaRTC
