#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "modules/rtp_rtcp/bitrate/bwe_defines.h"

namespace VoctaRTC {

struct OverUseDetectorOptions {
  using Vector = std::array<double, 2>;  // slope, offset
  using Matrix = std::array<Vector, 2>;

  double initial_slope = 8.0 / 512;
  double initial_offset = 0;
  Matrix initial_e = {{{100, 0}, {0, 0.1}}};
  Vector initial_process_noise = {1e-10, 0.01};
  double initial_avg_noise = 0;
  double initial_var_noise = 50;
  double initial_threshold = 25;
};

// Tells from the arrival of one stream's frames whether a queue on its path grows or drains. A Kalman filter
// explains how much later than due each frame came, in ms, as a slope times its growth in bytes, plus an
// offset, which is the change of the queue.
class OveruseDetector {
 public:
  explicit OveruseDetector(const OverUseDetectorOptions& options = {}) : options_(options) {}

  // The timestamp runs at 90 kHz.
  void Update(uint32_t packet_size, uint32_t rtp_timestamp, int64_t arrival_time_ms);
  // Near the maximum, it looks twice as closely.
  void SetRateControlRegion(RateControlRegion region);

  BandwidthUsage State() const { return hypothesis_; }
  double NoiseVar() const { return var_noise_; }
  int64_t time_of_last_received_packet() const { return last_packet_time_ms_; }

 private:
  using Vector = OverUseDetectorOptions::Vector;

  struct FrameSample {
    uint32_t timestamp = 0;
    uint32_t size = 0;
    int64_t complete_time_ms = 0;
  };

  void UpdateKalman(const FrameSample& frame, const FrameSample& previous);
  double UpdateMinFramePeriod(double period_ms);
  void AddProcessNoise(double min_period_ms);
  void UpdateNoiseEstimate(double residual, double min_period_ms);
  void Correct(const Vector& h, double residual);
  void Detect(double period_ms);
  double Trend() const;

  const OverUseDetectorOptions options_;
  std::optional<FrameSample> current_frame_;
  std::optional<FrameSample> previous_frame_;
  int num_of_deltas_ = 0;
  double slope_ = options_.initial_slope;
  double offset_ = options_.initial_offset;
  double previous_offset_ = 0;
  OverUseDetectorOptions::Matrix e_ = options_.initial_e;
  double avg_noise_ = options_.initial_avg_noise;
  double var_noise_ = options_.initial_var_noise;
  double threshold_ = options_.initial_threshold;
  std::array<double, 60> periods_ms_ = {};  // a ring
  size_t periods_seen_ = 0;
  std::optional<double> time_over_using_ms_;
  int over_use_counter_ = 0;
  BandwidthUsage hypothesis_ = kBwNormal;
  int64_t last_packet_time_ms_ = -1;
};

}  // namespace VoctaRTC
