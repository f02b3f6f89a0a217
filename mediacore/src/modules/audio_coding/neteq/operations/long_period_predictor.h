#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <vector>

#include "system_wrappers/clock.h"

namespace VoctaRTC {

// Foresees episodes of long delay that recur every 12 to 35 s, as those of a phone that scans for networks.
class LongPeriodPredictor {
 public:
  explicit LongPeriodPredictor(Clock& clock) : clock_(clock) {}

  // Does nothing until the length is known. Returns 0, or -1 for a length that isn't positive.
  int SetPacketAudioLength(int length_ms);
  // Takes in a packet's inter-arrival time and the level that covers the usual ones, in packets.
  void Update(int inter_arrival_time, int base_level);
  // Returns the delay to have now, in packets; 0 when no episode is expected.
  int GetMinimumDelay();

 private:
  // Peaks of delay in quick succession.
  struct OpenEpisode {
    int64_t start_ms;
    int64_t last_peak_ms;
    int32_t height_ms;
  };
  struct Episode {
    int64_t time_ms;  // of its middle
    int32_t height_ms;
  };
  struct Period {
    int32_t period_ms;
    int32_t height_ms;
    int32_t count;
    int64_t last_time_ms;
  };
  struct Prediction {
    int64_t start_ms;
    int32_t delay_ms;
  };

  void CloseEpisode();
  void UpdatePeriodList();
  // Returns the known period that is nearly the same, or null when there is none.
  Period* FindPeriod(int32_t period_ms);
  void CleanExpiredPeriod();
  void Predict(std::span<const int32_t> confirmed_periods);

  Clock& clock_;
  int32_t packet_length_ms_ = 0;
  std::optional<OpenEpisode> open_episode_;
  std::deque<Episode> episodes_;  // newest first
  std::vector<Period> periods_;
  std::deque<Prediction> predictions_;
};

}  // namespace VoctaRTC
