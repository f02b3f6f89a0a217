#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <span>
#include <utility>

#include "modules/audio_processing/echo_canceller/block_spectrum.h"

namespace VoctaRTC {

// Finds the lone, loud tone of feedback in the captured sound, and turns the sound down while it lasts.
class HowlingDetector {
 public:
  // Takes a block's spectrum. What is surely a voice isn't howling.
  void Analyze(const aec::Bins& power, float voice_probability);
  // While it howls, this scales the frame and silences its high band, if it has one.
  void Attenuate(std::span<int16_t> low_band, std::span<int16_t> high_band, float voice_probability);

  bool is_howling() const { return level_ > 0; }
  bool block_howls() const { return block_howls_; }
  float frequency_hz() const { return frequency_hz_; }
  // Both tell what happened since their last call.
  int TakeAttenuatedFrames() { return std::exchange(attenuated_frames_, 0); }
  bool TakeNewFrequency() { return std::exchange(has_new_frequency_, false); }

 private:
  static constexpr int kFirstHighBin = 32;
  // The last blocks, the newest in bit 0.
  using History = std::bitset<25>;

  struct HighBin {
    float peak_count = 0;
    History frequent;
  };

  void UpdateMaxFreqCount(int highest, int second, bool is_loud);
  bool CheckMaxFreqPersistence();
  bool UpdateFullbandHowling(bool is_candidate, int bin);
  void UpdateGain(bool is_sure, float voice_probability);
  void UpdateState(bool howls);

  // Above 4 kHz it is enough that a bin is often the loudest.
  std::array<HighBin, aec::kBlockLength - kFirstHighBin> high_bins_;
  History candidates_;
  int candidate_bin_ = -1;

  bool block_howls_ = false;
  float frequency_hz_ = 0;
  bool has_new_frequency_ = false;
  float gain_ = 1;
  int attenuated_frames_ = 0;
  int level_ = 0;  // 1, 3, 5 or 7 while it howls: the longer that was, the longer it is remembered
  int howling_blocks_ = 0;
  int quiet_blocks_ = 0;
};

}  // namespace VoctaRTC
