#pragma once

#include <cstdint>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {

// A process has one video engine.
inline constexpr int32_t kVideoEngineId = 0;

// The trace id of one of an engine's parts, or of the engine itself.
constexpr int32_t ViEId(int32_t engine_id, int32_t part_id = -1) {
  return engine_id * 65536 + (part_id == -1 ? 0xFFFF : part_id);
}

// Adds the lines of one part of the video engine to the trace.
struct ViETrace {
  int32_t id = kVideoEngineId;
  TraceModule module = kTraceVideo;

  [[gnu::format(printf, 3, 4)]] void operator()(TraceLevel level, const char* format, ...) const;
  // Adds an error and returns -1.
  [[gnu::format(printf, 2, 3)]] int Fail(const char* format, ...) const;
};

}  // namespace VoctaRTC

namespace vocta::media {

using enum VoctaRTC::TraceLevel;

inline constexpr VoctaRTC::ViETrace videoTrace;
inline constexpr VoctaRTC::ViETrace pipelineTrace{-1, VoctaRTC::kTraceVideoPipeline};
inline constexpr VoctaRTC::ViETrace rendererTrace{-1, VoctaRTC::kTraceVideoRenderer};
inline constexpr VoctaRTC::ViETrace chatEngineTrace{-1, VoctaRTC::kTraceChatEngine};

}  // namespace vocta::media
