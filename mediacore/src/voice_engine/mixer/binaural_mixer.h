#pragma once

#include <cstdint>
#include <map>

#include "common_audio/audio_frame.h"

namespace VoctaRTC {

// Places each remote voice left, right or in the middle, so that they are easier to tell apart. What is on
// one side is faint on the other.
class BinauralMixer {
 public:
  void AddUser(uint32_t uid);
  void RemoveUser(uint32_t uid) { seats_.erase(uid); }

  void Begin(int sample_rate_hz);
  // Changes the frame.
  void Mix(uint32_t uid, AudioFrame& frame);
  void ReturnMixedFrame(AudioFrame& frame) const;

  // Called once for each mix. Two users sit on either side; of more, those who are here longest get different
  // places, every ten seconds.
  void Rearrange();

 private:
  enum Position : uint8_t { kCentre, kLeft, kRight };
  struct Seat {
    Position position = kCentre;
    int mixes = 0;
  };

  void SpreadOldest();

  std::map<uint32_t, Seat> seats_;
  int mixes_ = 0;
  AudioFrame left_;
  AudioFrame right_;
};

}  // namespace VoctaRTC
