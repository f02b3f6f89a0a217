#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace vocta::rtc {

// For test programs without a media engine: keeps the lines of the log, of every level, while it lives.
class TestLog {
 public:
  TestLog();
  ~TestLog();
  TestLog(const TestLog&) = delete;
  TestLog& operator=(const TestLog&) = delete;

  // Returns the lines since the last call that contain `text`. The others are forgotten too.
  std::vector<std::string> take(std::string_view text);

 private:
  const uint32_t m_oldFilter;
};

}  // namespace vocta::rtc
