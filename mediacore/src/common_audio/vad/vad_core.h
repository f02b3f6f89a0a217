// The detector's inner workings. A frame becomes six log energies, one for each band of frequencies. Two
// Gaussian mixtures per band, one of noise and one of speech, say how likely each is. They adapt to what they
// hear.
#pragma once

#include <array>
#include <cstdint>

#include "common_audio/signal_processing/signal_processing_library.h"

namespace vad {

// The bands are 80-250, 250-500, 500-1000, 1000-2000, 2000-3000 and 3000-4000 Hz.
constexpr int kBands = 6;
constexpr int kGaussians = 2;
constexpr int kInitialized = 42;  // the init flag of an instance that is ready
constexpr int kMinimumValues = 16;
constexpr int16_t kMinEnergy = 10;  // a frame with no more is silence

using PerBand = std::array<int16_t, kBands>;
using PerGaussian = std::array<PerBand, kGaussians>;
using PerFrameLength = std::array<int16_t, 3>;  // 10, 20 and 30 ms

// How sure the detector must be, and for how many frames it holds on to speech.
struct Mode {
  PerFrameLength over_hang_max_1;  // after a short burst
  PerFrameLength over_hang_max_2;  // after a long one
  PerFrameLength local_threshold;
  PerFrameLength global_threshold;
};

// The smallest features of a band in the last 100 frames, in rising order.
struct Minima {
  std::array<int16_t, kMinimumValues> age;
  std::array<int16_t, kMinimumValues> value;
};

}  // namespace vad

struct VrtcVadInst {
  int vad;  // the last decision
  int32_t downsampling_32_to_16[2];
  int32_t downsampling_16_to_8[2];
  VrtcSpl_Resample48khzTo8khzState state_48_to_8;
  vad::PerGaussian noise_means;  // Q7, as all four
  vad::PerGaussian speech_means;
  vad::PerGaussian noise_stds;
  vad::PerGaussian speech_stds;
  int32_t frame_counter;
  int16_t over_hang;
  int16_t speech_frames;
  std::array<vad::Minima, vad::kBands> minima;
  vad::PerBand smoothed_minimum;
  std::array<int16_t, 5> upper_state;
  std::array<int16_t, 5> lower_state;
  std::array<int16_t, 4> high_pass_state;
  vad::Mode mode;
  int init_flag;
};

int VrtcVad_InitCore(VrtcVadInst* self);
int VrtcVad_set_mode_core(VrtcVadInst* self, int mode);

// These return 0 for no speech, 1 for speech, and 2 + n when speech has ended but n more frames still count.
int VrtcVad_CalcVad48khz(VrtcVadInst* self, const int16_t* frame, int length);
int VrtcVad_CalcVad32khz(VrtcVadInst* self, const int16_t* frame, int length);
int VrtcVad_CalcVad16khz(VrtcVadInst* self, const int16_t* frame, int length);
int VrtcVad_CalcVad8khz(VrtcVadInst* self, const int16_t* frame, int length);

// Halves the rate.
void VrtcVad_Downsampling(const int16_t* in, int16_t* out, int32_t* state, int length);
// The log energy of each band, 10 log10 in Q4, from 80, 160 or 240 samples at 8 kHz. Returns the frame's
// energy, exact only up to kMinEnergy.
int16_t VrtcVad_CalculateFeatures(VrtcVadInst* self, const int16_t* frame, int length,
                                  vad::PerBand* features);
// The density of a normal distribution at `x` (Q4), in Q20, from its mean and deviation in Q7. `delta`
// receives (x - mean) / std^2 in Q11.
int32_t VrtcVad_GaussianProbability(int16_t x, int16_t mean, int16_t std, int16_t* delta);
// Takes in a feature and returns the band's smoothed minimum, both in Q4.
int16_t VrtcVad_FindMinimum(VrtcVadInst* self, int16_t feature, int band);
