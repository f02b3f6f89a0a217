/*
 * Turns the probability of a voice into a target for the gain and moves the gain towards it sample
 * by sample. NextTarget compares each frame with the one before, so frames must come in order;
 * frames that ProcessStream skips leave that state and the gain as they were.
 */
#include "modules/audio_processing/stages/pitch_smoother.h"

#include <algorithm>
#include <cstdlib>

#include "common_audio/audio_util.h"

namespace VoctaRTC {
namespace {

constexpr int kHangFrames = 10;
constexpr float kOnsetGain = 0.8f;
constexpr float kMinGain = 0.1f;

}  // namespace

void PitchSmoother::ProcessStream(AudioBuffer& audio, float voice_probability, bool echo_cancellation_enabled,
                                  bool nearend_signal_on) {
  if (!enabled_ || !echo_cancellation_enabled || apm_.get_routing_mode() != kRoutingSpeakerphone) return;
  const AudioBuffer::Samples samples = audio.data(0);
  const float target = NextTarget(samples, voice_probability, nearend_signal_on);
  float output[AudioBuffer::kMaxFrameLength];
  float fall = 0.0001f;
  for (size_t i = 0; i < samples.size(); ++i) {
    // A rise closes a fifth of the gap with each sample, so it is over within a fraction of a
    // frame.
    if (target > gain_) {
      gain_ = 0.8f * gain_ + 0.2f * target;
    } else {
      // fall starts anew in each frame and shrinks by the target. At 0 it stays at 0.0001 for the
      // whole frame; at 0.5 it halves with each sample, and the gain hardly moves.
      fall *= 1 - target;
      gain_ = gain_ * (1 - fall) + target * fall;
    }
    gain_ = std::max(gain_, kMinGain);
    output[i] = samples[i] * gain_;
  }
  FloatS16ToS16(output, samples.size(), samples.data());
}

// The detector is late for the start of a word: at an onset the gain opens before it is sure.
float PitchSmoother::NextTarget(AudioBuffer::Samples samples, float voice_probability,
                                bool nearend_signal_on) {
  int magnitude = 0;
  for (const int16_t sample : samples) magnitude += std::abs(sample);
  // The magnitude is on the 16-bit scale: 480 samples must add up to more than 38.4, which only
  // near silence fails.
  const bool is_rising = voice_probability > last_probability_ && voice_probability > 0.1f &&
                         magnitude > 0.08 * static_cast<double>(samples.size());
  if (nearend_signal_on && !was_nearend_on_) hang_frames_ = kHangFrames;
  // Read before the count goes down: set to 10, it holds the gain open for 9 frames, the first
  // being the one where the near end sets in.
  const bool hangs = hang_frames_ > 1;
  hang_frames_ = std::max(hang_frames_ - 1, 0);
  was_nearend_on_ = nearend_signal_on;
  last_probability_ = voice_probability;
  return hangs || is_rising ? std::max(voice_probability, kOnsetGain) : voice_probability;
}

}  // namespace VoctaRTC
