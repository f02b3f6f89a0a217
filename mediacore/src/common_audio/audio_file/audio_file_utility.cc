#include "common_audio/audio_file/audio_file_utility.h"

#include <algorithm>

namespace VoctaRTC {
namespace {

size_t ExtensionStart(const std::string& path) { return path.size() - std::min<size_t>(path.size(), 3); }

}  // namespace

std::string AudioFileUtility::ToLower(std::string text) {
  for (char& c : text) {
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
  }
  return text;
}

std::string AudioFileUtility::GetFileExtension(const std::string& path) {
  return ToLower(path.substr(ExtensionStart(path)));
}

std::string AudioFileUtility::ToLowerFileExtension(const std::string& path) {
  return path.substr(0, ExtensionStart(path)) + GetFileExtension(path);
}

bool AudioFileUtility::CheckFileExtension(const std::string& path, const std::string& extension) {
  return GetFileExtension(path) == ToLower(extension);
}

}  // namespace VoctaRTC
