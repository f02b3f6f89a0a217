/*
 * Gathers low-passed mono sound until a frame for the VAD is full, then keeps its decision for the
 * buffer and for callers. A decision from outside makes the next enabled call of
 * ProcessCaptureAudio skip the VAD, the gathering and the buffer's activity mark.
 */
#include "modules/audio_processing/detectors/voice_detection_impl.h"

#include <algorithm>
#include <utility>

namespace VoctaRTC {

int VoiceDetectionImpl::set_stream_has_voice(bool has_voice) {
  const auto hold = Lock();
  has_voice_ = has_voice;
  is_decided_outside_ = true;
  return 0;
}

int VoiceDetectionImpl::set_likelihood(Likelihood likelihood) {
  if (likelihood < kVeryLowLikelihood || likelihood > kHighLikelihood) return kApmBadParameter;
  return Reconfigure(likelihood_, likelihood);
}

int VoiceDetectionImpl::set_frame_size_ms(int size) {
  return size == 10 || size == 20 || size == 30 ? Reinitialize(frame_size_ms_, size) : kApmBadParameter;
}

int VoiceDetectionImpl::Initialize() {
  // The full-frame test in ProcessCaptureAudio looks for equality, so a leftover count of 320
  // would miss a new frame size of 160 samples for good.
  gathered_count_ = 0;
  if (get_enabled()) is_decided_outside_ = false;
  return Component::Initialize();
}

int VoiceDetectionImpl::ProcessCaptureAudio(AudioBuffer& audio) {
  if (!is_enabled() || std::exchange(is_decided_outside_, false)) return 0;
  std::ranges::copy(audio.MonoLowPassData(), gathered_.begin() + gathered_count_);
  gathered_count_ += audio.samples_per_split_channel();

  const int rate = apm_.split_sample_rate_hz();
  // At 16 kHz and 30 ms this is 480 samples.
  if (gathered_count_ == frame_size_ms_ * rate / 1000) {
    const int decision =
        VrtcVad_Process(handle(0), rate, gathered_.data(), std::exchange(gathered_count_, 0));
    if (decision < 0) return kApmFailed;
    has_voice_ = decision == 1;
  }
  audio.set_activity(has_voice_ ? AudioFrame::kVadActive : AudioFrame::kVadPassive);
  return 0;
}

}  // namespace VoctaRTC
