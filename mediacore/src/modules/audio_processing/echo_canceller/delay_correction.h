#pragma once

namespace VoctaRTC::aec {

// Decides when the measured delay of the echo is so long and so sure that the reported one must be wrong.
class DelayCorrection {
 public:
  // With more, all begins anew.
  static constexpr int kMaxTotalMs = 599;

  struct Measurement {
    int delay_ms = 0;  // beyond what is known already
    int deviation_ms = 0;
    float poor_fraction = 0;
    int quality = 0;  // Q14
    bool in_range = true;
  };
  struct Circumstances {
    bool enabled = false;
    int routing = 0;
    bool routing_changed = false;
    int erl_db = 0;
    int sound_card_delay_ms = 0;
  };

  // Counts a frame. Returns true for every 501st.
  bool IsMeasurementDue();
  // Returns the milliseconds to add to the delay now; mostly 0.
  int Judge(const Measurement& now, const Circumstances& circumstances);
  // The same for every frame, with the latest estimate and how well it fits: an echo out of the filter's
  // reach comes through at its full level, too loud to wait for three measurements. The result may be
  // negative.
  int BringIntoReach(int delay_ms, float match, float filter_attenuation_db);
  // The sum of all corrections so far.
  int total_ms() const { return total_ms_; }

 private:
  int Add(int ms);
  bool Agrees(const Measurement& now, const Circumstances& circumstances);
  bool IsVetoed(const Measurement& now, const Circumstances& circumstances);

  int frames_ = 0;
  Measurement previous_;
  int confirmations_ = 0;
  int lenient_measurements_ = 0;  // after a change of the routing
  int held_measurements_ = 0;     // after a correction
  int lost_frames_ = 0;           // since the filter can't reach the echo
  int total_ms_ = 0;
};

}  // namespace VoctaRTC::aec
