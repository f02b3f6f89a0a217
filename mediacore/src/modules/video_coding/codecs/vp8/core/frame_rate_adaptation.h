#pragma once

#include <cstdint>

namespace VoctaRTC::vp8 {

// With every fourth frame of the feedback mode it lowers the frame rate when frames are dropped or the buffer
// drains, and raises it while the quantizer is fine. At the ends of its range it trades frame rate for size.
class FrameRateAdaptation {
 public:
  struct Frame {
    int base_q = 0;
    int worst_q = 0;
    int dropped = 0;  // in a row, with this one
    int64_t buffer_level = 0;
    int maximum_buffer_bits = 0;
    int per_frame_bits = 0;
    int pixels = 0;
    bool largest_size = false;  // no larger one can be had for a lower frame rate
  };
  struct Decision {
    double frame_rate = 0;  // at least 3
    int resize_step = 0;    // -3 to 3 along the size ladder; positive is larger
  };

  // Called after a change of size.
  void Restart(int64_t buffer_level) {
    *this = {};
    last_buffer_level_ = buffer_level;
  }
  Decision Update(const Frame& frame, double frame_rate);

 private:
  double RateChange(const Frame& frame) const;
  double ChangeForDrain(const Frame& frame) const;

  int frames_ = 0;  // of this round
  bool first_round_ = true;
  int q_sum_ = 0;
  int dropped_sum_ = 0;
  int64_t last_buffer_level_ = 0;
};

}  // namespace VoctaRTC::vp8
