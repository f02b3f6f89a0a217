// What stands in for a lost frame: the last pitch cycle over and over, noise in the shape of the last
// samples, or both; ever weaker. It works on the excitation, before the decoder's filters.
#pragma once

#include <span>

#include "codecs/isac/fixed/arithmetic.h"
#include "codecs/isac/fixed/signal/records.h"

namespace isacfix {

// All that a frame's sound is made of.
struct FrameParts {
  Pitch pitch;
  int16_t average_pitch_gain;
  Filters filters;
  HalfBand low;       // Q9
  WideHalfBand high;  // Q25
};

struct MixWeightsQ15 {
  int16_t noise = 0;
  int16_t periodic = 0;
};
MixWeightsQ15 MemshipValQ15(int16_t voicing);

// Stretches `in` to the length of `out` by straight lines. Both have at least two samples.
void LinearResampler(std::span<const int16_t> in, std::span<int16_t> out);

class IsacFixPlcState {
 public:
  bool has_heard_a_frame() const { return has_heard_a_frame_; }

  // To be called for every good frame. After a loss it fades over from the concealment.
  void Recover(FrameParts& frame);
  // To be called for the last good frame of a payload. `with_pitch` is its low band after the pitch
  // post-filter.
  void Remember(const FrameParts& frame, const HalfBand& with_pitch);

  FrameParts Conceal();

 private:
  static constexpr int kMaxLag = 140;
  static constexpr int kTail = 150;
  static constexpr int kOverlap = 80;

  using Cycle = std::array<int16_t, kMaxLag>;

  struct Sample {
    int16_t low;
    int32_t high;
  };

  void BeginLoss();
  int FindEarlierCycle() const;
  Cycle Stretched(int start) const;
  void FillWithNoise(FrameParts& frame);
  Sample NextPeriodic();
  Sample NextNoisy();
  void AdvanceCycle(int faster_decay);
  int16_t Draw() { return seed_ = NextSeed(seed_); }

  // These members belong to the last good frame.
  bool has_heard_a_frame_ = false;
  HalfBand previous_input_ = {};
  std::array<int16_t, kTail> previous_output_ = {};
  std::array<int32_t, kTail> previous_high_ = {};
  Filters filters_;  // its last subframe's, six times
  int16_t pitch_gain_ = 0;
  int last_lag_q7_ = 0;

  bool concealing_ = true;  // so the very first frame fades in
  MixWeightsQ15 weights_;
  int periodic_decay_q15_ = spl::kMax16;
  int noise_decay_q15_ = spl::kMax16;
  int decay_step_ = 0;
  int16_t noise_amplitude_ = 0;
  int16_t seed_ = kFirstSeed;

  // Cycles take turns at two lengths and glide from the last one to the one before, or they would sound like
  // a buzzer.
  int lag_ = 0;
  int stretch_lag_ = 0;
  int last_cycle_ = 0;  // places in previous_input_
  int earlier_cycle_ = 0;
  Cycle cycle_ = {};
  int pitch_index_ = 0;
  int pitch_cycles_ = 0;
  std::array<int16_t, kOverlap> overlap_ = {};
};

inline void VrtcIsacfix_InitPlc(IsacFixPlcState& state) { state = {}; }

}  // namespace isacfix
