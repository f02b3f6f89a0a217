#pragma once

#include <cstdint>
#include <span>

namespace VoctaRTC {

// Finds the picture size in an H.264 sequence parameter set. Sets with scaling lists aren't supported.
class H264SpsParser {
 public:
  // `sps` is what follows the NAL unit header, and is lent.
  explicit H264SpsParser(std::span<const uint8_t> sps) : sps_(sps) {}

  bool Parse();
  // Both are 0 until a parse has succeeded.
  uint16_t width() const { return width_; }
  uint16_t height() const { return height_; }

 private:
  const std::span<const uint8_t> sps_;
  uint16_t width_ = 0;
  uint16_t height_ = 0;
};

}  // namespace VoctaRTC
