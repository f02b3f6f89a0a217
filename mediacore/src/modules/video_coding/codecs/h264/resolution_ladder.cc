/*
 * Builds a ladder of picture sizes and moves along it. The current rung is always the base plus
 * the level. StepLadder changes the level and so the size, while MoveLadderBase shifts both in
 * opposite directions, which keeps their sum.
 */
#include "modules/video_coding/codecs/h264/resolution_ladder.h"

#include <cmath>

namespace VoctaRTC {
namespace {

constexpr int32_t kMinSide = 50;
constexpr int32_t kMaxLevel = 2;

bool HasSmallerRung(const config_t& config) {
  // Unused rungs have a width of 0, so the ladder may end before the array does.
  const size_t next = config.ladder_base + config.ladder_level + 1;
  return next < config.ladder.size() && config.ladder[next].width != 0;
}

}  // namespace

void BuildLadder(int32_t width, int32_t height, config_t* config) {
  config->ladder = {{{width, height}}};
  const float ratio = static_cast<float>(height) / width;
  float exact_width = width;
  for (size_t i = 1; i < config->ladder.size(); ++i) {
    // The unrounded width is carried on, so rounding errors don't add up. From 640 x 360 the next
    // rung is 452 wide, and 254.25 high before that is cut to 254.
    exact_width *= 0.70711;
    const int32_t rung_width = static_cast<int32_t>(exact_width + 2) & ~3;
    const int32_t rung_height = static_cast<int32_t>(rung_width * ratio) & ~1;
    if (rung_width < kMinSide || rung_height < kMinSide) break;
    config->ladder[i] = {rung_width, rung_height};
  }
  UpdateBitrateRange(config);
}

// The range is scaled from 200 kbit/s for 640 x 360 at 15 pictures a second.
void UpdateBitrateRange(config_t* config) {
  for (config_t::Rung& rung : config->ladder) {
    const double area = 1.0 * rung.width * rung.height / 640 / 360;
    rung.low_threshold = std::pow(area, 0.75) * 200 * std::pow(config->frame_rate / 15.0, 0.6);
    rung.high_threshold = 3 * rung.low_threshold;
  }
}

const config_t::Rung& CurrentRung(const config_t& config) {
  return config.ladder[config.ladder_base + config.ladder_level];
}

int32_t MoveLadderBase(int32_t fast_kbps, int32_t slow_kbps, int32_t qp, config_t* config) {
  const config_t::Rung& base = config->ladder[config->ladder_base];
  // Either both averages lie above the range, or the QP is low with the level already at 0.
  if ((fast_kbps > base.high_threshold && slow_kbps > base.high_threshold) ||
      (qp <= 21 && config->ladder_level == 0)) {
    if (config->ladder_base > 0 && config->ladder_level < kMaxLevel) {
      // From base 1 and level 0 this goes to base 0 and level 1. The rung is the same, but
      // StepLadder now has room to go up.
      --config->ladder_base;
      ++config->ladder_level;
    }
    return kRaiseResolution;
  }
  if (fast_kbps < base.low_threshold && slow_kbps < base.low_threshold && qp >= 23) {
    // The level must be above 0 here, as it drops by one to make up for the higher base.
    if (config->ladder_level > 0 && HasSmallerRung(*config)) {
      ++config->ladder_base;
      --config->ladder_level;
    }
    return kLowerResolution;
  }
  return kKeepResolution;
}

bool StepLadder(int32_t request, config_t* config) {
  if (request == kRaiseResolution && config->ladder_level > 0) {
    --config->ladder_level;
    return true;
  }
  if (request == kLowerResolution && config->ladder_level < kMaxLevel && HasSmallerRung(*config)) {
    ++config->ladder_level;
    return true;
  }
  return false;
}

}  // namespace VoctaRTC
