/*
 * Declares a voice detector that runs the VAD on 10, 20 or 30 ms of capture sound, or takes its
 * decision from the caller. The setters change the atomics, from which the handle is configured
 * and the getters answer.
 */
#pragma once

#include <array>
#include <atomic>

#include "common_audio/vad/vrtc_vad.h"
#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/processing_component.h"

namespace VoctaRTC {

class VoiceDetectionImpl : public Component<VoiceDetection, VrtcVadInst, VrtcVad_Create, VrtcVad_Free> {
 public:
  using Component::Component;

  bool stream_has_voice() const override { return has_voice_; }
  int set_stream_has_voice(bool has_voice) override;
  int set_likelihood(Likelihood likelihood) override;
  Likelihood likelihood() const override { return likelihood_; }
  int set_frame_size_ms(int size) override;
  int frame_size_ms() const override { return frame_size_ms_; }

  int Initialize() override;
  // With 20 or 30 ms, a decision stands until there is sound enough for the next.
  int ProcessCaptureAudio(AudioBuffer& audio);

 private:
  int InitializeHandle(VrtcVadInst* vad) const override { return VrtcVad_Init(vad); }
  int ConfigureHandle(VrtcVadInst* vad) const override {
    // The scale is turned round: kHighLikelihood gives mode 0, the VAD mode that most readily
    // reports voice.
    return VrtcVad_set_mode(vad, kHighLikelihood - likelihood_);
  }
  int num_handles_required() const override { return 1; }

  std::atomic<bool> has_voice_ = false;
  std::atomic<Likelihood> likelihood_ = kLowLikelihood;
  std::atomic<int> frame_size_ms_ = 10;
  bool is_decided_outside_ = false;
  // Holds 30 ms, the longest frame size.
  std::array<int16_t, 3 * AudioBuffer::kBandLength> gathered_ = {};
  int gathered_count_ = 0;
};

}  // namespace VoctaRTC
