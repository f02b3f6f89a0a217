// The real Fourier transform of 128 samples, in place. The spectrum is packed as Vrtc_rdft's.
#pragma once

// Makes the tables now, so that the first transform doesn't have to.
void aec_rdft_init();
void aec_rdft_forward_128(float* a);
// Gives 64 times the samples.
void aec_rdft_inverse_128(float* a);
