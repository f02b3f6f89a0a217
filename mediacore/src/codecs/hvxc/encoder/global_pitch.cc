/*
 * Tracks a long-term pitch lag over successive frames. A frame with a strong, steady or loud and
 * plausible correlation is weighed against the last candidate and may set or clear the pitch;
 * other frames only age it. A run of noise frames clears it too.
 */
#include "codecs/hvxc/encoder/global_pitch.h"

#include <algorithm>

namespace hvxc {
namespace {

constexpr int kHoldFrames = 5;
constexpr int kNoiseFramesToClear = 5;
constexpr float kSameLag = 7;
constexpr float kCertain = 0.65f;

}  // namespace

void GlobalPitch::CheckGlobalPitch(const PitchRecord& current, float previous_pitch, const Balance& balance) {
  const float lag = current.strongest_lag;
  const float correlation = current.correlation;
  const bool loud =
      Within(lag, pitch_, 0.6f, 1.8f) && lag <= 100 && balance.level > 2000 && correlation > 0.39f;
  const bool steady =
      correlation > 0.3f && balance.level > 400 && std::abs(lag - last_candidate_) <= kSameLag;
  const bool candidate = loud || steady || correlation > kCertain;
  if (candidate) {
    Consider(current, previous_pitch);
  } else {
    Age();
  }
  // Set after Consider, which still needs the flag of the frame before.
  candidate_in_last_frame_ = candidate;

  noise_frames_ = balance.kind == Balance::kNoise ? std::min(noise_frames_ + 1, kNoiseFramesToClear) : 0;
  if (noise_frames_ == kNoiseFramesToClear) Replace(0);
  largest_ = std::max(largest_, pitch_);
}

void GlobalPitch::Consider(const PitchRecord& current, float previous_pitch) {
  const float lag = current.strongest_lag;
  const bool doubtful =
      (Ambiguous(pitch_, lag) || Ambiguous(previous_pitch, lag)) && current.correlation <= kCertain;
  if (candidate_in_last_frame_ && std::abs(lag - last_candidate_) <= kSameLag && !doubtful) {
    Replace(lag);
    frames_held_ = 0;
  } else if (Within(lag, last_candidate_) && !Within(pitch_, last_candidate_)) {
    pitch_ = 0;
    frames_held_ = 0;
  }
  last_candidate_ = lag;

  if (Within(pitch_, lag) || Ambiguous(lag, pitch_)) {
    Age();
  } else {
    pitch_ = 0;
    frames_held_ = 1;
  }
}

void GlobalPitch::Replace(float pitch) {
  // Noise clears the pitch again in each further frame, so a 0 must not overwrite the last real
  // pitch.
  if (pitch_ != 0) pitch_before_ = pitch_;
  pitch_ = pitch;
}

void GlobalPitch::Age() {
  // Counting from 0, five calls pass and the sixth clears the pitch.
  if (frames_held_++ < kHoldFrames) return;
  Replace(0);
  frames_held_ = 0;
}

}  // namespace hvxc
