/*
 * Checks what callers pass in and hands it to the core. An instance must be created and then
 * initialised before a mode can be set or frames processed; -1 stands for a refusal.
 */
#include "common_audio/vad/vrtc_vad.h"

#include <algorithm>
#include <iterator>
#include <new>

#include "common_audio/vad/vad_core.h"

namespace {

using Calculate = int (*)(VrtcVadInst*, const int16_t*, int);

struct Rate {
  int hz;
  Calculate calculate;
};
constexpr Rate kValidRates[] = {{8000, VrtcVad_CalcVad8khz},
                                {16000, VrtcVad_CalcVad16khz},
                                {32000, VrtcVad_CalcVad32khz},
                                {48000, VrtcVad_CalcVad48khz}};

// Returns null for what isn't supported.
Calculate FindCalculation(int hz, int frame_length) {
  const int length_of_10ms = hz / 100;
  const auto* rate = std::ranges::find(kValidRates, hz, &Rate::hz);
  // Leaving here for unknown rates also keeps the remainder below from dividing by 0, as it would
  // for a rate under 100.
  if (rate == std::end(kValidRates)) return nullptr;
  // 0 is a multiple of 10 ms too, so it takes the lower bound to refuse it. At 8000 Hz this leaves
  // 80, 160 and 240.
  const bool is_valid_length = frame_length % length_of_10ms == 0 && frame_length >= length_of_10ms &&
                               frame_length <= 3 * length_of_10ms;
  return is_valid_length ? rate->calculate : nullptr;
}

// VrtcVad_Create zeroes the instance, so the flag doesn't match until VrtcVad_Init has run.
bool IsReady(const VrtcVadInst* handle) {
  return handle != nullptr && handle->init_flag == vad::kInitialized;
}

}  // namespace

int VrtcVad_Create(VrtcVadInst** handle) {
  if (handle == nullptr) return -1;
  *handle = new (std::nothrow) VrtcVadInst{};
  if (*handle == nullptr) return -1;
  VrtcSpl_Init();
  return 0;
}

int VrtcVad_Free(VrtcVadInst* handle) {
  if (handle == nullptr) return -1;
  delete handle;
  return 0;
}

int VrtcVad_Init(VrtcVadInst* handle) { return VrtcVad_InitCore(handle); }

int VrtcVad_set_mode(VrtcVadInst* handle, int mode) {
  return IsReady(handle) ? VrtcVad_set_mode_core(handle, mode) : -1;
}

int VrtcVad_Process(VrtcVadInst* handle, int fs, const int16_t* frame, int frame_length) {
  if (!IsReady(handle) || frame == nullptr) return -1;
  const Calculate calculate = FindCalculation(fs, frame_length);
  // The core returns 2 + n during the hangover; callers just see 1.
  return calculate == nullptr ? -1 : std::min(calculate(handle, frame, frame_length), 1);
}

int VrtcVad_ValidRateAndFrameLength(int rate, int frame_length) {
  return FindCalculation(rate, frame_length) == nullptr ? -1 : 0;
}
