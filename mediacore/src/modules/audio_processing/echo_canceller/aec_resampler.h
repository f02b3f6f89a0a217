// Measures the skew between the clocks of a loudspeaker and a microphone, and stretches the played signal by
// it.
#pragma once

#include <array>
#include <cstdint>

struct AecResampler {
  // The samples of one frame at the highest stretch.
  static constexpr int kMaxOutput = 2 * 160 + 1;

  int device_sample_rate_hz = 0;
  std::array<int16_t, 161> samples = {};  // the last one of the previous frame, then a frame
  float position = 0;
  std::array<int, 400> raw_skews = {};
  int raw_skew_count = 0;
  bool has_estimate = false;
  float estimate = 0;
};

// Takes a sample every 1 + `skew` samples, one sample late. `skew` is -0.5 to 1, `length` at most 160.
void VrtcAec_ResampleLinear(AecResampler* resampler, const int16_t* input, int length, int16_t* output,
                            int* output_length, float skew);

// Collects the drifts of 400 frames, in samples of the device, and gives 0 so long. Then it estimates once
// the drift of a frame, without the outliers, and stays with that. Returns -1 if there were only outliers.
int VrtcAec_GetSkew(AecResampler* resampler, int raw_skew, float* skew);
