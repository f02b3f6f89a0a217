#pragma once

#include <cstdint>

namespace vocta::media {

// What the media engine counts and measures of itself, for quality reports. Totals grow from the start of the
// process; the others are the latest values.
struct ChatEngineEventData {
  int32_t incidents[2] = {};  // totals that reports pass on; this platform's devices count none
  int32_t reserved[11] = {};
  int32_t processingBalance = 0;  // far-end blocks analysed against near-end blocks processed, plus 200
  int32_t echoDelayMs = 0;
  int32_t echoMetrics[4] = {};  // the echo canceller's first, fifth, sixth and fourth
  int32_t captureLoudness[3] = {};
  int32_t howlingState = 0;
  int32_t captureCalls = 0;  // per 20 ms, total
  int32_t playoutCalls = 0;
  int32_t silentFrames = 0;  // total
  int32_t outputRouting = 0;
  int32_t magicId = 0;
  int32_t recordCallbacks = 0;  // total
  int32_t playoutCallbacks = 0;
  int32_t encodedFrames = 0;
  int32_t sentPackets = 0;
  int32_t receivedPackets = 0;
  int32_t captureMs = 0;  // total time spent on captured blocks
  int32_t playoutMs = 0;
};
static_assert(sizeof(ChatEngineEventData) == 35 * sizeof(int32_t));

}  // namespace vocta::media
