#pragma once

namespace hvxc {

// The level of the background: the lowest one heard, or one that has lasted. Each Track takes the level of a
// frame and returns the minimum.
class MinimumLevel {
 public:
  float Track(float level);
  // Doesn't take a long vowel for the background.
  float TrackAtVariableRate(float level, bool long_voiced);

  float gml() const { return minimum_; }

 private:
  void Set(float level);
  void Confirm(float candidate);
  void DropCandidate();
  void Forget(float floor);

  float minimum_ = 0;
  float candidate_ = 0;
  float previous_level_ = 0;
  int frames_with_candidate_ = 0;
  int frames_without_ = 0;
};

}  // namespace hvxc
