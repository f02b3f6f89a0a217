#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace VoctaRTC {

// Collects bytes. Grows by half its size, or more when that isn't enough.
class ByteBufferWriter {
 public:
  ByteBufferWriter() { bytes_.reserve(4096); }

  void WriteBytes(const void* source, size_t count) {
    const size_t needed = bytes_.size() + count;
    if (needed > bytes_.capacity()) bytes_.reserve(std::max(needed, bytes_.capacity() * 3 / 2));
    const auto* const begin = static_cast<const uint8_t*>(source);
    bytes_.insert(bytes_.end(), begin, begin + count);
  }

  const uint8_t* Data() const { return bytes_.data(); }
  size_t Length() const { return bytes_.size(); }
  size_t Capacity() const { return bytes_.capacity(); }

 private:
  std::vector<uint8_t> bytes_;
};

}  // namespace VoctaRTC
