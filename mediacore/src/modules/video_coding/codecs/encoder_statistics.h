#pragma once

#include <algorithm>
#include <cstdint>

#include "modules/video_coding/codecs/codec_records.h"
#include "modules/video_coding/codecs/receiver_feedback.h"

namespace VoctaRTC {

// What an encoder adds up between two calls of GetEncoderStatistics.
struct EncoderStatistics {
  // Leaves alone what not every encoder writes, and the averages when no frame was encoded.
  void WriteTo(EncoderStats* stats) const {
    stats->max_rtt_ms = counts.max_rtt_ms;
    stats->max_loss_percent = counts.max_loss_percent;
    stats->encode_time_ms = counts.encode_time_ms;
    stats->input_frames = counts.input_frames;
    stats->encoded_frames = counts.encoded_frames;
    stats->skipped_frames = counts.skipped_frames;
    stats->min_fec_level = counts.min_fec_level;
    if (counts.encoded_frames == 0) return;
    stats->average_qp = qp_sum / counts.encoded_frames;
    stats->average_target_kbps = target_kbps_sum / counts.encoded_frames;
    stats->average_max_bandwidth_kbps = max_bandwidth_sum / counts.encoded_frames;
  }

  // Called for each frame that was steered by the receivers' reports.
  void AddFeedback(const ReceiverFeedback& receivers, int32_t round_trip_ms, int32_t loss_percent,
                   int32_t fec_level, int32_t send_kbps) {
    counts.max_rtt_ms = std::max(counts.max_rtt_ms, round_trip_ms);
    counts.max_loss_percent = std::max(counts.max_loss_percent, loss_percent);
    if (receivers.fec_mode() == 0 && fec_level > 0 &&
        (counts.min_fec_level == 0 || fec_level < counts.min_fec_level)) {
      counts.min_fec_level = fec_level;
    }
    target_kbps_sum += send_kbps;
    max_bandwidth_sum += receivers.GetEstMaxVideoBandwidth();
  }

  EncoderStats counts;
  int64_t qp_sum = 0;
  int64_t target_kbps_sum = 0;
  int64_t max_bandwidth_sum = 0;
};

}  // namespace VoctaRTC
