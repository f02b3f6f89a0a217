#pragma once

#include <cstdint>

#include "modules/audio_processing/audio_processing.h"

namespace VoctaRTC {

class AudioEngine;

struct AgcConfig {
  uint16_t targetLeveldBOv = 0;  // below full scale
  uint16_t digitalCompressionGaindB = 0;
  bool limiterEnable = false;
};

enum NsModes : int32_t {
  kNsUnchanged = 0,
  kNsDefault = 1,
  kNsConference = 2,
  kNsLowSuppression = 3,
  kNsModerateSuppression = 4,
  kNsHighSuppression = 5,
  kNsVeryHighSuppression = 6,
};

enum EcModes : int32_t {
  kEcUnchanged = 0,
  kEcDefault = 1,
  kEcConference = 2,
  kEcAec = 3,   // the full echo canceller
  kEcAecm = 4,  // the mobile echo control
};

// Sets what is done to the sound: "near end" is the microphone's, "far end" the received one. Operations
// return 0, or -1 when they fail, which ChEBase::LastError explains.
class ChEAudioProcessing {
 public:
  // Returns null for null.
  static ChEAudioProcessing* GetInterface(AudioEngine* engine);
  static bool DriftCompensationSupported() { return false; }
  virtual int Release() = 0;

  // `variant` 2 also suppresses noise in the upper bands.
  virtual int SetNearendNsStatus(bool enable, NsModes mode, int variant) = 0;
  virtual int GetNearendNsStatus(bool& enabled, NsModes& mode) = 0;

  // These set how two microphones tell the talker from the room, in degrees and cm.
  virtual int SetBssTargetAngle(float degrees) = 0;
  virtual int SetBssMicrophoneSpacing(float cm) = 0;
  virtual int SetBssDoaTrackingStatus(bool enable) = 0;
  virtual int SetNearendBssStatus(bool enable) = 0;
  virtual int GetNearendBssStatus(bool& enabled) = 0;

  virtual int SetDownlinkCompressionStatus(bool enable) = 0;
  virtual int SetNearendTransSuppStatus(bool enable) = 0;
  virtual int GetNearendTransSuppStatus(bool& enabled) = 0;
  virtual int SetNearendIntelligibilityStatus(bool enable) = 0;

  virtual int SetNearendAgcStatus(bool enable, AgcModes mode) = 0;
  virtual int GetNearendAgcStatus(bool& enabled, AgcModes& mode) = 0;
  virtual int SetNearendAgcConfig(const AgcConfig& config) = 0;
  virtual int GetNearendAgcConfig(AgcConfig& config) = 0;
  virtual int setRecordSignalMultiplier(int percent) = 0;
  // The device and the way the sound leaves it, which several stages are tuned for.
  virtual int SetAPMMagicIDRouting(int magic_id, RoutingMode routing) = 0;

  virtual int SetEcStatus(bool enable, EcModes mode) = 0;
  virtual int GetEcStatus(bool& enabled, EcModes& mode) = 0;
  virtual int EnableDriftCompensation(bool enable) = 0;  // not supported: -1
  virtual bool DriftCompensationEnabled() = 0;
  // The offset is added to the delay that the devices report.
  virtual void SetDelayOffsetMs(int offset_ms) = 0;
  virtual int DelayOffsetMs() = 0;
  virtual int SetAECSpecialConfig(int magic_id, int hardware_processing, int delay_offset_ms) = 0;
  virtual int SetEDSpecialConfig(int magic_id, int routing) = 0;
  virtual int EnableAECNLP(bool enable) = 0;
  virtual int EnableAutoDelayOffset(bool enable) = 0;
  virtual bool AutoDelayOffsetEnabled() = 0;
  virtual int SetAecmMode(RoutingMode mode, bool comfort_noise, int magic_id) = 0;

  virtual int EnableHighPassFilter(bool enable) = 0;
  virtual bool IsHighPassFilterEnabled() = 0;

  virtual int SetFarendNsStatus(bool enable, NsModes mode) = 0;
  virtual int GetFarendNsStatus(bool& enabled, NsModes& mode) = 0;
  virtual int SetFarendAgcStatus(bool enable, AgcModes mode) = 0;
  virtual int GetFarendAgcStatus(bool& enabled, AgcModes& mode) = 0;
  virtual int SetFarendAgcConfig(const AgcConfig& config) = 0;
  virtual int GetFarendAgcConfig(AgcConfig& config) = 0;

  virtual int EnableVoiceDetection(bool enable) = 0;

  virtual int SetEcMetricsStatus(bool enable) = 0;
  virtual int GetEcMetricsStatus(bool& enabled) = 0;
  // The metrics are in dB: echo return loss, its enhancement, both together, and the suppressor's part.
  virtual int GetEchoMetrics(int& erl, int& erle, int& rerl, int& a_nlp) = 0;
  virtual int GetEcDelayMetrics(int& median_ms, int& deviation_ms) = 0;

  virtual int StartDebugRecording(const char* directory) = 0;
  virtual int StopDebugRecording() = 0;

  virtual int EnableNearEndMusicDetection(bool enable) = 0;
  virtual bool IsNearEndMusicDetectionEnabled() = 0;
  virtual int EnableNearEndExceptionDetection(bool enable) = 0;
  virtual bool IsNearEndExceptionDetectionEnabled() = 0;
  virtual int SetNearEndExceptionDetectionHowlingControl(bool enable) = 0;

  virtual int GetTypingDetectionStatus(bool& enabled) = 0;

  // Not supported: returns -1.
  virtual int RegisterFarendVadObserver() = 0;
  virtual int DeRegisterFarendVadObserver() = 0;
  virtual int SetTypingDetectionStatus(bool enable) = 0;
  virtual int TimeSinceLastTyping(int& seconds) = 0;
  virtual int SetTypingDetectionParameters(int time_window, int cost_per_typing, int reporting_threshold,
                                           int penalty_decay, int type_event_delay) = 0;
  // Has no effect.
  virtual void EnableStereoChannelSwapping(bool enable) = 0;
  virtual bool IsStereoChannelSwappingEnabled() = 0;

 protected:
  ~ChEAudioProcessing() = default;
};

}  // namespace VoctaRTC
