#pragma once

#include <cstdint>
#include <deque>

namespace VoctaRTC {

// Finds single long delays that recur. Inter-arrival times and levels are in packets.
class DelayPeakDetector {
 public:
  void Reset();
  void SetPacketAudioLength(int length_ms);

  // Takes in a packet's inter-arrival time and the level that covers the usual ones. Returns whether peaks
  // recur now.
  bool Update(int inter_arrival_time, int target_level);
  void IncrementCounter(int elapsed_ms);

  bool peak_found() const { return peak_found_; }
  // The highest peak and the longest period that are remembered; -1 if there are none.
  int MaxPeakHeight() const;
  int MaxPeakPeriod() const;

 private:
  static constexpr int kNoPeakYet = -1;

  struct Peak {
    int32_t period_ms;  // since the one before
    int32_t height;
  };

  void AddPeak(int height);

  std::deque<Peak> peaks_;
  bool peak_found_ = false;
  int32_t threshold_ = 0;
  int32_t since_last_peak_ms_ = kNoPeakYet;
};

}  // namespace VoctaRTC
