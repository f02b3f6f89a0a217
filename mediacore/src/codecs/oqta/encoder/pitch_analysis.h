#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "codecs/oqta/encoder/encoder.h"

namespace oqta {

inline constexpr int kPitchLookAheadMs = 2;
// Decides whether the frame is voiced and finds its pitch lags. `residual` is also what later steps measure
// on.
void OQTA_find_pitch_lags_FIX(EncoderState& encoder, FrameControl& control, PitchResidual& residual);

struct PitchSearch {
  int previous_lag = 0;    // 0 if the last frame had none
  int threshold1_Q16 = 0;  // candidates of the first stage, against the best of them
  int threshold2_Q15 = 0;  // correlation that makes a frame voiced
  int khz = 0;
  int complexity = 0;
};
struct Pitch {
  bool voiced = false;
  std::array<int, kSubframes> lags{};
  int lag_index = 0;
  int contour_index = 0;
};
// Searches 40 ms of whitened signal for the lags of the newer half: at 4 kHz, then at 8 kHz, then at the full
// rate. `ltp_correlation_Q15` holds the previous frame's and becomes this one's.
Pitch OQTA_pitch_analysis_core(std::span<const int16_t> signal, const PitchSearch& search,
                               int& ltp_correlation_Q15);

}  // namespace oqta
