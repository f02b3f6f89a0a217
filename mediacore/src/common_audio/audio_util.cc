#include "common_audio/audio_util.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace VoctaRTC {
namespace {

constexpr float kMin = std::numeric_limits<int16_t>::min();
constexpr float kMax = std::numeric_limits<int16_t>::max();

// In this order the limits also turn what is no number into one.
int16_t RoundAndSaturate(float value) {
  const float limited = std::max(kMin, std::min(value, kMax));
  return static_cast<int16_t>(limited + std::copysign(0.5f, limited));
}

// The scales of [-1, 1] differ, so that both ends are reached.
float Scale(float sign) { return sign > 0 ? kMax : -kMin; }

}  // namespace

void Deinterleave(const int16_t* interleaved, int samples_per_channel, int num_channels,
                  int16_t* const* deinterleaved) {
  for (int channel = 0; channel < num_channels; ++channel) {
    int16_t* const out = deinterleaved[channel];
    for (int i = 0; i < samples_per_channel; ++i) out[i] = interleaved[i * num_channels + channel];
  }
}

void Interleave(const int16_t* const* deinterleaved, int samples_per_channel, int num_channels,
                int16_t* interleaved) {
  for (int channel = 0; channel < num_channels; ++channel) {
    const int16_t* const in = deinterleaved[channel];
    for (int i = 0; i < samples_per_channel; ++i) interleaved[i * num_channels + channel] = in[i];
  }
}

void FloatS16ToS16(const float* in, size_t count, int16_t* out) {
  for (size_t i = 0; i < count; ++i) out[i] = RoundAndSaturate(in[i]);
}

void FloatToS16(const float* in, size_t count, int16_t* out) {
  for (size_t i = 0; i < count; ++i) out[i] = RoundAndSaturate(in[i] * Scale(in[i]));
}

void S16ToFloat(const int16_t* in, size_t count, float* out) {
  for (size_t i = 0; i < count; ++i) out[i] = in[i] / Scale(in[i]);
}

void SaturateAddS16(int16_t* accumulator, const int16_t* in, size_t count) {
  for (size_t i = 0; i < count; ++i) {
    accumulator[i] = static_cast<int16_t>(std::clamp(accumulator[i] + in[i], -32768, 32767));
  }
}

}  // namespace VoctaRTC
