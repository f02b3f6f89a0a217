#pragma once

#include <cstdint>

#include "modules/video_coding/codecs/h264/core/avc_config.h"

// The sizes that the main stream moves between; each has half the area of the one before. The QP moves the
// current rung, within the three that begin at the base. The bitrate moves the base.
namespace VoctaRTC {

// Lists the sizes down to sides of 50 pixels, with thresholds for the configuration's frame rate.
void BuildLadder(int32_t width, int32_t height, config_t* config);
void UpdateBitrateRange(config_t* config);

const config_t::Rung& CurrentRung(const config_t& config);

// Moves the base by the averages of the bitrate (kbit/s) and the QP, and leaves the current rung where it is.
// Returns the ResolutionRequest that they hint at.
int32_t MoveLadderBase(int32_t fast_kbps, int32_t slow_kbps, int32_t qp, config_t* config);

// Follows a ResolutionRequest by one rung. Returns false when there is none to go to.
bool StepLadder(int32_t request, config_t* config);

}  // namespace VoctaRTC
