#include "voice_engine/interfaces/che_audio_processing_impl.h"

#include "modules/audio_coding/codecs/audio_profile.h"
#include "system_wrappers/logging/log_message.h"

namespace VoctaRTC {
namespace {

constexpr int kBothSuppressors = 2;
constexpr int kDefaultCompressionGainDb = 6;

using Suppression = NoiseSuppression::Level;

Suppression LevelOf(NsModes mode, Suppression current) {
  switch (mode) {
    case kNsDefault:
    case kNsModerateSuppression:
      return NoiseSuppression::kModerate;
    case kNsConference:
    case kNsHighSuppression:
      return NoiseSuppression::kHigh;
    case kNsLowSuppression:
      return NoiseSuppression::kLow;
    case kNsVeryHighSuppression:
      return NoiseSuppression::kVeryHigh;
    default:
      return current;
  }
}

NsModes ModeOf(Suppression level) {
  return static_cast<NsModes>(static_cast<int>(kNsLowSuppression) + level);
}

bool IsSoloBroadcast() {
  const AudioProfile& profile = AudioProfile::Current();
  return profile.IsLiveBroadcast() && profile.GetBool("soloMode", false);
}

AgcConfig ConfigOf(const GainControl& gain) {
  return {.targetLeveldBOv = static_cast<uint16_t>(gain.target_level_dbfs()),
          .digitalCompressionGaindB = static_cast<uint16_t>(gain.compression_gain_db()),
          .limiterEnable = gain.is_limiter_enabled()};
}

}  // namespace

ChEAudioProcessingImpl::ChEAudioProcessingImpl(SharedData& shared)
    : EngineInterface(shared), near_end_(*shared.near_end), far_end_(*shared.far_end) {
  shared_.AddTrace(kTraceMemory, "ChEAudioProcessingImpl::ChEAudioProcessingImpl() - ctor");
}

ChEAudioProcessingImpl::~ChEAudioProcessingImpl() {
  shared_.AddTrace(kTraceMemory, "ChEAudioProcessingImpl::~ChEAudioProcessingImpl() - dtor");
}

bool ChEAudioProcessingImpl::Begin(const char* operation) {
  shared_.AddTrace(kTraceApiCall, "%s()", operation);
  return shared_.RequireInit(operation);
}

// ---- Noise

int ChEAudioProcessingImpl::SetNearendNsStatus(bool enable, NsModes mode, int variant) {
  shared_.AddTrace(kTraceApiCall, "SetNearendNsStatus(enable=%d, mode=%d)", enable, mode);
  if (!shared_.RequireInit("SetNearendNsStatus")) return -1;
  constexpr char kLevelRefused[] = "SetNsStatus() failed to set Ns mode";
  constexpr char kSwitchRefused[] = "SetNsStatus() failed to set Ns state";

  NoiseSuppression& upper = near_end_.noise_suppression();
  if (Set(upper.set_level(NoiseSuppression::kHigh), kLevelRefused) != 0) return -1;
  if (variant == kBothSuppressors && Set(upper.Enable(true), kSwitchRefused) != 0) return -1;
  if (IsSoloBroadcast() && Set(upper.Enable(enable), kSwitchRefused) != 0) return -1;

  NoiseSuppression& lower = near_end_.noise_suppression2();
  if (Set(lower.set_level(LevelOf(mode, lower.level())), kLevelRefused) != 0) return -1;
  return Set(lower.Enable(enable), kSwitchRefused);
}

int ChEAudioProcessingImpl::GetNearendNsStatus(bool& enabled, NsModes& mode) {
  if (!Begin("GetNearendNsStatus")) return -1;
  enabled = near_end_.noise_suppression2().is_enabled();
  mode = ModeOf(near_end_.noise_suppression2().level());
  shared_.AddTrace(kTraceInfo, "GetNsStatus() => enabled=% d, mode=%d", enabled, mode);
  return 0;
}

int ChEAudioProcessingImpl::SetFarendNsStatus(bool enable, NsModes mode) {
  shared_.AddTrace(kTraceApiCall, "SetFarendNsStatus(enable=%d, mode=%d)", enable, mode);
  if (!shared_.RequireInit("SetFarendNsStatus")) return -1;
  NoiseSuppression& noise = far_end_.noise_suppression();
  if (Set(noise.set_level(LevelOf(mode, noise.level())), "SetRxNsStatus() failed to set Ns mode") != 0) {
    return -1;
  }
  return Set(noise.Enable(enable), "SetRxNsStatus() failed to set Ns state");
}

int ChEAudioProcessingImpl::GetFarendNsStatus(bool& enabled, NsModes& mode) {
  if (!Begin("GetFarendNsStatus")) return -1;
  enabled = far_end_.noise_suppression().is_enabled();
  mode = ModeOf(far_end_.noise_suppression().level());
  shared_.AddTrace(kTraceInfo, "GetRxNsStatus() => enabled=%d, mode=%d", enabled, mode);
  return 0;
}

// ---- Gain

int ChEAudioProcessingImpl::SetNearendAgcStatus(bool enable, AgcModes mode) {
  shared_.AddTrace(kTraceApiCall, "SetNearendAgcStatus(enable=%d, mode=%d)", enable, mode);
  if (!shared_.RequireInit("SetNearendAgcStatus")) return -1;
  GainControl& gain = near_end_.gain_control();
  if (Set(gain.set_compression_gain_db(kDefaultCompressionGainDb),
          "SetAgcStatus() failed to set Agc CompressionGaindB") != 0 ||
      Set(gain.set_mode(mode), "SetAgcStatus() failed to set Agc mode") != 0 ||
      Set(gain.Enable(enable), "SetAgcStatus() failed to set Agc state") != 0) {
    return -1;
  }
  if (mode != kAgcFixedDigital) {
    shared_.Check(shared_.device->SetAGC(enable), kDeviceModuleError, "SetAgcStatus() failed to set Agc mode",
                  kTraceWarning);
  }
  return 0;
}

int ChEAudioProcessingImpl::GetNearendAgcStatus(bool& enabled, AgcModes& mode) {
  if (!Begin("GetNearendAgcStatus")) return -1;
  enabled = near_end_.gain_control().is_enabled();
  mode = near_end_.gain_control().mode();
  shared_.AddTrace(kTraceInfo, "GetAgcStatus() => enabled=%d, mode=%d", enabled, mode);
  return 0;
}

int ChEAudioProcessingImpl::SetNearendAgcConfig(const AgcConfig& config) {
  if (!Begin("SetNearendAgcConfig")) return -1;
  GainControl& gain = near_end_.gain_control();
  if (Set(gain.set_target_level_dbfs(config.targetLeveldBOv),
          "SetAgcConfig() failed to set target peak |level| (or envelope) of the Agc") != 0 ||
      Set(gain.set_compression_gain_db(config.digitalCompressionGaindB),
          "SetAgcConfig() failed to set the range in |gain| the digital compression stage may apply") != 0) {
    return -1;
  }
  return Set(gain.enable_limiter(config.limiterEnable),
             "SetAgcConfig() failed to set hard limiter to the signal");
}

int ChEAudioProcessingImpl::GetNearendAgcConfig(AgcConfig& config) {
  if (!Begin("GetNearendAgcConfig")) return -1;
  config = ConfigOf(near_end_.gain_control());
  return 0;
}

int ChEAudioProcessingImpl::SetFarendAgcStatus(bool enable, AgcModes mode) {
  shared_.AddTrace(kTraceDebugInfo, "Channel::SetRxAgcStatus(enable=%d, mode=%d)", enable, mode);
  if (!shared_.RequireInit("SetFarendAgcStatus")) return -1;
  GainControl& gain = far_end_.gain_control();
  if (Set(gain.set_mode(mode), "SetRxAgcStatus() failed to set Agc mode") != 0) return -1;
  return Set(gain.Enable(enable), "SetRxAgcStatus() failed to set Agc state");
}

int ChEAudioProcessingImpl::GetFarendAgcStatus(bool& enabled, AgcModes& mode) {
  if (!Begin("GetFarendAgcStatus")) return -1;
  enabled = far_end_.gain_control().is_enabled();
  mode = far_end_.gain_control().mode();
  return 0;
}

int ChEAudioProcessingImpl::SetFarendAgcConfig(const AgcConfig& config) {
  if (!Begin("SetFarendAgcConfig")) return -1;
  GainControl& gain = far_end_.gain_control();
  if (Set(gain.set_target_level_dbfs(config.targetLeveldBOv),
          "SetRxAgcConfig() failed to set target peak |level|(or envelope) of the Agc") != 0 ||
      Set(gain.set_compression_gain_db(config.digitalCompressionGaindB),
          "SetRxAgcConfig() failed to set the range in |gain| the digital compression stage may apply") !=
          0) {
    return -1;
  }
  return Set(gain.enable_limiter(config.limiterEnable),
             "SetRxAgcConfig() failed to set hard limiter to the signal");
}

int ChEAudioProcessingImpl::GetFarendAgcConfig(AgcConfig& config) {
  if (!Begin("GetFarendAgcConfig")) return -1;
  config = ConfigOf(far_end_.gain_control());
  shared_.AddTrace(kTraceInfo,
                   "GetRxAgcConfig() => targetLeveldBOv=%u, digitalCompressionGaindB=%u, limiterEnable=%d",
                   config.targetLeveldBOv, config.digitalCompressionGaindB, config.limiterEnable);
  return 0;
}

int ChEAudioProcessingImpl::setRecordSignalMultiplier(int percent) {
  if (!Begin("setRecordSignalMultiplier")) return -1;
  return near_end_.level_estimator().setRecordSignalMultiplier(percent);
}

// ---- Echo: the full canceller and the mobile control exclude each other

int ChEAudioProcessingImpl::SetEcStatus(bool enable, EcModes mode) {
  shared_.AddTrace(kTraceApiCall, "SetEcStatus(enable=%i, mode=%i)", enable, mode);
  if (!shared_.RequireInit("SetEcStatus")) return -1;
  if (mode < kEcUnchanged || mode > kEcAecm) {
    return shared_.Fail(kInvalidArgument, "SetEcStatus() invalid EC mode");
  }
  const bool is_mobile = mode == kEcUnchanged ? is_mobile_.load() : mode == kEcAecm;
  return is_mobile ? SetMobileEchoControl(enable) : SetEchoCanceller(enable, mode);
}

int ChEAudioProcessingImpl::SetEchoCanceller(bool enable, EcModes mode) {
  EchoControlMobile& other = near_end_.echo_control_mobile();
  if (enable) {
    if (Set(other.Enable(false), "SetEcStatus() failed to disable AECM") != 0) return -1;
    shared_.Check(other.is_enabled(), kProcessingError, "SetEcStatus() disable AECM before enabling AEC",
                  kTraceWarning);
  }
  EchoCancellation& echo = near_end_.echo_cancellation();
  if (Set(echo.Enable(enable), "SetEcStatus() failed to set AEC state") != 0) return -1;
  const bool is_aggressive = mode == kEcConference;
  if (Set(echo.set_suppression_level(is_aggressive ? EchoCancellation::kHighSuppression
                                                   : EchoCancellation::kModerateSuppression),
          is_aggressive ? "SetEcStatus() failed to set aggressiveness to high"
                        : "SetEcStatus() failed to set aggressiveness to moderate") != 0) {
    return -1;
  }
  is_mobile_ = false;
  return 0;
}

int ChEAudioProcessingImpl::SetMobileEchoControl(bool enable) {
  EchoCancellation& other = near_end_.echo_cancellation();
  if (enable) {
    if (Set(other.Enable(false), "SetEcStatus() failed to disable AEC") != 0) return -1;
    shared_.Check(other.is_enabled(), kProcessingError, "SetEcStatus() disable AEC before enabling AECM",
                  kTraceWarning);
  }
  if (Set(near_end_.echo_control_mobile().Enable(enable), "SetEcStatus() failed to set AECM state") != 0) {
    return -1;
  }
  is_mobile_ = true;
  return 0;
}

int ChEAudioProcessingImpl::GetEcStatus(bool& enabled, EcModes& mode) {
  if (!Begin("GetEcStatus")) return -1;
  mode = is_mobile_ ? kEcAecm : kEcAec;
  enabled =
      is_mobile_ ? near_end_.echo_control_mobile().is_enabled() : near_end_.echo_cancellation().is_enabled();
  shared_.AddTrace(kTraceInfo, "GetEcStatus() => enabled=%i, mode=%i", enabled, mode);
  return 0;
}

int ChEAudioProcessingImpl::SetAecmMode(RoutingMode mode, bool comfort_noise, int magic_id) {
  if (!Begin("SetAecmMode")) return -1;
  EchoControlMobile& echo = near_end_.echo_control_mobile();
  if (Set(echo.set_routing_mode(mode), "SetAECMMode() failed to set AECM routing mode") != 0 ||
      Set(echo.enable_comfort_noise(comfort_noise),
          "SetAECMMode() failed to set comfort noise state for AECM") != 0) {
    return -1;
  }
  return Set(echo.set_magic_id(magic_id), "SetAECMMode() failed to set magic ID for near-end AECM");
}

int ChEAudioProcessingImpl::EnableAECNLP(bool enable) {
  return Begin("EnableAECNLP") ? near_end_.echo_cancellation().enable_nlp(enable) : -1;
}

int ChEAudioProcessingImpl::SetAECSpecialConfig(int magic_id, int hardware_processing, int delay_offset_ms) {
  if (!Begin("SetAECSpecialConfig")) return -1;
  return near_end_.echo_cancellation().SetAECSpecialConfig(magic_id, hardware_processing, delay_offset_ms);
}

void ChEAudioProcessingImpl::SetDelayOffsetMs(int offset_ms) {
  shared_.AddTrace(kTraceApiCall, "SetDelayOffsetMs(offset = %d)", offset_ms);
  near_end_.set_delay_offset_ms(offset_ms);
}

int ChEAudioProcessingImpl::DelayOffsetMs() { return near_end_.delay_offset_ms(); }

int ChEAudioProcessingImpl::EnableAutoDelayOffset(bool enable) {
  return Begin("EnableAutoDelayOffset") ? near_end_.echo_cancellation().enable_auto_delay(enable) : -1;
}

bool ChEAudioProcessingImpl::AutoDelayOffsetEnabled() {
  return near_end_.echo_cancellation().auto_delay_enabled();
}

int ChEAudioProcessingImpl::EnableDriftCompensation(bool enable) {
  if (!Begin("EnableDriftCompensation")) return -1;
  return shared_.Fail(kProcessingError, "Drift compensation is not supported on this platform.",
                      kTraceWarning);
}

bool ChEAudioProcessingImpl::DriftCompensationEnabled() {
  return Begin("DriftCompensationEnabled") && near_end_.echo_cancellation().is_drift_compensation_enabled();
}

int ChEAudioProcessingImpl::SetEcMetricsStatus(bool enable) {
  if (!Begin("SetEcMetricsStatus")) return -1;
  EchoCancellation& echo = near_end_.echo_cancellation();
  const bool is_set = echo.enable_metrics(enable) == 0 && echo.enable_delay_logging(enable) == 0;
  return Set(is_set ? 0 : -1, "SetEcMetricsStatus() unable to set EC metrics mode");
}

int ChEAudioProcessingImpl::GetEcMetricsStatus(bool& enabled) {
  if (!Begin("GetEcMetricsStatus")) return -1;
  const EchoCancellation& echo = near_end_.echo_cancellation();
  if (echo.are_metrics_enabled() != echo.is_delay_logging_enabled()) {
    return shared_.Fail(kProcessingError,
                        "GetEcMetricsStatus() delay logging and echo mode are not the same");
  }
  enabled = echo.are_metrics_enabled();
  return 0;
}

int ChEAudioProcessingImpl::GetEchoMetrics(int& erl, int& erle, int& rerl, int& a_nlp) {
  if (!Begin("GetEchoMetrics")) return -1;
  EchoCancellation& echo = near_end_.echo_cancellation();
  if (!echo.is_enabled()) {
    return shared_.Fail(kProcessingError, "GetEchoMetrics() AudioProcessingModule AEC is not enabled",
                        kTraceWarning);
  }
  EchoCancellation::Metrics metrics;
  if (echo.GetMetrics(&metrics) != 0) {
    shared_.AddTrace(kTraceError, "GetEchoMetrics(), AudioProcessingModule metrics error");
    return -1;
  }
  erl = metrics.echo_return_loss.instant;
  erle = metrics.echo_return_loss_enhancement.instant;
  rerl = metrics.residual_echo_return_loss.instant;
  a_nlp = metrics.a_nlp.instant;
  shared_.AddTrace(kTraceInfo, "GetEchoMetrics() => ERL=%d, ERLE=%d, RERL=%d, A_NLP=%d", erl, erle, rerl,
                   a_nlp);
  return 0;
}

int ChEAudioProcessingImpl::GetEcDelayMetrics(int& median_ms, int& deviation_ms) {
  if (!Begin("GetEcDelayMetrics")) return -1;
  EchoCancellation& echo = near_end_.echo_cancellation();
  if (!echo.is_enabled()) {
    return shared_.Fail(kProcessingError, "GetEcDelayMetrics() AudioProcessingModule AEC is not enabled",
                        kTraceWarning);
  }
  float poor_fraction = 0;
  if (echo.GetDelayMetrics(&median_ms, &deviation_ms, &poor_fraction) != 0) {
    shared_.AddTrace(kTraceError, "GetEcDelayMetrics(), AudioProcessingModule delay-logging error");
    return -1;
  }
  shared_.AddTrace(kTraceInfo,
                   "GetEcDelayMetrics() => delay_median=%d, delay_std=%d, delay_frac = %f, delay_offset=%d",
                   median_ms, deviation_ms, poor_fraction, near_end_.delay_offset_ms());
  return 0;
}

// ---- Two microphones

int ChEAudioProcessingImpl::SetNearendBssStatus(bool enable) {
  if (!Begin("SetNearendBssStatus")) return -1;
  return Set(near_end_.bss().Enable(enable), "SetBssStatus() failed to set BSS state");
}

int ChEAudioProcessingImpl::GetNearendBssStatus(bool& enabled) {
  if (!Begin("GetNearendBssStatus")) return -1;
  enabled = near_end_.bss().is_enabled();
  return 0;
}

int ChEAudioProcessingImpl::SetBssTargetAngle(float degrees) {
  if (!Begin("SetBssTargetAngle")) return -1;
  return Set(near_end_.bss().set_target_angle(degrees), "SetBssTargetAngle() failed to set target angle");
}

int ChEAudioProcessingImpl::SetBssMicrophoneSpacing(float cm) {
  if (!Begin("SetBssMicrophoneSpacing")) return -1;
  return Set(near_end_.bss().set_microphone_spacing(cm),
             "SetBssMicrophoneSpacing() failed to set mic spacing");
}

int ChEAudioProcessingImpl::SetBssDoaTrackingStatus(bool enable) {
  if (!Begin("SetBssDoaTrackingStatus")) return -1;
  return Set(near_end_.bss().set_doa_tracking(enable),
             "SetBssDoaTrackingStatus() failed to switch DOA tracking");
}

// ---- The other stages

int ChEAudioProcessingImpl::SetAPMMagicIDRouting(int magic_id, RoutingMode routing) {
  if (!Begin("SetAPMMagicIDRouting")) return -1;
  near_end_.set_magicId_routing(magic_id, routing);
  return 0;
}

int ChEAudioProcessingImpl::SetDownlinkCompressionStatus(bool enable) {
  return Begin("SetDownlinkCompressionStatus") ? near_end_.SetDownlinkCompressionStatus(enable) : -1;
}

int ChEAudioProcessingImpl::SetNearendTransSuppStatus(bool enable) {
  return Begin("SetNearendTransSuppStatus") ? near_end_.SetTransientSuppressorStatus(enable) : -1;
}

int ChEAudioProcessingImpl::GetNearendTransSuppStatus(bool& enabled) {
  if (!Begin("GetNearendTransSuppStatus")) return -1;
  enabled = near_end_.GetTransientSuppressorStatus();
  return 0;
}

int ChEAudioProcessingImpl::SetNearendIntelligibilityStatus(bool enable) {
  return Begin("SetNearendIntelligibilityStatus") ? near_end_.SetIntelligibilityStatus(enable) : -1;
}

int ChEAudioProcessingImpl::EnableHighPassFilter(bool enable) {
  shared_.AddTrace(kTraceApiCall, "EnableHighPassFilter(%d)", enable);
  return Set(near_end_.high_pass_filter().Enable(enable), "HighPassFilter::Enable() failed.");
}

bool ChEAudioProcessingImpl::IsHighPassFilterEnabled() { return near_end_.high_pass_filter().is_enabled(); }

int ChEAudioProcessingImpl::EnableVoiceDetection(bool enable) {
  if (!Begin("EnableVoiceDetection")) return -1;
  near_end_.enable_voice_activity_detection(enable);
  return 0;
}

int ChEAudioProcessingImpl::EnableNearEndMusicDetection(bool enable) {
  if (!Begin("EnableNearEndMusicDetection")) return -1;
  return Set(near_end_.music_detection().Enable(enable), "MusicDetection::Enable() failed.");
}

bool ChEAudioProcessingImpl::IsNearEndMusicDetectionEnabled() {
  return near_end_.music_detection().is_enabled();
}

int ChEAudioProcessingImpl::EnableNearEndExceptionDetection(bool enable) {
  shared_.AddTrace(kTraceApiCall, "EnableNearEndExceptionDetection(%d)", enable);
  return Set(near_end_.exception_detection().Enable(enable), "ExceptionDetection::Enable() failed.");
}

bool ChEAudioProcessingImpl::IsNearEndExceptionDetectionEnabled() {
  return near_end_.exception_detection().is_enabled();
}

int ChEAudioProcessingImpl::SetNearEndExceptionDetectionHowlingControl(bool enable) {
  shared_.AddTrace(kTraceInfo, "SetHowlingControl enable = %d", enable);
  return near_end_.exception_detection().set_howling_control(enable);
}

int ChEAudioProcessingImpl::SetEDSpecialConfig(int magic_id, int routing) {
  return Begin("SetEDSpecialConfig") ? near_end_.exception_detection().SetEDSpecialConfig(magic_id, routing)
                                     : -1;
}

int ChEAudioProcessingImpl::StartDebugRecording(const char* directory) {
  return Begin("StartDebugRecording") ? near_end_.StartDebugRecording(directory) : -1;
}

int ChEAudioProcessingImpl::StopDebugRecording() {
  return Begin("StopDebugRecording") ? near_end_.StopDebugRecording() : -1;
}

int ChEAudioProcessingImpl::GetTypingDetectionStatus(bool& enabled) {
  if (!Begin("GetTypingDetectionStatus")) return -1;
  enabled = near_end_.voice_detection().is_enabled();
  return 0;
}

int ChEAudioProcessingImpl::Unsupported(const char* operation) {
  VRTC_LOG(kLogWarning) << operation << ": not supported";
  shared_.statistics.SetLastError(kFunctionNotSupported);
  return -1;
}

int ChEAudioProcessingImpl::SetTypingDetectionStatus(bool enable) {
  return Unsupported("SetTypingDetectionStatus");
}

int ChEAudioProcessingImpl::TimeSinceLastTyping(int& seconds) { return Unsupported("TimeSinceLastTyping"); }

int ChEAudioProcessingImpl::SetTypingDetectionParameters(int time_window, int cost_per_typing,
                                                         int reporting_threshold, int penalty_decay,
                                                         int type_event_delay) {
  return Unsupported("SetTypingDetectionParameters");
}

void ChEAudioProcessingImpl::EnableStereoChannelSwapping(bool enable) {
  VRTC_LOG(kLogInformation) << "EnableStereoChannelSwapping enable: " << enable;
}

}  // namespace VoctaRTC
