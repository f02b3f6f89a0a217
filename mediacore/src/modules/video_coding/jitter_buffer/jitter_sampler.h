#pragma once

#include <cstdint>
#include <optional>

#include "modules/video_coding/jitter_buffer/frame_buffer.h"
#include "modules/video_coding/timing/inter_frame_delay.h"
#include "modules/video_coding/timing/jitter_estimator.h"

namespace VoctaRTC {

// Feeds the jitter estimator with the frames that leave the jitter buffer. One that leaves incomplete is held
// back as a sample, since more of it may come.
class JitterSampler {
 public:
  explicit JitterSampler(int32_t trace_id) : trace_id_(trace_id), estimator_(trace_id) {}

  void Reset() { *this = JitterSampler(trace_id_); }
  void RestartDelays() { delay_.Reset(); }
  void ForgetPendingFrame() { pending_.reset(); }

  void OnPacket(const VCMPacket& packet, int64_t now_ms);
  void OnFrameTaken(const VCMFrameBuffer& frame);

  VCMJitterEstimator& estimator() { return estimator_; }

 private:
  struct Sample {
    uint32_t timestamp;
    uint32_t bytes;
    int64_t latest_packet_ms;
  };

  void FeedPendingFrame();
  void Feed(const Sample& sample, bool incomplete);

  int32_t trace_id_;
  VCMJitterEstimator estimator_;
  VCMInterFrameDelay delay_;
  std::optional<Sample> pending_;
};

}  // namespace VoctaRTC
