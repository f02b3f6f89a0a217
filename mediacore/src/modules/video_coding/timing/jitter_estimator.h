#pragma once

#include <cstdint>

#include "modules/video_coding/timing/line_estimate.h"
#include "modules/video_coding/timing/rtt_filter.h"

namespace VoctaRTC {

// The delay that the receiver must absorb: the time that the largest frame takes longer than an average one,
// plus random jitter, plus a round trip where frames need retransmissions.
class VCMJitterEstimator {
 public:
  explicit VCMJitterEstimator(int32_t trace_id) : trace_id_(trace_id), rtt_(trace_id) {}

  void Reset() { *this = VCMJitterEstimator(trace_id_); }

  // `frame_delay_ms` is a VCMInterFrameDelay. An incomplete frame can only raise the estimate.
  void UpdateEstimate(int64_t frame_delay_ms, uint32_t frame_bytes, bool incomplete);
  void UpdateMaxFrameSize(uint32_t frame_bytes);
  void UpdateRtt(uint32_t rtt_ms) { rtt_.Update(rtt_ms); }
  void FrameNacked();
  void ResetNackCount() { nack_count_ = 0; }

  // In ms.
  uint32_t GetJitterEstimate(double rtt_multiplier);

 private:
  void UpdateFrameSizes(double frame_bytes, bool incomplete);
  void UpdateRandomJitter(double deviation_ms, bool incomplete);
  void UpdateChannel(double deviation_ms, double size_change);
  double CalculateEstimate();
  void TraceState();

  int32_t trace_id_;
  VCMRttFilter rtt_;
  int nack_count_ = 0;

  double average_bytes_ = 500;
  double size_variance_ = 100;
  double max_bytes_ = 500;
  uint32_t previous_bytes_ = 0;
  double first_sizes_sum_ = 0;
  int first_sizes_count_ = 0;

  // The frame delay in ms over the change of size in bytes.
  LineEstimate channel_ = {.slope = 1.5625e-5, .offset = 0, .covariance = {{1e-4, 0}, {0, 1e2}}};
  double noise_average_ = 0;
  double noise_variance_ = 4;
  int noise_filter_length_ = 1;

  double previous_estimate_ = -1;
  double filtered_estimate_ = 0;
  int startup_count_ = 0;
};

}  // namespace VoctaRTC
