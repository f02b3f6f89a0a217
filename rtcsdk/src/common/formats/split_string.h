#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace vocta::rtc {

// Returns the pieces between delimiters, empty ones too; but nothing follows a delimiter at the end.
inline std::vector<std::string> splitString(std::string_view text, char delimiter) {
  std::vector<std::string> pieces;
  while (!text.empty()) {
    const size_t end = std::min(text.find(delimiter), text.size());
    pieces.emplace_back(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return pieces;
}

// Joins the texts that `format` makes of the elements, with the separator between them.
std::string joinStrings(const auto& elements, std::string_view separator, auto format) {
  std::string text;
  std::string_view before;
  for (const auto& element : elements) text.append(std::exchange(before, separator)).append(format(element));
  return text;
}

}  // namespace vocta::rtc
