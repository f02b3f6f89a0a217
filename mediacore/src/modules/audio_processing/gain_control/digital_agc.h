// The digital half of the gain control: a compressor with a limiter. Frames are 10 ms at a multiple of 8 kHz.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "modules/audio_processing/audio_processing_stages.h"

// How far a frame's energy lies above its long-term mean, as a sign of speech. Levels are dB in Q10.
struct AgcVadState {
  std::array<int32_t, 8> downsampler = {};
  int16_t high_pass = 0;
  int counter = 3;  // the frames in the long-term figures
  int log_ratio = 0;
  int long_term_mean = 15 << 10;
  int long_term_variance = 500 << 8;  // the mean square, Q8
  int long_term_std = 0;
  int short_term_mean = 15 << 10;
  int short_term_variance = 500 << 8;
  int short_term_std = 0;
};

// Returns the log ratio, -2 to 2 in Q10.
int VrtcAgc_ProcessVad(AgcVadState& vad, std::span<const int16_t> frame);

// Gains in Q16, by the leading zeros of the signal's peak square: each entry is for 3 dB less.
using AgcGainTable = std::array<int32_t, 32>;

// Compresses by 3 to 1. Returns 0, or -1 for a gain that is out of reach.
int VrtcAgc_CalculateGainTable(AgcGainTable& table, int compression_gain_db, int target_level_dbfs,
                               bool limiter_on, int analog_target);

// The largest square in each millisecond of a frame.
using AgcEnvelope = std::array<int32_t, 10>;
AgcEnvelope VrtcAgc_Envelope(std::span<const int16_t> frame);

struct DigitalAgcState {
  explicit DigitalAgcState(int mode)
      : is_adaptive(mode != VoctaRTC::kAgcFixedDigital), slow_envelope(is_adaptive ? 1 << 27 : 0) {}

  bool is_adaptive;
  int32_t slow_envelope;
  int32_t fast_envelope = 0;
  int32_t gain = 1 << 16;
  AgcGainTable gain_table = {};
  int previous_gate = 0;
  AgcVadState near_vad;
  AgcVadState far_vad;
  int frame_count = 0;  // counted only while the gain is held down at the start
};

// Works in place. While `is_low_level`, the gain doesn't rise.
void VrtcAgc_ProcessDigital(DigitalAgcState& agc, std::span<int16_t> frame, bool is_low_level);
