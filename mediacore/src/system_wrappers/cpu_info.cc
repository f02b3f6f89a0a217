/*
 * Answers what the processor offers: the number of usable cores, and whether it has SSE2 or SSE3.
 * Feature queries go through a replaceable function pointer.
 */
#include "system_wrappers/cpu_info.h"

#include <cpuid.h>
#include <sched.h>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

int32_t AskNumberOfCores() {
  cpu_set_t cores;
  // Counts the processors in the affinity mask, which may be fewer than the machine has.
  if (sched_getaffinity(0, sizeof(cores), &cores) != 0) {
    Trace::Add(kTraceError, kTraceUtility, -1, "Failed to get number of cores");
    return 1;
  }
  const int32_t count = CPU_COUNT(&cores);
  Trace::Add(kTraceInfo, kTraceUtility, -1, "Available number of cores:%d", count);
  return count;
}

int32_t AskProcessor(CpuFeature feature) {
  unsigned eax, ebx, ecx, edx;
  // Fails when the processor lacks this CPUID leaf; no feature is reported then.
  if (!__get_cpuid(1, &eax, &ebx, &ecx, &edx)) return 0;
  switch (feature) {
    case kSse2:
      return (edx & bit_SSE2) != 0;
    case kSse3:
      return (ecx & bit_SSE3) != 0;
  }
  return 0;
}

}  // namespace

int32_t CpuInfo::DetectNumberOfCores() {
  // Initialized once, even with several threads, so later affinity changes go unnoticed.
  static const int32_t cores = AskNumberOfCores();
  return cores;
}

int32_t Vrtc_GetCPUInfoNoASM(CpuFeature) { return 0; }

int32_t (*Vrtc_GetCPUInfo)(CpuFeature) = AskProcessor;

}  // namespace VoctaRTC
