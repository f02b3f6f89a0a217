#pragma once

namespace VoctaRTC {

class AudioEngine;

// The volumes of the devices, on a scale from 0 to 255. Operations return 0, or -1 when they fail, which
// ChEBase::LastError explains.
class ChEVolumeControl {
 public:
  // Returns null for null.
  static ChEVolumeControl* GetInterface(AudioEngine* engine);
  virtual int Release() = 0;

  virtual int SetSpeakerVolume(unsigned volume) = 0;
  virtual int GetSpeakerVolume(unsigned& volume) = 0;
  virtual int SetSystemOutputMute(bool mute) = 0;
  virtual int GetSystemOutputMute(bool& muted) = 0;
  virtual int SetMicVolume(unsigned volume) = 0;
  virtual int GetMicVolume(unsigned& volume) = 0;
  virtual int SetSystemInputMute(bool mute) = 0;
  virtual int GetSystemInputMute(bool& muted) = 0;

  // Has no effect, and is kept for callers.
  virtual int SetInputMute(bool mute) = 0;
  virtual int GetInputMute(bool& muted) = 0;
  // The level is always 0.
  virtual int GetSpeechInputLevel(unsigned& level) = 0;
  virtual int GetSpeechInputLevelFullRange(unsigned& level) = 0;
  virtual int GetSpeechOutputLevel(unsigned& level) = 0;

  // Not supported: returns -1.
  virtual int GetSpeechOutputLevelFullRange(unsigned& level) = 0;
  virtual int SetChannelOutputVolumeScaling(float scaling) = 0;
  virtual int GetChannelOutputVolumeScaling(float& scaling) = 0;
  virtual int SetOutputVolumePan(float left, float right) = 0;
  virtual int GetOutputVolumePan(float& left, float& right) = 0;

 protected:
  ~ChEVolumeControl() = default;
};

}  // namespace VoctaRTC
