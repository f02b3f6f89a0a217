#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace vocta::rtc {

// For tests: pictures and sound as another program publishes them, and as it sees them again.

// The brightness of each point.
using Picture = std::vector<uint8_t>;
constexpr int kWidth = 64;
constexpr int kHeight = 48;

struct FlvSample {
  std::string stream;
  std::vector<std::string> aacFrames;
};

// Makes H.264 with several slices for each picture, and as many frames of AAC.
FlvSample makeFlvSample(const std::vector<Picture>& pictures);

// Decodes frames. Each element of `frames` holds the units of one picture behind start codes.
std::vector<Picture> decodeH264(const std::vector<std::string>& frames);

}  // namespace vocta::rtc
