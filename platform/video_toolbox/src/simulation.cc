#include "simulation.h"

#include <map>
#include <mutex>
#include <string>

#include "platform/cf_object.h"
#include "platform/simulated_video_toolbox.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/intreadwrite.h>
}

namespace platform::video_toolbox {
namespace {

std::mutex propertiesLock;
[[clang::no_destroy]] std::map<std::string, std::vector<int64_t>> properties;

int typeOf(Unit unit) { return unit.empty() ? 0 : unit[0] & 0x1F; }

}  // namespace

std::atomic<OSStatus> nextFailure = noErr;
std::atomic<bool> nextFrameDropped = false;
std::atomic<bool> nextSampleSplit = false;
std::atomic<int> sessionCount = 0;

void failNextCall(OSStatus status) { nextFailure = status; }
void dropNextFrame() { nextFrameDropped = true; }
void splitNextSample() { nextSampleSplit = true; }
int sessionsCreated() { return sessionCount; }

void recordProperty(CFStringRef key, std::vector<int64_t> numbers) {
  std::scoped_lock hold(propertiesLock);
  properties[textOf(key)] = std::move(numbers);
}

std::vector<int64_t> property(CFStringRef key) {
  std::scoped_lock hold(propertiesLock);
  return properties[textOf(key)];
}

std::optional<std::vector<Unit>> splitAvcc(std::span<const uint8_t> sample) {
  std::vector<Unit> units;
  while (!sample.empty()) {
    if (sample.size() < kLengthBytes) return std::nullopt;
    const size_t length = AV_RB32(sample.data());
    if (length > sample.size() - kLengthBytes) return std::nullopt;
    units.push_back(sample.subspan(kLengthBytes, length));
    sample = sample.subspan(kLengthBytes + length);
  }
  return units;
}

bool isSlice(Unit unit) { return typeOf(unit) == 1 || typeOf(unit) == 5; }
bool isParameterSet(Unit unit) { return typeOf(unit) == 7 || typeOf(unit) == 8; }

void AvReleaser::operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
void AvReleaser::operator()(AVFrame* frame) const { av_frame_free(&frame); }
void AvReleaser::operator()(AVPacket* packet) const { av_packet_free(&packet); }

}  // namespace platform::video_toolbox
