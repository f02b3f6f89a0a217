#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

// A raw frame of low-complexity AAC behind the header that the decoder wants to see. Empty when the frame is
// too long.
class AdtsFrame {
 public:
  AdtsFrame(std::span<const uint8_t> raw, int sample_rate, size_t channels);

  std::span<const uint8_t> bytes() const { return std::span(bytes_).first(length_); }

  // Whether a payload has such a header already, as our senders write it.
  static bool HasHeader(std::span<const uint8_t> payload) {
    return payload.size() >= 2 && payload[0] == 0xFF && payload[1] == 0xF1;
  }

 private:
  std::array<uint8_t, 1024> bytes_;
  size_t length_ = 0;
};
