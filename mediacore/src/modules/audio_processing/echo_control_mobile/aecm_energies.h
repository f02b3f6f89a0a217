// The levels by which the mobile echo controller decides. All are log2 in Q8: 256 is 6 dB.
#pragma once

#include <cstdint>

#include "modules/audio_processing/echo_control_mobile/aecm_transform.h"

namespace VoctaRTC::aecm {

// Returns the level of a sum of magnitudes in Q(q).
int LogEnergy(int64_t sum, int q);

// What is measured of one block.
struct BlockEnergies {
  int far = 0;
  int far_high = 0;  // from bin 8 on
  int near = 0;
  int low = 0;  // the near end's bins 0 and 1, which a small loudspeaker can't reach
  int adaptive_echo = 0;
  int stored_echo = 0;
};

// A level's recent minimum and maximum: each follows quickly outwards and slowly inwards.
class Range {
 public:
  // The minimum rises by the difference >> `rise_shift`.
  void Update(int level, int rise_shift, bool is_starting);

  int min() const { return min_; }
  int max() const { return max_; }
  int span() const { return span_; }
  int quarter() const { return min_ + span_ / 4; }
  int middle() const { return min_ + span_ / 2; }
  double at(double part) const { return min_ + part * span_; }

 private:
  int16_t min_ = 32767;
  int16_t max_ = -32768;
  int span_ = 0;
};

struct Level {
  int smoothed = 0;
  int change = 0;  // of that, in the last block
  int slow = 0;
  int deviation = 0;  // the mean height above the minimum
  Range range;
};

struct Energies {
  void ForgetRanges() { far.range = near.range = low.range = near_echo.range = {}; }

  int near_echo_now() const { return std::max(now.near - now.stored_echo, 0); }

  BlockEnergies now;
  Level far;
  Level far_high;
  Level near;
  Level low;
  Level near_echo;  // by how much the near end exceeds the expected echo
  Level stored_echo;
  bool is_first_block = true;
};

// Lets the levels and their ranges follow a block.
void VrtcAecm_CalcEnergies(Energies& e, const BlockEnergies& block, bool is_starting);

}  // namespace VoctaRTC::aecm
