#pragma once

#include <algorithm>
#include <cstdint>

namespace VoctaRTC {

struct DesktopVector {
  int32_t x = 0;
  int32_t y = 0;

  DesktopVector operator-(const DesktopVector& other) const { return {x - other.x, y - other.y}; }
  bool operator==(const DesktopVector&) const = default;
};

struct DesktopSize {
  int32_t width = 0;
  int32_t height = 0;

  bool operator==(const DesktopSize&) const = default;
};

// Right and bottom are exclusive.
struct DesktopRect {
  int32_t left = 0;
  int32_t top = 0;
  int32_t right = 0;
  int32_t bottom = 0;

  static DesktopRect MakeXYWH(int32_t x, int32_t y, int32_t width, int32_t height) {
    return {x, y, x + width, y + height};
  }
  static DesktopRect MakeSize(DesktopSize size) { return {0, 0, size.width, size.height}; }

  int32_t width() const { return right - left; }
  int32_t height() const { return bottom - top; }
  DesktopSize size() const { return {width(), height()}; }
  DesktopVector top_left() const { return {left, top}; }
  bool is_empty() const { return left >= right || top >= bottom; }
  bool Contains(DesktopVector point) const {
    return point.x >= left && point.x < right && point.y >= top && point.y < bottom;
  }

  // An empty result is all zeros.
  void IntersectWith(const DesktopRect& other) {
    *this = {std::max(left, other.left), std::max(top, other.top), std::min(right, other.right),
             std::min(bottom, other.bottom)};
    if (is_empty()) *this = {};
  }
  void Translate(int32_t dx, int32_t dy) { *this = {left + dx, top + dy, right + dx, bottom + dy}; }

  bool operator==(const DesktopRect&) const = default;
};

}  // namespace VoctaRTC
