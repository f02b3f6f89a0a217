#include "video_engine/participants/participant.h"

#include <utility>

#include "video_engine/video_trace.h"

namespace vocta {

using media::pipelineTrace;

Participant::Participant(uint32_t uid) : uid(uid) {
  pipelineTrace(VoctaRTC::kTraceInfo, "Create participant %u", uid);
}

Participant::~Participant() {
  pipelineTrace(VoctaRTC::kTraceInfo, "Delete participant %u", uid);
  if (!boundView) return;
  pipelineTrace(VoctaRTC::kTraceInfo, "[DEBUG] release participant: mode %d window %lld", renderMode,
                reinterpret_cast<long long>(boundView.get()));
}

void Participant::forgetLastFrame() { VoctaRTC::I420VideoFrame().SwapFrame(&lastFrame); }

void Participant::forgetLastFrameIfGone() {
  if (isGone && !boundView) forgetLastFrame();
}

std::shared_ptr<media::ReceivePipeline> Participant::deletePipeline() {
  file = nullptr;
  lastPacketMs = 0;
  lastVideoMs = 0;
  decoded = false;
  return std::exchange(pipeline, nullptr);
}

}  // namespace vocta
