// What the echo canceller measures of itself.
#pragma once

#include <array>
#include <memory>

#include "modules/audio_processing/echo_canceller/block_spectrum.h"
#include "modules/audio_processing/echo_canceller/delay_estimator.h"

namespace VoctaRTC::aec {

// A ratio of powers over time, in dB.
struct EchoStatistic {
  static constexpr float kUnknown = -50;

  // The average follows `instant_db`; all else `db`.
  void Add(float instant_db, float db);

  float instant = kUnknown;
  float average = kUnknown;
  float minimum = -kUnknown;
  float maximum = kUnknown;
  float upper_mean = kUnknown;  // of the values above the average
  float sum = 0;
  float upper_sum = 0;
  int count = 0;
  int upper_count = 0;
};

// A signal's power: its average over about a second, and the floor beneath it.
class PowerLevel {
 public:
  void UpdateLevel(const Bins& power);

  float average() const { return average_; }
  float above_floor() const { return average_ - 0.99995f * minimum_; }
  bool has_new_average() const { return frames_ == 0 && blocks_ == 0; }
  bool is_in_first_frame() const { return frames_ == 0; }

 private:
  float block_sum_ = 0;
  int blocks_ = 0;
  float frame_sum_ = 0;
  int frames_ = 0;
  float minimum_ = 1e17f;
  float average_ = 0;
};

struct EchoMetrics {
  void InitMetrics() { *this = {}; }
  // To be called after the block's four levels are updated. `only_far_end_talks` is what makes a measurement
  // valid.
  void Update(bool has_echo, bool only_far_end_talks, bool routing_changed);

  PowerLevel far;
  PowerLevel near;
  PowerLevel linear_output;
  PowerLevel nlp_output;
  EchoStatistic erl;    // what the room takes from the echo
  EchoStatistic erle;   // what filter and suppressor take
  EchoStatistic a_nlp;  // what the filter alone takes
  int echo_blocks = 0;
};

// Estimates for each block by how much the echo follows the far signal, and sums the estimates up.
class DelayStatistics {
 public:
  struct Summary {
    int median_ms = -1;
    int deviation_ms = -1;
    float poor_fraction = -1;  // of the delays that the filter doesn't cover
  };

  DelayStatistics();

  // Returns false if there was no memory for the estimator.
  bool Reset(int rate_factor);
  void ClearHistogram();
  void set_partitions(int partitions);

  void Update(const Bins& far_power, const Bins& near_power, int peak_partition);
  // The first call sums up what there is; from then on that happens by itself, every 1250 estimates.
  Summary GetSummary();

  // To be called when from now on the far signal is so much older: what is known of the delay still holds.
  void Shift(int ms);

  int last_delay_ms() const;
  float last_match() const { return Vrtc_last_delay_match(estimator_.get()); }
  int last_quality() const { return Vrtc_last_delay_quality(estimator_.get()); }
  // Returns false when the echo comes so late that a correction is due.
  bool in_range() const { return in_range_; }
  int count() const { return count_; }

 private:
  static constexpr int kHistory = 140;
  static constexpr int kLookahead = 15;  // until the first shift

  void UpdateDelayMetrics();
  int lookahead() const { return Vrtc_lookahead(estimator_.get()); }

  const DelayEstimatorFarendPtr farend_;
  const DelayEstimatorPtr estimator_;
  int ms_per_block_ = 0;
  int partitions_ = 0;
  std::array<int, kHistory> histogram_ = {};
  int count_ = 0;
  Summary summary_;
  bool updates_itself_ = false;
  bool in_range_ = true;
};

}  // namespace VoctaRTC::aec
