/*
 * Gathers the peak of 11 frames under a lock, then publishes it both as it is and as a level from
 * the table.
 */
#include "modules/audio_device/audio_level.h"

#include <algorithm>

#include "common_audio/signal_processing/signal_processing_library.h"

namespace VoctaRTC {
namespace {

constexpr int kFramesPerLevel = 11;

// The level for each thousand of the peak.
constexpr int8_t kLevels[33] = {0, 1, 2, 3, 4, 4, 5, 5, 5, 5, 6, 6, 6, 6, 6, 7, 7,
                                7, 7, 8, 8, 8, 9, 9, 9, 9, 9, 9, 9, 9, 9, 9, 9};

// Below the first thousand, what is more than noise still shows.
int8_t LevelOf(int16_t peak) { return peak > 250 && peak < 1000 ? kLevels[1] : kLevels[peak / 1000]; }

}  // namespace

void AudioLevel::ComputeLevel(const AudioFrame& frame) {
  // Taken before the lock, so readers don't wait for the scan of the samples.
  const int16_t frame_peak =
      VrtcSpl_MaxAbsValueW16C(frame.data_, frame.samples_per_channel_ * frame.num_channels_);

  std::scoped_lock hold(lock_);
  peak_ = std::max(peak_, frame_peak);
  if (++frames_ < kFramesPerLevel) return;
  frames_ = 0;
  level_full_range_ = peak_;
  // The peak is at most 32767, so the index ends at 32, the table's last entry.
  level_ = LevelOf(peak_);
  // The rest carries into the next round, so silence after 32767 shows 8191, level 5, before
  // falling further.
  peak_ /= 4;
}

int8_t AudioLevel::Level() const {
  std::scoped_lock hold(lock_);
  return level_;
}

int16_t AudioLevel::LevelFullRange() const {
  std::scoped_lock hold(lock_);
  return level_full_range_;
}

void AudioLevel::Clear() {
  std::scoped_lock hold(lock_);
  peak_ = 0;
  frames_ = 0;
  level_ = 0;
  level_full_range_ = 0;
}

}  // namespace VoctaRTC
