// The floating-point twin of the noise suppressor in vrtc_nsx.h, with the same rules for its use.
#pragma once

#include <cstddef>
#include <cstdint>

struct NsInstance;

int VrtcNs_Create(NsInstance** ns);
int VrtcNs_Free(NsInstance* ns);
int VrtcNs_Init(NsInstance* ns, int sample_rate_hz);
// The policies 0 to 3 lower the noise by up to 6, 12, 18 or 21 dB.
int VrtcNs_set_policy(NsInstance* ns, int policy);
int VrtcNs_Process(NsInstance* ns, const int16_t* speech, const int16_t* speech_high, int16_t* out,
                   int16_t* out_high, int band_flag, int dump_flag, int mode);

// Returns the probability for the last block as a whole; -1 before VrtcNs_Init.
float VrtcNs_prior_speech_probability(const NsInstance* ns);
// Returns the magnitudes of VrtcNs_num_freq bins, or null before VrtcNs_Init.
const float* VrtcNs_noise_estimate(const NsInstance* ns);
size_t VrtcNs_num_freq();
