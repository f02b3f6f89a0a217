#pragma once

#include <cstdint>
#include <string_view>
// x264.h needs the integer types first.
#include <x264.h>

#include "modules/video_coding/codecs/h264/core/avc_config.h"
#include "modules/video_coding/codecs/h264/core/long_term_control.h"

namespace VoctaRTC {

// x264's parameters and those that we add: all that an encoder is opened with.
struct AvcParameters {
  AvcParameters() { x264_param_default(&x264); }

  x264_param_t x264;
  config_t config;
  int32_t usage = 0;
  int32_t numsmallp = 0;  // kUsageSmallP: P pictures between two that are references; 0 for no such
  LongTermSettings bcm;
};

// Makes the settings for coding without delay, then those of the usage. The size must be set already. Lowers
// a minimum frame rate above the frame rate in `config` too.
void AVCEncoder_Config_Common_Param(AvcParameters* parameters, config_t* config);

// Does what x264_param_parse does, with the keys "pre-denoise", "numsmallp", "syncinterval", "bcmltnum",
// "bcmltinterval", "usage" and "broadcast" added. Returns 0, X264_PARAM_BAD_NAME or X264_PARAM_BAD_VALUE.
int ParseAvcParameter(AvcParameters* parameters, const char* name, const char* value);

// Corrects what the usage doesn't allow, and chooses the form of the headers.
void ValidateAvcParameters(AvcParameters* parameters);

// The level goes from 0, the quickest, to 5; 3 and anything outside change nothing.
void ApplyComplexity(int32_t level, x264_param_t* x264);

}  // namespace VoctaRTC
