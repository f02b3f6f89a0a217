#pragma once

#include <cstddef>
#include <cstdint>

namespace VoctaRTC {

void Deinterleave(const int16_t* interleaved, int samples_per_channel, int num_channels,
                  int16_t* const* deinterleaved);
void Interleave(const int16_t* const* deinterleaved, int samples_per_channel, int num_channels,
                int16_t* interleaved);

// Three number formats meet here: int16, "S16" floats on the 16-bit scale and plain floats in [-1, 1].
// Conversions to int16 saturate and round half away from zero.
void FloatS16ToS16(const float* in, size_t count, int16_t* out);
void FloatToS16(const float* in, size_t count, int16_t* out);
void S16ToFloat(const int16_t* in, size_t count, float* out);

void SaturateAddS16(int16_t* accumulator, const int16_t* in, size_t count);

}  // namespace VoctaRTC
