/*
 * Follows the background level with a small state machine. A lower level is taken at once, a
 * higher one only after it has stayed near a candidate for enough frames, and a long spell without
 * a candidate resets the minimum.
 */
#include "codecs/hvxc/encoder/minimum_level.h"

#include <algorithm>

#include "codecs/hvxc/encoder/pitch_band.h"

namespace hvxc {
namespace {

constexpr int kFramesToForget = 40;

}  // namespace

float MinimumLevel::Track(float level) {
  // A candidate or previous level of 0 matches nothing, as no level lies strictly between 0 and 0.
  const auto near = [&](float other) { return level < 1000 && Within(level, other, 0.83f, 1.18f); };
  if (level < minimum_) {
    Set(level);
  } else if (near(candidate_)) {
    frames_with_candidate_ <= 10 ? Confirm(candidate_) : Set(candidate_);
  } else if (near(previous_level_)) {
    Confirm(previous_level_);
  } else {
    Forget(0);
  }
  previous_level_ = level;
  return minimum_;
}

float MinimumLevel::TrackAtVariableRate(float level, bool long_voiced) {
  constexpr float kFloor = 10;
  const auto near = [&](float other) { return level < 500 && Within(level, other, 0.7f, 1.3f); };
  if (long_voiced) {
    DropCandidate();
  } else if (level < std::max(minimum_, kFloor)) {
    Set(std::max(level, kFloor));
  } else if (level < 100 || near(candidate_)) {
    // The candidate moves with the level here, so a slow drift still counts as steady.
    frames_with_candidate_ < 7 ? Confirm(level) : Set(level);
  } else if (near(previous_level_)) {
    Confirm(level);
  } else {
    Forget(kFloor);
  }
  previous_level_ = level;
  return minimum_;
}

void MinimumLevel::Set(float level) {
  minimum_ = level;
  frames_with_candidate_ = frames_without_ = 0;
}

void MinimumLevel::Confirm(float candidate) {
  candidate_ = candidate;
  ++frames_with_candidate_;
  frames_without_ = 0;
}

void MinimumLevel::DropCandidate() {
  candidate_ = 0;
  frames_with_candidate_ = 0;
  // The count stops at 41, just enough for Forget to act, however long the spell lasts.
  frames_without_ = std::min(frames_without_, kFramesToForget) + 1;
}

void MinimumLevel::Forget(float floor) { frames_without_ > kFramesToForget ? Set(floor) : DropCandidate(); }

}  // namespace hvxc
