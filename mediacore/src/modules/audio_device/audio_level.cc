#include "modules/audio_device/audio_level.h"

#include <algorithm>
#include <span>

#include "common_audio/signal_processing/signal_processing_library.h"

namespace VoctaRTC {
namespace {

constexpr int kFramesPerLevel = 11;

// For each thousand of the peak.
constexpr int8_t kLevels[33] = {0, 1, 2, 3, 4, 4, 5, 5, 5, 5, 6, 6, 6, 6, 6, 7, 7,
                                7, 7, 8, 8, 8, 9, 9, 9, 9, 9, 9, 9, 9, 9, 9, 9};

// Below the first thousand, what is more than noise still shows.
int8_t LevelOf(int16_t peak) { return peak > 250 && peak < 1000 ? kLevels[1] : kLevels[peak / 1000]; }

}  // namespace

void AudioLevel::ComputeLevel(const AudioFrame& frame) {}

}  // namespace VoctaRTC
