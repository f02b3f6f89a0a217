/*
 * Turns the log energies of a block into smoothed levels with their recent ranges.
 * VrtcAecm_CalcEnergies stores the block, smooths, tracks the ranges and then updates the
 * deviations; the order matters because each step reads what the one before has written. The first
 * block sets the levels outright, so is_first_block is cleared only at the end.
 */
#include "modules/audio_processing/echo_control_mobile/aecm_energies.h"

#include <algorithm>
#include <bit>

#include "modules/audio_processing/echo_canceller/activity.h"

namespace VoctaRTC::aecm {
namespace {

constexpr auto& VrtcAecm_AsymFilt = VrtcAec_AsymFilt;

int Blend(int old_value, int value, double old_weight) {
  return static_cast<int>(value * (1 - old_weight) + old_value * old_weight);
}

void Set(Level& level, int smoothed) {
  level.change = smoothed - level.smoothed;
  level.smoothed = smoothed;
}

// Moves the level towards the value, quickly where that exceeds it by the factor `onset`.
void Follow(Level& level, int value, double onset) {
  // With an onset of 1.5, a level of 2000 and a value of 3100 meet halfway at 2550, while a value
  // of 2900 moves it by only 7% of the difference.
  Set(level, Blend(level.smoothed, value, value > onset * level.smoothed ? 0.5 : 0.93));
  level.slow = Blend(level.slow, value, 0.97);
}

void Smooth(Energies& e) {
  const struct {
    Level& level;
    int value;
    double onset;
  } followers[] = {{e.far, e.now.far, 1},
                   {e.far_high, e.now.far_high, 1},
                   {e.near, e.now.near, 1.5},
                   {e.low, e.now.low, 1.5},
                   {e.stored_echo, e.now.stored_echo, 1.5}};
  for (const auto& [level, value, onset] : followers) {
    if (e.is_first_block) {
      level.smoothed = level.slow = value;
    } else {
      Follow(level, value, onset);
    }
  }
  Set(e.near_echo, std::max(e.near.smoothed - e.stored_echo.smoothed, 0));
  if (e.is_first_block) {
    // The jump from the initial zero is no real change.
    e.near_echo.change = 0;
  } else {
    e.far_high.smoothed = std::max(e.far_high.smoothed, 2000);
  }
}

void TrackRanges(Energies& e, bool is_starting) {
  // While the far end is quiet its ranges stand still, so pauses don't pull the minimum down.
  if (e.far.smoothed > 1025) {
    e.far.range.Update(e.far.slow, 11, is_starting);
    e.far_high.range.Update(e.far_high.smoothed, 11, false);
  }
  if (e.near.smoothed != 0) e.near.range.Update(e.near.smoothed, 10, is_starting);
  if (e.low.smoothed != 0) e.low.range.Update(e.low.smoothed, 10, is_starting);
  if (e.near_echo.smoothed > 0) e.near_echo.range.Update(e.near_echo.smoothed, 11, is_starting);
}

}  // namespace

int LogEnergy(int64_t sum, int q) {
  constexpr int kOfZero = 896;
  // At least 1, since a zero would make the shift below 32 bits wide, which is undefined.
  const auto value = static_cast<uint32_t>(std::clamp<int64_t>(sum, 1, UINT32_MAX));
  const int zeros = std::countl_zero(value);
  // The eight bits after the leading one serve as the logarithm's fraction. A sum of 1000 in Q0
  // gives 896 + 256 * 9 + 244 = 3444.
  return kOfZero + 256 * (31 - zeros - q) + static_cast<int>((value << zeros >> 23) & 0xFF);
}

void Range::Update(int level, int rise_shift, bool is_starting) {
  // Smaller shifts mean larger steps, so the range settles sooner at the start.
  const int fast_shift = is_starting ? 2 : 3;
  min_ = VrtcAecm_AsymFilt(min_, static_cast<int16_t>(level), is_starting ? 8 : rise_shift, fast_shift);
  max_ = VrtcAecm_AsymFilt(max_, static_cast<int16_t>(level), fast_shift, 10);
  span_ = max_ - min_;
}

void VrtcAecm_CalcEnergies(Energies& e, const BlockEnergies& block, bool is_starting) {
  e.now = block;
  Smooth(e);
  TrackRanges(e, is_starting);
  for (Level* level : {&e.far, &e.near}) {
    level->deviation =
        Blend(level->deviation, level->smoothed - level->range.min(), e.is_first_block ? 0 : 0.99);
  }
  e.is_first_block = false;
}

}  // namespace VoctaRTC::aecm
