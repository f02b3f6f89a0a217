#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace oqta {

inline constexpr int kVadBands = 4;

// Measures how far each of four bands (0 to 1/16, 1/8, 1/4 and 1/2 of the sampling rate) stands above its own
// noise, which it tracks.
struct VoiceActivityDetector {
  struct Band {
    int32_t carried_energy = 0;  // of the previous frame's last quarter
    int32_t noise_level = 0;
    int32_t inverse_noise_level = 0;
    int32_t noise_level_bias = 0;
    int32_t smoothed_ratio_Q8 = 0;  // energy to noise
  };
  std::array<std::array<int32_t, 2>, 3> split_states{};
  int16_t high_pass_state = 0;
  std::array<Band, kVadBands> bands{};
  int32_t frame_counter = 0;
};

struct VoiceActivity {
  int speech_Q8 = 0;  // 0 to 255
  int snr_Q7 = 0;
  std::array<int, kVadBands> quality_Q15{};
  int tilt_Q15 = 0;  // above 0 when the low bands stand out
};

void OQTA_VAD_Init(VoiceActivityDetector& detector);
VoiceActivity OQTA_VAD_GetSA_Q8(VoiceActivityDetector& detector, std::span<const int16_t> frame);

// Splits `input` into its lower and upper half band, each at half the rate. `low` may lie over `input`.
void OQTA_ana_filt_bank_1(std::span<const int16_t> input, std::array<int32_t, 2>& state, int16_t* low,
                          int16_t* high);

}  // namespace oqta
