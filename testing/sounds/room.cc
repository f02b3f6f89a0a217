#include "testing/sounds/room.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

namespace sounds {
namespace {

constexpr double kDirectSeconds = 0.04;
constexpr double kTailSeconds = 0.08;
constexpr int kReflections = 320;
// How far the loudspeaker may get ahead of the microphone.
constexpr int kMaxLeadSeconds = 2;
// Up to here a loudspeaker that is behind is only late and will catch up, so the echo keeps its delay.
constexpr int kMaxLagSeconds = 1;

double FromDb(double db) { return std::pow(10, db / 20); }

}  // namespace

Room::Room(const Settings& settings)
    : settings_(settings), air_(std::bit_ceil<size_t>((kMaxLeadSeconds + 1) * settings.microphone_rate)) {
  if (!settings.echo_loss_db) return;
  const auto samples = [&](double seconds) { return static_cast<int>(seconds * settings.microphone_rate); };
  reflections_.push_back({samples(kDirectSeconds), 0});
  double energy = 0;
  for (int i = 1; i <= kReflections; ++i) {
    const double part = (i + std::uniform_real_distribution(0.0, 0.5)(random_)) / kReflections;
    const double gain = normal_(random_) * FromDb(-60 * part);
    reflections_.push_back({samples(kDirectSeconds + kTailSeconds * part), static_cast<float>(gain)});
    energy += gain * gain;
  }
  reflections_[0].gain = static_cast<float>(std::sqrt(energy));
  const auto scale = static_cast<float>(FromDb(-*settings.echo_loss_db) / std::sqrt(2 * energy));
  for (Reflection& reflection : reflections_) reflection.gain *= scale;
}

void Room::Play(std::span<const int16_t> sound) {
  if (reflections_.empty()) return;
  // Nobody hears what was played before the microphone began; and a loudspeaker that stopped goes on from
  // now.
  if (!is_capturing_) {
    for (; captured_ < played_; ++captured_) AirAt(captured_) = 0;
  }
  const bool had_stopped = captured_ - played_ > kMaxLagSeconds * settings_.microphone_rate;
  if (!std::exchange(is_playing_, true) || had_stopped) played_ = captured_;

  const int step = settings_.loudspeaker_rate;
  const int whole = settings_.microphone_rate;
  for (const float sample : sound) {
    for (phase_ += whole; phase_ >= step; phase_ -= step) {
      Radiate(std::lerp(sample, last_played_, static_cast<float>(phase_ - step) / static_cast<float>(whole)));
    }
    last_played_ = sample;
  }
}

void Room::Radiate(float sample) {
  if (played_ - captured_ > kMaxLeadSeconds * settings_.microphone_rate) return;
  if (sample != 0) {
    for (const auto [delay, gain] : reflections_) {
      if (played_ + delay >= captured_) AirAt(played_ + delay) += gain * sample;
    }
  }
  ++played_;
}

void Room::Capture(std::span<int16_t> sound) {
  is_capturing_ = true;
  const auto noise = static_cast<float>(settings_.noise_dbfs ? 32768 * FromDb(*settings_.noise_dbfs) : 0);
  for (int16_t& sample : sound) {
    const float sum = sample + std::exchange(AirAt(captured_++), 0) + noise * normal_(random_);
    sample = static_cast<int16_t>(std::lround(std::clamp(sum, -32768.0f, 32767.0f)));
  }
}

std::vector<int16_t> InRoom(const Room::Settings& settings, std::span<const int16_t> played,
                            std::vector<int16_t> said) {
  Room room(settings);
  const size_t block = settings.microphone_rate / 100;
  for (size_t at = 0; at < said.size(); at += block) {
    const size_t length = std::min(block, said.size() - at);
    room.Play(played.subspan(at, length));
    room.Capture(std::span(said).subspan(at, length));
  }
  return said;
}

}  // namespace sounds
