// The analog half of the gain control: proposes the microphone's level that brings speech to -20 dBFS.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "modules/audio_processing/gain_control/digital_agc.h"

namespace VoctaRTC {

// What is measured of a frame before other stages change it.
struct MicrophoneFrame {
  AgcEnvelope envelope = {};
  std::array<int32_t, 5> block_energies = {};
};

// The energy of speech over the last two seconds or so.
class SpeechEnergy {
 public:
  SpeechEnergy();

  // Takes one of a frame's five blocks.
  void AddBlock(int32_t energy, bool is_speech);
  // Anticipates what a change of the level will do.
  void Scale(int sixty_fourths) { long_term_ = (long_term_ >> 6) * sixty_fourths; }
  // The next 250 ms of speech give a new start.
  void Restart() { speech_ms_ = short_term_max_ = 0; }
  int32_t value() const { return long_term_; }

 private:
  std::array<int32_t, 10> history_;
  size_t oldest_ = 0;
  int32_t sum_ = 1250;  // of the history's entries, each divided by 8
  int32_t short_term_ = 16284;
  int32_t short_term_max_ = 0;
  int32_t long_term_;
  int speech_ms_ = 0;
};

class MicrophoneLevelControl {
 public:
  // A virtual microphone isn't raised at the start.
  MicrophoneLevelControl(int min_level, int max_level, bool is_virtual);

  // Takes the device's level and gives what it should become; -1 for a level outside the limits.
  // `is_saturated` is set when the sound clips even at the lowest level.
  int Propose(int device_level, const MicrophoneFrame& frame, const AgcVadState& vad, bool has_echo,
              bool& is_saturated);

  // The level goes on for a quarter of the range beyond the device's highest. Returns where in that part it
  // lies, 0 to 31.
  int DigitalBoostIndex() const;
  bool is_beyond_device() const { return level_ > max_device_level_; }
  int device_level() const { return std::min(level_, max_device_level_); }
  void set_level(int level) { level_ = level; }
  // Goes back to the target's narrow range, as at the start.
  void ResetTargetRange() { has_wide_target_ = false; }

 private:
  void FollowDevice(int device_level);
  bool Clips(const AgcEnvelope& envelope);
  void BackOffFromClipping();
  void WatchForZeros(const AgcEnvelope& envelope);
  void UpdateSpeechThreshold(int level_deviation);
  void Steer();
  void Lower(bool is_far_off);
  void Raise(bool is_far_off);
  bool IsDue(int& off_target_ms, bool is_far_off) const;
  int Scaled(int64_t factor, int shift) const;

  int min_level_;
  int max_device_level_;
  int max_initial_level_;
  int max_level_;
  int min_output_level_;
  int max_level_for_zeros_;
  int level_;
  int previous_level_ = 0;  // at the frame's start
  bool is_virtual_;
  bool is_first_frame_ = true;

  SpeechEnergy energy_;
  int speech_threshold_ = 400;
  int clipping_sum_ = 0;
  int zero_ms_ = 0;
  int mute_guard_ms_ = 0;
  int over_target_ms_ = 0;
  int under_target_ms_ = 0;
  int on_target_ms_ = 0;
  // After 4 s on target, it takes more, and longer, to change the level.
  bool has_wide_target_ = false;
  bool is_slow_ = false;
};

}  // namespace VoctaRTC
