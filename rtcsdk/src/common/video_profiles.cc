#include "common/video_profiles.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <iterator>
#include <utility>

namespace vocta::rtc {
namespace {

// {profile, width, height, frames per second, kbps}
constexpr VideoProfile kProfiles[] = {
    {0, 160, 120, 15, 65},       {2, 120, 120, 15, 50},      {10, 320, 180, 15, 140},
    {12, 180, 180, 15, 100},     {13, 240, 180, 15, 120},    {20, 320, 240, 15, 200},
    {22, 240, 240, 15, 140},     {23, 424, 240, 15, 220},    {30, 640, 360, 15, 400},
    {32, 360, 360, 15, 260},     {33, 640, 360, 30, 600},    {35, 360, 360, 30, 400},
    {36, 480, 360, 15, 320},     {37, 480, 360, 30, 490},    {38, 640, 360, 15, 800},
    {39, 640, 360, 24, 800},     {100, 640, 360, 24, 1000},  {40, 640, 480, 15, 500},
    {42, 480, 480, 15, 400},     {43, 640, 480, 30, 750},    {45, 480, 480, 30, 600},
    {47, 848, 480, 15, 610},     {48, 848, 480, 30, 930},    {50, 1280, 720, 15, 1130},
    {52, 1280, 720, 30, 1710},   {54, 960, 720, 15, 910},    {55, 960, 720, 30, 1380},
    {60, 1920, 1080, 15, 2080},  {62, 1920, 1080, 30, 3150}, {64, 1920, 1080, 60, 4780},
    {66, 2560, 1440, 30, 4850},  {67, 2560, 1440, 60, 7350}, {70, 3840, 2160, 30, 8190},
    {72, 3840, 2160, 60, 13500},
};

// The profile is small enough to be read and written at once.
struct alignas(uint64_t) CustomProfile {
  int16_t width, height, frameRate, bitrateKbps;
};
std::atomic<CustomProfile> g_custom;

std::optional<VideoProfile> findProfile(int profile) {
  if (profile == kCustomVideoProfile) {
    const CustomProfile custom = g_custom;
    return VideoProfile{profile, custom.width, custom.height, custom.frameRate, custom.bitrateKbps};
  }
  const auto* found = std::ranges::find(kProfiles, profile, &VideoProfile::profile);
  return found == std::end(kProfiles) ? std::nullopt : std::optional(*found);
}

}  // namespace

std::optional<VideoProfile> lookupVideoProfile(const JsonValue& engineProfile, int profile, bool swap) {
  std::optional<VideoProfile> found = findProfile(profile);
  if (!found) return found;
  if (swap) std::swap(found->width, found->height);
  const int maxBitrate = getMaxAudioBitrateSupported(engineProfile);
  if (isZelappAudioProfile(engineProfile) && maxBitrate > 0) found->bitrateKbps = maxBitrate / 1000;
  return found;
}

int setCustomVideoProfile(int width, int height, int frameRate, int bitrateKbps) {
  const auto narrow = [](int value) { return static_cast<int16_t>(std::clamp(value, 0, INT16_MAX)); };
  g_custom = {narrow(width), narrow(height), narrow(frameRate), narrow(bitrateKbps)};
  return 0;
}

bool isZelappAudioProfile(const JsonValue& engineProfile, bool defaultValue) {
  return engineProfile.getObject("audioEngine").getBool("zelapp", defaultValue);
}

int getMaxAudioBitrateSupported(const JsonValue& engineProfile, int defaultValue) {
  return engineProfile.getObject("audioEngine").getInt("maxBitRateSupported", defaultValue);
}

}  // namespace vocta::rtc
