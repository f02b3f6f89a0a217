// What the sessions share.
#pragma once

#include <VideoToolbox/VideoToolbox.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

struct AVCodecContext;
struct AVFrame;
struct AVPacket;

namespace platform::video_toolbox {

// What a test has ordered; a session takes each with exchange().
extern std::atomic<OSStatus> nextFailure;
extern std::atomic<bool> nextFrameDropped;
extern std::atomic<bool> nextSampleSplit;

extern std::atomic<int> sessionCount;
void recordProperty(CFStringRef key, std::vector<int64_t> numbers);

using Unit = std::span<const uint8_t>;
inline constexpr int kLengthBytes = 4;

// Returns nothing when the lengths don't add up.
std::optional<std::vector<Unit>> splitAvcc(std::span<const uint8_t> sample);
// Other units hold no picture data.
bool isSlice(Unit unit);
bool isParameterSet(Unit unit);

struct AvReleaser {
  void operator()(AVCodecContext* context) const;
  void operator()(AVFrame* frame) const;
  void operator()(AVPacket* packet) const;
};
template <typename T>
using AvOwned = std::unique_ptr<T, AvReleaser>;

}  // namespace platform::video_toolbox
