#include "modules/audio_coding/receiver/recap_acceleration.h"

#include <cmath>
#include <cstdlib>
#include <limits>

namespace VoctaRTC {
namespace {

constexpr double kSpeech = 0.8;
constexpr double kPause = 0.4;

bool IsSpeech(std::span<const int16_t> samples) {
  constexpr int64_t kLoud = 200;  // mean magnitude
  int64_t sum = 0;
  for (const int16_t sample : samples) sum += std::abs(sample);
  return sum > kLoud * static_cast<int64_t>(samples.size());
}

}  // namespace

RecapAcceleration::RecapAcceleration(int sample_rate_hz)
    : window_(static_cast<size_t>(sample_rate_hz / 200 * 3)), memory_length_(window_ + window_ / 2) {
  RECAP_ParasCalculation(kSpeech);
}

void RecapAcceleration::RECAP_ParasCalculation(double x) {
  input_hop_ = static_cast<size_t>(std::lround(static_cast<double>(window_ / 2) / (1 - x)));
  output_hop_ = static_cast<size_t>(std::lround(static_cast<double>(input_hop_) * x));
}

void RecapAcceleration::RECAP_Process(std::span<const int16_t> in, std::vector<int16_t>* out) {
  input_.insert(input_.end(), in.begin(), in.end());
  while (input_.size() >= memory_length_ + output_hop_) {
    if (memory_.empty()) {
      memory_.assign(input_.begin(), input_.begin() + static_cast<ptrdiff_t>(memory_length_ + output_hop_));
    } else {
      Blend(BestOverlap());
    }
    const auto block_end = memory_.begin() + static_cast<ptrdiff_t>(output_hop_);
    out->insert(out->end(), memory_.begin(), block_end);
    memory_.erase(memory_.begin(), block_end);
    input_.erase(input_.begin(), input_.begin() + static_cast<ptrdiff_t>(input_hop_));
    RECAP_ParasCalculation(IsSpeech(input_) ? kSpeech : kPause);
  }
}

// How much of the memory's end the input's start resembles most.
size_t RecapAcceleration::BestOverlap() const {
  size_t best = window_ / 2 + 1;
  float best_correlation = std::numeric_limits<float>::lowest();
  for (size_t overlap = best; overlap + 3 <= memory_length_; overlap += 2) {
    const int16_t* const end = &memory_[memory_length_ - overlap];
    float correlation = 0;
    for (size_t i = 0; i < overlap; ++i) correlation += static_cast<float>(input_[i]) * end[i];
    if (correlation > best_correlation) {
      best_correlation = correlation;
      best = overlap;
    }
  }
  return best;
}

void RecapAcceleration::Blend(size_t overlap) {
  int16_t* const end = &memory_[memory_length_ - overlap];
  const auto steps = static_cast<int32_t>(overlap) - 1;
  for (int32_t i = 0; i <= steps; ++i) {
    end[i] = static_cast<int16_t>((input_[i] * i + end[i] * (steps - i)) / steps);
  }
  const auto rest = input_.begin() + static_cast<ptrdiff_t>(overlap);
  memory_.insert(memory_.end(), rest, rest + static_cast<ptrdiff_t>(output_hop_));
}

}  // namespace VoctaRTC
