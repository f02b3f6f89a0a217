#pragma once

#include <string>
#include <string_view>

namespace vocta::rtc {

// Turns whole strings into the zlib format and back. Both return 0, or -1 and leave `output` as it was.
struct ZipUtil {
  static int compressString(std::string_view input, std::string& output);
  // Refuses data that would be longer than 65,536 bytes.
  static int uncompressString(std::string_view input, std::string& output);
};

}  // namespace vocta::rtc
