#pragma once

#include "common_audio/audio_frame.h"

namespace VoctaRTC {

// Makes the frame 10 ms of silence. Rates are multiples of 100.
void SetSilence(AudioFrame& frame, int sample_rate_hz, int channels);

// Truncates towards zero. The gain is at most 1.
void ScaleFrame(AudioFrame& frame, float gain);

// Adds `source` to `target`, with saturation. An empty target takes the source's length. When only one of
// them is stereo, the other becomes so.
void MixFramesSum(AudioFrame& target, AudioFrame& source);

}  // namespace VoctaRTC
