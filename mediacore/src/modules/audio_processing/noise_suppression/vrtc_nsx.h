// Takes steady noise out of one channel, by a gain for each frequency, in fixed point. Works on 10 ms of the
// lowest band; the output is 6 ms late. One thread at a time. Functions with an int result return 0 or -1.
#pragma once

#include <cstddef>
#include <cstdint>

struct NsxInstance;

// The output's delay in samples, above 8 kHz.
inline constexpr size_t VrtcNsx_kDelay = 96;

int VrtcNsx_Create(NsxInstance** nsx);
int VrtcNsx_Free(NsxInstance* nsx);
// The rate is 8, 16, 32 or 48 kHz. Starts anew, with policy 0.
int VrtcNsx_Init(NsxInstance* nsx, int sample_rate_hz);
// The policies 0 to 3 lower the noise by up to 6, 12, 24 or 26 dB.
int VrtcNsx_set_policy(NsxInstance* nsx, int policy);
// The high band, at 32 kHz only, gets the low one's mean gain; it is read after `out` has been written. A
// mode of 0 sets policy 1 for good. May work in place. The two flags aren't used.
int VrtcNsx_Process(NsxInstance* nsx, const int16_t* speech, const int16_t* speech_high, int16_t* out,
                    int16_t* out_high, int band_flag, int dump_flag, int mode);

// Returns the magnitudes of VrtcNsx_num_freq bins, in Q(*q), or null before VrtcNsx_Init.
const uint32_t* VrtcNsx_noise_estimate(const NsxInstance* nsx, int* q);
size_t VrtcNsx_num_freq();
// Both cover about a second. The first is the output's power divided by the noise's, the second the power of
// the noise that is left.
float VrtcNsx_signal2noise_ratio(const NsxInstance* nsx);
float VrtcNsx_background_noise(const NsxInstance* nsx);
