// Who is talking, and whether there is any echo.
#pragma once

#include <algorithm>
#include <array>
#include <numeric>

#include "modules/audio_processing/echo_control_mobile/aecm_energies.h"

namespace VoctaRTC::aecm {

// A value's changes in the last five blocks.
template <typename T>
class Trend {
 public:
  static constexpr int kBlocks = 5;

  void Add(T change) { *std::shift_left(changes_.begin(), changes_.end(), 1) = change; }
  T sum() const { return std::accumulate(changes_.begin(), changes_.end(), T{}); }
  bool rose_always() const { return std::ranges::min(changes_) > 0; }
  bool rose_never() const { return std::ranges::max(changes_) <= 0; }

 private:
  std::array<T, kBlocks> changes_ = {};
};

// What is known of a block.
struct Observation {
  const Energies& energies;
  float coherence;  // between far and near end, at 500 to 3000 Hz
  int routing;
  int device;
  bool is_starting;
};

class TalkDetector {
 public:
  void Update(const Observation& block);

  bool far_active() const { return far_evidence_ == kSure; }
  bool near_active() const { return near_evidence_ == kSure; }
  // Whether the far end has stopped, and its echo may still ring.
  bool echo_rings() const { return echo_rings_; }
  // To be called for a block in which nobody talks on a speakerphone.
  void WaitForRingingToEnd(const Observation& block);

 private:
  // Each end begins to talk with five points of evidence in a row.
  enum Evidence { kNone = 0, kSome = 1, kSure = 5 };
  static void Collect(int& evidence, Evidence more) {
    evidence = more == kNone ? 0 : std::min<int>(evidence + more, kSure);
  }

  Evidence FarEvidence(const Observation& block) const;
  bool FarEndStops(const Observation& block);
  Evidence NearEvidence(const Observation& block) const;
  Evidence NearEvidenceOnTunedSpeakerphone(const Observation& block) const;
  Evidence NearEvidenceOnSpeakerphone(const Observation& block) const;
  bool BreaksIntoEcho(const Energies& e) const;
  bool NearEndStops(const Observation& block);

  Trend<int> far_trend_;
  int far_evidence_ = 0;
  bool far_has_fallen_ = false;
  int far_quiet_blocks_ = 0;

  Trend<int> near_echo_trend_;
  Trend<int> low_trend_;
  Trend<float> coherence_drop_;
  float previous_coherence_ = 0;
  int near_echo_rise_ = 0;
  int near_evidence_ = 0;
  int near_quiet_blocks_ = 0;

  bool echo_rings_ = false;
  int ringing_blocks_ = 0;
};

// On a headset there may be no echo at all. Then the delay estimator finds none either.
class EchoPresenceDetector {
 public:
  // The quality is Q14.
  void DetectEchoPresence(bool far_active, int delay_quality);
  bool is_absent() const { return is_absent_; }

 private:
  static constexpr int kHalf = 8192;

  int64_t blocks_ = 0;
  int64_t last_update_ = 0;
  int quality_ = kHalf;
  int times_present_ = 0;
  int times_absent_ = 0;
  bool is_absent_ = false;
};

}  // namespace VoctaRTC::aecm
