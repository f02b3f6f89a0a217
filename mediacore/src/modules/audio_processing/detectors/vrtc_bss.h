// Blind source separation with two microphones: keeps the talker in one direction and takes other sound away.
// Works on 10 ms at 16 kHz; the output is 6 ms late and six times as loud. One thread at a time. Functions
// with an int result return 0 or a negative number.
#pragma once

#include <cstddef>
#include <cstdint>

struct BssCore;

// The output's delay in samples.
inline constexpr size_t VrtcBss_kDelay = 96;

int VrtcBss_Create(BssCore** bss);
int VrtcBss_Free(BssCore* bss);
// Starts anew with a target at 90 degrees, a spacing of 13 cm and no tracking. The rate isn't used.
int VrtcBss_Init(BssCore* bss, int sample_rate_hz);

// The direction is 0 to 180 degrees; below 90 the talker is nearer to microphone 0. It counts from the next
// new start of the separation.
int VrtcBss_Set_TargetDirection(BssCore* bss, float degrees);
// The spacing is above 3 and up to 30 cm.
int VrtcBss_Set_MicSpacing(BssCore* bss, float cm);
int VrtcBss_Set_DoaTracking(BssCore* bss, bool enable);

// May work in place. The high bands are neither read nor written.
int VrtcBss_Process(BssCore* bss, const int16_t* mic0_low, const int16_t* mic0_high, const int16_t* mic1_low,
                    const int16_t* mic1_high, int16_t* out_low, int16_t* out_high);
// Returns about what part of the recent sound was kept, 0 to 1.
float VrtcBss_GetTargetSignalProb(const BssCore* bss);
