#pragma once

#include <cstdint>

namespace VoctaRTC {

class CpuInfo {
 public:
  // Processors that this process may use; asked once.
  static int32_t DetectNumberOfCores();
  // These aren't known here, and always -1.
  static int32_t DetectMaxNumberOfCores() { return -1; }
  static int32_t DetectMaxFrequency() { return -1; }
};

enum CpuFeature : int32_t { kSse2 = 0, kSse3 = 1 };

// Non-zero when the processor has the feature. Code with a fast path asks this once; pointing it at
// Vrtc_GetCPUInfoNoASM gives the plain paths everywhere.
extern int32_t (*Vrtc_GetCPUInfo)(CpuFeature feature);
int32_t Vrtc_GetCPUInfoNoASM(CpuFeature feature);

}  // namespace VoctaRTC
