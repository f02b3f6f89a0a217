#pragma once

#include "voice_engine/interfaces/che_volume_control.h"
#include "voice_engine/shared_data.h"

namespace VoctaRTC {

class ChEVolumeControlImpl final : public EngineInterface<ChEVolumeControl> {
 public:
  explicit ChEVolumeControlImpl(SharedData& shared);
  ~ChEVolumeControlImpl();

  int SetSpeakerVolume(unsigned volume) override;
  int GetSpeakerVolume(unsigned& volume) override;
  int SetSystemOutputMute(bool mute) override;
  int GetSystemOutputMute(bool& muted) override;
  int SetMicVolume(unsigned volume) override;
  int GetMicVolume(unsigned& volume) override;
  int SetSystemInputMute(bool mute) override;
  int GetSystemInputMute(bool& muted) override;
  int SetInputMute(bool mute) override;
  int GetInputMute(bool& muted) override;
  int GetSpeechInputLevel(unsigned& level) override;
  int GetSpeechInputLevelFullRange(unsigned& level) override;
  int GetSpeechOutputLevel(unsigned& level) override;
  int GetSpeechOutputLevelFullRange(unsigned& level) override;
  int SetChannelOutputVolumeScaling(float scaling) override;
  int GetChannelOutputVolumeScaling(float& scaling) override;
  int SetOutputVolumePan(float left, float right) override;
  int GetOutputVolumePan(float& left, float& right) override;

 private:
  // Traces the call. Returns false, with the error recorded, before ChEBase::Init.
  bool Begin(const char* operation);
  bool HasStereoPlayout(const char* refusal);
};

}  // namespace VoctaRTC
