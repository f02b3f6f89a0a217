#pragma once

#include <atomic>

#include "voice_engine/interfaces/che_audio_processing.h"
#include "voice_engine/shared_data.h"

namespace VoctaRTC {

class ChEAudioProcessingImpl final : public EngineInterface<ChEAudioProcessing> {
 public:
  explicit ChEAudioProcessingImpl(SharedData& shared);
  ~ChEAudioProcessingImpl();

  int SetNearendNsStatus(bool enable, NsModes mode, int variant) override;
  int GetNearendNsStatus(bool& enabled, NsModes& mode) override;
  int SetBssTargetAngle(float degrees) override;
  int SetBssMicrophoneSpacing(float cm) override;
  int SetBssDoaTrackingStatus(bool enable) override;
  int SetNearendBssStatus(bool enable) override;
  int GetNearendBssStatus(bool& enabled) override;
  int SetDownlinkCompressionStatus(bool enable) override;
  int SetNearendTransSuppStatus(bool enable) override;
  int GetNearendTransSuppStatus(bool& enabled) override;
  int SetNearendIntelligibilityStatus(bool enable) override;
  int SetNearendAgcStatus(bool enable, AgcModes mode) override;
  int GetNearendAgcStatus(bool& enabled, AgcModes& mode) override;
  int SetNearendAgcConfig(const AgcConfig& config) override;
  int GetNearendAgcConfig(AgcConfig& config) override;
  int setRecordSignalMultiplier(int percent) override;
  int SetAPMMagicIDRouting(int magic_id, RoutingMode routing) override;
  int SetEcStatus(bool enable, EcModes mode) override;
  int GetEcStatus(bool& enabled, EcModes& mode) override;
  int EnableDriftCompensation(bool enable) override;
  bool DriftCompensationEnabled() override;
  void SetDelayOffsetMs(int offset_ms) override;
  int DelayOffsetMs() override;
  int SetAECSpecialConfig(int magic_id, int hardware_processing, int delay_offset_ms) override;
  int SetEDSpecialConfig(int magic_id, int routing) override;
  int EnableAECNLP(bool enable) override;
  int EnableAutoDelayOffset(bool enable) override;
  bool AutoDelayOffsetEnabled() override;
  int SetAecmMode(RoutingMode mode, bool comfort_noise, int magic_id) override;
  int EnableHighPassFilter(bool enable) override;
  bool IsHighPassFilterEnabled() override;
  int SetFarendNsStatus(bool enable, NsModes mode) override;
  int GetFarendNsStatus(bool& enabled, NsModes& mode) override;
  int SetFarendAgcStatus(bool enable, AgcModes mode) override;
  int GetFarendAgcStatus(bool& enabled, AgcModes& mode) override;
  int SetFarendAgcConfig(const AgcConfig& config) override;
  int GetFarendAgcConfig(AgcConfig& config) override;
  int EnableVoiceDetection(bool enable) override;
  int SetEcMetricsStatus(bool enable) override;
  int GetEcMetricsStatus(bool& enabled) override;
  int GetEchoMetrics(int& erl, int& erle, int& rerl, int& a_nlp) override;
  int GetEcDelayMetrics(int& median_ms, int& deviation_ms) override;
  int StartDebugRecording(const char* directory) override;
  int StopDebugRecording() override;
  int EnableNearEndMusicDetection(bool enable) override;
  bool IsNearEndMusicDetectionEnabled() override;
  int EnableNearEndExceptionDetection(bool enable) override;
  bool IsNearEndExceptionDetectionEnabled() override;
  int SetNearEndExceptionDetectionHowlingControl(bool enable) override;
  int GetTypingDetectionStatus(bool& enabled) override;
  int RegisterFarendVadObserver() override { return -1; }
  int DeRegisterFarendVadObserver() override { return -1; }
  int SetTypingDetectionStatus(bool enable) override;
  int TimeSinceLastTyping(int& seconds) override;
  int SetTypingDetectionParameters(int time_window, int cost_per_typing, int reporting_threshold,
                                   int penalty_decay, int type_event_delay) override;
  void EnableStereoChannelSwapping(bool enable) override;
  bool IsStereoChannelSwappingEnabled() override { return false; }

 private:
  // Traces the call. Returns false, with the error recorded, before ChEBase::Init.
  bool Begin(const char* operation);
  // Records a refused setting. Returns 0 or -1.
  int Set(int result, const char* message) { return shared_.Answer(result, kProcessingError, message); }
  int SetEchoCanceller(bool enable, EcModes mode);
  int SetMobileEchoControl(bool enable);
  int Unsupported(const char* operation);

  AudioProcessing& near_end_;
  AudioProcessing& far_end_;
  std::atomic<bool> is_mobile_ = false;  // the echo control chosen last
};

}  // namespace VoctaRTC
