#pragma once

#include <atomic>
#include <cstdint>

#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/processing_component.h"

// The place of a music detector. It has no classifier: it checks what it is given, and reports a probability
// of 0. The functions return 0 or -1.
struct MdInstance;

int VrtcMd_Create(MdInstance** md);
int VrtcMd_Free(MdInstance* md);
// The rate is 16, 32 or 48 kHz.
int VrtcMd_Init(MdInstance* md, int sample_rate_hz);
// Takes whole frames of 10 ms.
int VrtcMd_Process(MdInstance* md, const int16_t* samples, int count, float* probability);
// There is nothing to set.
inline int VrtcMd_set_config(MdInstance* md) { return 0; }
inline int VrtcMd_get_config(MdInstance* md) { return 0; }

namespace VoctaRTC {

class MusicDetectionImpl : public Component<MusicDetection, MdInstance, VrtcMd_Create, VrtcMd_Free> {
 public:
  using Component::Component;

  float musicProbability() const override { return probability_; }

  // The module doesn't call it.
  int ProcessAudio(AudioBuffer& audio);

 private:
  int InitializeHandle(MdInstance* md) const override { return VrtcMd_Init(md, apm_.sample_rate_hz()); }
  int num_handles_required() const override { return 1; }

  std::atomic<float> probability_ = 0;
};

}  // namespace VoctaRTC
