#pragma once

#include <optional>

#include "rtc/json_value.h"

namespace vocta::rtc {

constexpr int kCustomVideoProfile = -1;

struct VideoProfile {
  int profile;
  int width;
  int height;
  int frameRate;
  int bitrateKbps;
};

// Returns what a public profile number stands for, with width and height exchanged for `swap`.
// `engineProfile` is the media engine's profile, which may set one bitrate for all.
std::optional<VideoProfile> lookupVideoProfile(const JsonValue& engineProfile, int profile, bool swap);

// Sets what kCustomVideoProfile stands for in all engines of the process. Always returns 0.
int setCustomVideoProfile(int width, int height, int frameRate, int bitrateKbps);

// These read the media engine's profile, and return the default when it doesn't say.
bool isZelappAudioProfile(const JsonValue& engineProfile, bool defaultValue = false);
int getMaxAudioBitrateSupported(const JsonValue& engineProfile, int defaultValue = -1);

}  // namespace vocta::rtc
