#pragma once

#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>

// For tests that hold bytes against what they must be.
namespace vocta::rtc {

std::string toHex(const auto& bytes) {
  std::string text;
  for (const auto byte : bytes) {
    char digits[3];
    std::snprintf(digits, sizeof digits, "%02x", static_cast<uint8_t>(byte));
    text += digits;
  }
  return text;
}

inline std::string fromHex(std::string_view text) {
  std::string bytes;
  for (; text.size() >= 2; text.remove_prefix(2))
    bytes += static_cast<char>(std::stoi(std::string(text.substr(0, 2)), nullptr, 16));
  return bytes;
}

}  // namespace vocta::rtc
