#pragma once

#include <cstdint>
#include <optional>
#include <random>
#include <span>
#include <vector>

namespace sounds {

// What a microphone picks up beside the talker: the loudspeaker's echo, and noise. The direct sound comes 40
// ms after it was played and has half of the echo's energy; a tail follows that falls by 60 dB in 80 ms.
//
// Time is counted in samples, from when both sides have begun. Not thread-safe.
class Room {
 public:
  struct Settings {
    int microphone_rate;
    int loudspeaker_rate = microphone_rate;
    std::optional<double> echo_loss_db = {};
    std::optional<double> noise_dbfs = {};  // rms; white
  };

  explicit Room(const Settings& settings);

  void Play(std::span<const int16_t> sound);
  // Adds to what the microphone has.
  void Capture(std::span<int16_t> sound);

 private:
  struct Reflection {
    int delay;
    float gain;
  };

  void Radiate(float sample);
  float& AirAt(int64_t time) { return air_[static_cast<size_t>(time) & (air_.size() - 1)]; }

  const Settings settings_;
  std::vector<Reflection> reflections_;  // the direct sound first
  std::vector<float> air_;               // what is on its way to the microphone
  int64_t played_ = 0;
  int64_t captured_ = 0;
  bool is_playing_ = false;
  bool is_capturing_ = false;
  // The state of the conversion between the two rates.
  int phase_ = 0;
  float last_played_ = 0;
  std::mt19937 random_{1};
  std::normal_distribution<float> normal_;
};

// What the microphone has when `played` is played while `said` is said; both have one length.
std::vector<int16_t> InRoom(const Room::Settings& settings, std::span<const int16_t> played,
                            std::vector<int16_t> said);

}  // namespace sounds
