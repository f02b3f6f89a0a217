// What the instances of the echo canceller, the mobile echo controller and the exception detector share.
#pragma once

#include <algorithm>

#include "modules/audio_processing/audio_processing_stages.h"

namespace VoctaRTC {

enum CoreError : int {
  kCoreUnspecified = 12000,
  kCoreUnsupported = 12001,
  kCoreNotInitialized = 12002,
  kCoreNullPointer = 12003,
  kCoreBadParameter = 12004,
  kCoreParameterWarning = 12050,  // the work went on with a corrected value
  kCoreDelayWarning = 12100,      // the same, of the mobile echo controller
};

constexpr int kMaxStreamDelayMs = 500;

constexpr bool IsFlag(int value) { return value == 0 || value == 1; }
constexpr bool IsDeviceRate(int rate, int lowest = 8000) { return rate >= lowest && rate <= 96000; }

// Returns a place in a band that may be missing.
template <typename Sample>
Sample* FrameAt(Sample* band, int offset) {
  return band == nullptr ? nullptr : band + offset;
}

// Returns the rate at which a core runs for the module's rate: of 48 kHz it gets two bands. 0 stands for a
// rate that isn't supported.
constexpr int CoreSampleRate(int rate) {
  if (rate == 48000) return 32000;
  return rate == 8000 || rate == 16000 || rate == 32000 ? rate : 0;
}

// The rate of the lowest band, in units of 8 kHz.
constexpr int RateFactor(int rate) { return rate == 8000 ? 1 : 2; }

struct CoreStatus {
  // Notes the error and returns -1, as the functions of an instance do.
  int Fail(CoreError error) {
    last_error = error;
    return -1;
  }
  // The first checks of a function that is given something.
  int CheckCall(bool has_arguments) {
    if (!has_arguments) return Fail(kCoreNullPointer);
    return initialized ? 0 : Fail(kCoreNotInitialized);
  }
  int CheckFrame(bool has_samples, int length) {
    if (CheckCall(has_samples) != 0) return -1;
    return length == 80 || length == 160 ? 0 : Fail(kCoreBadParameter);
  }
  // Returns -1 if the delay had to be changed.
  int LimitDelay(int& delay_ms, CoreError warning) {
    const int given = delay_ms;
    delay_ms = std::clamp(given, 0, kMaxStreamDelayMs);
    return delay_ms == given ? 0 : Fail(warning);
  }

  bool initialized = false;
  int last_error = 0;
};

constexpr int ModuleErrorOf(int core_error) {
  switch (core_error) {
    case kCoreUnsupported:
      return kApmUnsupported;
    case kCoreBadParameter:
      return kApmBadParameter;
    case kCoreParameterWarning:
    case kCoreDelayWarning:
      return kApmBadStreamParameter;
    default:
      return kApmFailed;
  }
}

}  // namespace VoctaRTC
