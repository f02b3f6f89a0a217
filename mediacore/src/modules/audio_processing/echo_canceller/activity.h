// Who is talking, judged by how the levels of the two ends move. Levels are in dB of an amplitude's root.
#pragma once

#include <cstdint>

// Moves `value` towards `input` by the difference >> shift. A value at either end of its range counts as
// empty, and takes the input.
int16_t VrtcAec_AsymFilt(int16_t value, int16_t input, int shift_up, int shift_down);

namespace VoctaRTC::aec {

// What the two kinds of tracker share: a level's range so far, and how far it has risen and fallen of late.
class SlopeTracker {
 public:
  bool active() const { return active_; }
  float maximum() const { return maximum_; }

 protected:
  void Start(float level);
  void Switch(bool active);
  float middle() const { return (minimum_ + maximum_) / 2; }

  bool started_ = false;
  bool active_ = false;
  float rise_ = 0;
  float fall_ = 0;
  float previous_ = 0;
  float maximum_ = 0;
  float minimum_ = 0;
};

// Counts as active from a steep rise of the level until a steep fall.
class ActivityTracker : public SlopeTracker {
 public:
  struct Thresholds {
    float rise;
    float activation_level;  // from here on, half the rise is enough
    float reset;             // a move against the slope that ends it
  };

  explicit ActivityTracker(const Thresholds& thresholds) : thresholds_(thresholds) {}
  void AnalyzeSignal(float level);

 private:
  void WatchForEnd(float level);
  void WatchForStart(float level);

  Thresholds thresholds_;
};

// Does the same for the lowest two bins, which a small loudspeaker can't reach: sound there is a near voice.
class LowFrequencyTracker : public SlopeTracker {
 public:
  void AnalyzeSignal(float level, bool follows_minimum);

 private:
  void WatchForEnd(float level);
  void WatchForStart(float level);

  int stable_blocks_ = 0;
};

// A level's recent minimum and maximum: each follows quickly outwards and slowly inwards.
class LevelPair {
 public:
  // While `settling`, both are the level.
  void Update(float level, bool settling);
  bool IsBelowMidpoint(float level) const;

 private:
  int16_t minimum_ = 32767;
  int16_t maximum_ = -32768;
};

// The levels of the bins 0 to 39, if not said otherwise.
struct BandLevels {
  float far = 0;
  float near = 0;
  float error = 0;
  float near_lowest = 0;  // bins 0 and 1
};

class Activity {
 public:
  // To be called at the start of a block.
  void UpdateSpeechHold(float voice_probability);
  // `blocks` is their number since the start.
  void Update(const BandLevels& levels, int blocks);

  bool far_active() const { return far_.active(); }
  bool near_active() const { return near_.active(); }
  bool low_frequency_active() const { return low_frequency_.active(); }
  // Whether a near voice is sure, so that nothing but the plain suppression may touch it.
  bool speech_hold() const { return speech_hold_; }
  // Whether the far end talks, or its echo may still ring.
  bool echo_possible() const { return far_active() || far_off_countdown_ > 0; }
  bool IsNearEndLow(const BandLevels& levels) const;
  float near_maximum() const { return near_.maximum(); }

 private:
  ActivityTracker far_{{.rise = 16, .activation_level = 40, .reset = 4}};
  ActivityTracker near_{{.rise = 10, .activation_level = 50, .reset = 3}};
  LowFrequencyTracker low_frequency_;
  LevelPair near_lowest_pair_;
  LevelPair near_pair_;
  LevelPair far_pair_;
  int far_off_countdown_ = 0;
  int voiced_blocks_ = 0;
  int hold_countdown_ = 0;
  bool speech_hold_ = false;
};

}  // namespace VoctaRTC::aec
