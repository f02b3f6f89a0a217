#pragma once

#include <string>

namespace VoctaRTC {

// File extensions, which are always the last three characters of a path.
class AudioFileUtility {
 public:
  static std::string ToLower(std::string text);
  static std::string GetFileExtension(const std::string& path);  // in lower case
  static std::string ToLowerFileExtension(const std::string& path);
  static bool CheckFileExtension(const std::string& path, const std::string& extension);
};

}  // namespace VoctaRTC
