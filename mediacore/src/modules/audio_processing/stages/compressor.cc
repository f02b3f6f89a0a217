/*
 * Levels a mono signal by dividing it by a power of its own envelope, which runs from threshold_
 * up. ProcessBlock lets EnvelopFollower trace the new block, then LookAhead corrects this envelope
 * and the previous block's, and only then does ApplyGain put out the previous block with its
 * finished envelope. The envelope, the gain and the count of quiet samples carry over from block
 * to block, so one object serves one signal whose blocks come in order.
 */
#include "modules/audio_processing/stages/compressor.h"

#include <algorithm>
#include <cmath>

#include "common_audio/audio_util.h"

namespace VoctaRTC {
namespace {

constexpr float kWideThreshold = 0.1f;
constexpr float kWideFloor = 0.031622775f;
constexpr float kNarrowThreshold = 0.31622776f;
constexpr int kDefaultRate = 32000;
constexpr int kMaxQuietSamples = 99;

}  // namespace

Compressor::Compressor(float ratio, Range range)
    : threshold_(range == kWide ? kWideThreshold : kNarrowThreshold),
      floor_(range == kWide ? kWideFloor : kNarrowThreshold),
      envelope_(threshold_) {
  // A block that is longer than the last one finds an envelope all the same.
  previous_envelope_.fill(threshold_);
  current_envelope_.fill(threshold_);
  SetCompressionFrequency(kDefaultRate);
  SetCompressionRatio(ratio);
}

// A ratio of 2 gives a power of 0.5: at an envelope of 0.1 the gain is 10 ^ 0.5 = 3.16, or 10 dB.
void Compressor::SetCompressionRatio(float ratio) { power_ = std::max(0.0f, 1 - 1 / ratio); }

void Compressor::SetCompressionFrequency(int rate) {
  rate_ = rate;
  // Multiplying by rise_ takes 0.2 s from 1 to the threshold, and by decay_ 1 s. LookAhead applies
  // rise_ backwards in time, which makes it a rise.
  rise_ = std::pow(threshold_, 1 / (0.2f * static_cast<float>(rate) + 0.5f));
  decay_ = std::pow(threshold_, 1 / (static_cast<float>(rate) + 0.5f));
}

void Compressor::ProcessBlock(std::span<int16_t> samples) {
  const int count = static_cast<int>(samples.size());
  if (count * 100 != rate_) SetCompressionFrequency(count * 100);
  Block input = {};
  S16ToFloat(samples.data(), samples.size(), input.data());
  // The envelope starts from the first block's peak; from the threshold, a loud beginning would be
  // raised as if it were quiet.
  if (is_first_block_) {
    for (int i = 0; i < count; ++i) envelope_ = std::max(envelope_, std::abs(input[i]));
  }
  EnvelopFollower(std::span(input).first(count));
  LookAhead(count);

  // Must come after LookAhead, which may still change the previous envelope, and before
  // previous_input_ is overwritten.
  if (!is_first_block_) ApplyGain(samples);
  is_first_block_ = false;
  previous_input_ = input;
  std::swap(previous_envelope_, current_envelope_);
}

// Writes the previous block over the samples.
void Compressor::ApplyGain(std::span<int16_t> samples) {
  Block output;
  float target = 1;
  for (size_t i = 0; i < samples.size(); ++i) {
    const bool is_new_level = i == 0 || previous_envelope_[i] != previous_envelope_[i - 1];
    if (power_ > 0 && is_new_level) target = std::pow(1 / previous_envelope_[i], power_);
    gain_ = 0.25f * target + 0.75f * gain_;
    output[i] = previous_input_[i] * gain_;
  }
  FloatToS16(output.data(), samples.size(), samples.data());
}

void Compressor::EnvelopFollower(std::span<const float> input) {
  for (size_t i = 0; i < input.size(); ++i) {
    const float level = std::abs(input[i]);
    // From the hundredth quiet sample in a row the envelope holds. If it went on decaying, the
    // gain would climb during a pause and lift the noise.
    quiet_samples_ = level < floor_ ? std::min(quiet_samples_, kMaxQuietSamples) + 1 : 0;
    if (quiet_samples_ <= kMaxQuietSamples) {
      envelope_ = std::max({threshold_, envelope_ * decay_, level});
    }
    current_envelope_[i] = envelope_;
  }
}

void Compressor::LookAhead(int count) {
  float level = current_envelope_[count - 1];
  for (int i = count - 1; i >= 0; --i) {
    level = std::max(threshold_, level * rise_);
    level = current_envelope_[i] = std::max(current_envelope_[i], level);
  }
  if (is_first_block_) return;
  for (int i = count - 1; i >= 1; --i) {
    level = std::max(threshold_, level * rise_);
    // What lies before a value this high already ramps up to it, so the walk can end.
    if (previous_envelope_[i] >= level) return;
    previous_envelope_[i] = level;
  }
  LimitRise(count);
}

// The peak is too near for the whole ramp: it begins at the block's start, and what follows may not rise
// faster.
void Compressor::LimitRise(int count) {
  // Sample 0 stays, as it joins the block already put out. With the wide range at 16 kHz the ramp
  // has 3200 steps, so over a block of 160 the envelope grows by at most 10 ^ (160 / 3200) = 1.12.
  float level = previous_envelope_[0];
  for (int i = 1; i < count; ++i) {
    level /= rise_;
    if (previous_envelope_[i] <= level) return;
    previous_envelope_[i] = level;
  }
  for (int i = 0; i < count; ++i) {
    level /= rise_;
    if (current_envelope_[i] <= level) return;
    current_envelope_[i] = level;
  }
  // Reached only when the ramp ran through the whole block: the next one goes on from the ramp,
  // not from the peak.
  envelope_ = level;
}

}  // namespace VoctaRTC
