#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>

namespace VoctaRTC::media_optimization {

// The rate of captured frames over the last two seconds.
class IncomingFrameRate {
 public:
  void AddFrame(int64_t now_ms);
  // Measures anew; without an earlier frame in the window the rate stays.
  float Update(int64_t now_ms);
  float rate() const { return rate_; }
  // Forgets the frames, and assumes `rate` until there are new ones.
  void Restart(float rate);

 private:
  std::deque<int64_t> times_ms_;  // newest first
  float rate_ = 0;
};

// The bitrate and frame rate that the encoder produced in the last second.
class SentRates {
 public:
  // Pictures with one timestamp are one frame.
  void AddPicture(uint32_t bytes, uint32_t timestamp, int64_t now_ms);
  uint32_t FrameRate(int64_t now_ms);
  uint32_t BitrateBps(int64_t now_ms);

 private:
  struct Frame {
    uint32_t bytes = 0;
    uint32_t timestamp = 0;
    int64_t completed_ms = 0;
  };

  void ForgetOldFrames(int64_t now_ms);

  std::deque<Frame> frames_;  // oldest first
};

}  // namespace VoctaRTC::media_optimization
