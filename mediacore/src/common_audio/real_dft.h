#pragma once

#include <cstddef>

// Real discrete Fourier transform of n points in place, n a power of two.
//
// `isgn` 1 turns samples into a spectrum, -1 turns a spectrum into n / 2 times the samples. The spectrum is
// packed:
//   a[0] = R[0], a[1] = R[n / 2], a[2k] = Re R[k], a[2k + 1] = Im R[k]   for k = 1 .. n / 2 - 1
// with R[k] = sum of a[t] * e^(+2 pi i k t / n): the imaginary parts have the opposite sign of the usual
// definition.
//
// `ip` and `w` are the callers' work areas of older transforms. This one shares its tables between all
// callers and leaves both untouched.
void Vrtc_rdft(size_t n, int isgn, float* a, size_t* ip, float* w);
