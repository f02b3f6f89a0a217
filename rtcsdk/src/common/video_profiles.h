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

// What a public profile number stands for, width and height exchanged when asked. `engineProfile` is the
// media engine's profile, which may set one bitrate for all.
std::optional<VideoProfile> lookupVideoProfile(const JsonValue& engineProfile, int profile, bool swap);

// Fills kCustomVideoProfile for all engines of the process. Always 0.
int setCustomVideoProfile(int width, int height, int frameRate, int bitrateKbps);

// Of the media engine's profile; the default without one.
bool isZelappAudioProfile(const JsonValue& engineProfile, bool defaultValue = false);
int getMaxAudioBitrateSupported(const JsonValue& engineProfile, int defaultValue = -1);

}  // namespace vocta::rtc
