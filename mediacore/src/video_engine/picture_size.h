#pragma once

#include <cstdint>

namespace VoctaRTC {

// Aligned so that it can be atomic without a lock.
struct alignas(8) PictureSize {
  int32_t width = 0;
  int32_t height = 0;

  constexpr int64_t Area() const { return int64_t{width} * height; }
  constexpr bool IsSet() const { return width > 0 && height > 0; }
  float Aspect() const { return static_cast<float>(width) / static_cast<float>(height); }
  bool operator==(const PictureSize&) const = default;
};

}  // namespace VoctaRTC

namespace vocta::media {
using VoctaRTC::PictureSize;
}
