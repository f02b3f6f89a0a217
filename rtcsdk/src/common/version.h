#pragma once

namespace vocta::rtc {

// Media servers and reports are told these, too.
constexpr const char* kSdkVersion = "1.7.4";
constexpr int kSdkBuild = 174;
constexpr const char* kSdkSourceVersion = "251fa15";

// `build` may be null.
inline const char* getSdkVersion(int* build) {
  if (build) *build = kSdkBuild;
  return kSdkVersion;
}

}  // namespace vocta::rtc
