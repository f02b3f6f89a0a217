#include "voice_engine/interfaces/che_base_impl.h"

#include <algorithm>
#include <cstring>
#include <mutex>

#include "modules/audio_coding/codecs/audio_profile.h"
#include "system_wrappers/tick_time.h"
#include "voice_engine/engine_event_data.h"

namespace VoctaRTC {
namespace {

constexpr char kVersion[] =
    "AudioEngine 4.1.0\n"
    "Build: svn:1.0 Dec  2 2016 19:05:54 r\n"
    "External recording and playout build\n";

constexpr int kRawSampleRates[] = {8000, 16000, 22050, 32000, 44100, 48000};
constexpr int kMinRawSamples = 80;

// The coding module's mode for each of the engine's. It also leads back.
constexpr AudioPlayoutMode kPlayoutModes[] = {kAudioPlayoutVoice, kAudioPlayoutStreaming, kAudioPlayoutFax,
                                              kAudioPlayoutOff};

enum HoldMode { kHoldBoth = 0, kHoldSend = 1, kHoldPlay = 2 };

// What the observer hears.
enum EngineEvent {
  kUnknownEvent = 0,
  kFileFinished = 10,
  kCannotPlayFile = 701,
  kPlayoutFailed = 1015,
  kDeviceStateChanged = 1014,
  kRecordingDisturbed = 1016,
  kRecordingFailed = 1017,
};

// Questions to the device about its state, and the answers that lead to another one.
constexpr uint32_t kAskState = 1;
constexpr int32_t kAboutRecording = 2;
constexpr int32_t kInterruptionChanged = 4;
constexpr int32_t kErrorOccurred = 5;

}  // namespace

ChEBaseImpl::ChEBaseImpl(SharedData& shared)
    : EngineInterface(shared), capture_(shared, recorder_), packet_writer_(shared), packet_reader_(shared) {
  shared_.AddTrace(kTraceMemory, "ChEBaseImpl() - ctor");
}

ChEBaseImpl::~ChEBaseImpl() {
  shared_.AddTrace(kTraceMemory, "~ChEBaseImpl() - dtor");
  TerminateInternal();
}

// ---- Who listens

int ChEBaseImpl::RegisterAudioEngineObserver(AudioEngineObserver& observer) {
  shared_.AddTrace(kTraceApiCall, "RegisterAudioEngineObserver(observer=0x%zx)",
                   reinterpret_cast<uintptr_t>(&observer));
  if (shared_.observer.Set(observer)) return 0;
  return shared_.Fail(kInvalidOperation, "RegisterAudioEngineObserver() observer already enabled");
}

int ChEBaseImpl::DeRegisterAudioEngineObserver() {
  shared_.AddTrace(kTraceApiCall, "DeRegisterAudioEngineObserver()");
  if (!shared_.observer.Clear()) {
    shared_.Fail(kInvalidOperation, "DeRegisterAudioEngineObserver() observer already disabled");
  }
  return 0;
}

int ChEBaseImpl::registerJitterStatisticsCallBack(ChENetEQ& statistics) {
  if (shared_.neteq.Set(statistics)) return 0;
  return shared_.Fail(kInvalidOperation,
                      "registerJitterStatisticsCallBack() external transport already enabled");
}

int ChEBaseImpl::deRegisterJitterStatisticsCallBack() {
  shared_.mixer.set_neteq_statistics(nullptr);
  if (!shared_.neteq.Clear()) {
    shared_.Fail(kInvalidOperation,
                 "deRegisterJitterStatisticsCallBack() external transport already disabled", kTraceWarning);
  }
  return 0;
}

// ---- The call

int ChEBaseImpl::StartReceive() {
  shared_.AddTrace(kTraceApiCall, "StartReceive");
  return shared_.RequireInit("StartReceive()") ? 0 : -1;
}

int ChEBaseImpl::StopReceive() {
  shared_.AddTrace(kTraceApiCall, "StopListen");
  return shared_.RequireInit("StopReceive()") ? 0 : -1;
}

int ChEBaseImpl::StartPlayout() {
  shared_.AddTrace(kTraceApiCall, "StartPlayout");
  std::scoped_lock hold(shared_.api_lock);
  if (!shared_.RequireInit("StartPlayout()")) return -1;
  AudioDeviceModule& device = *shared_.device;
  if (playing_) return 0;
  if (!device.Playing()) {
    if (!shared_.external_playout &&
        (!CheckDevice(device.InitPlayout(), "StartPlayout() failed to initialize playout") ||
         !CheckDevice(device.StartPlayout(), "StartPlayout() failed to start playout"))) {
      return -1;
    }
    shared_.AddTrace(kTraceInfo, "StartPlayout complete");
  }
  playing_ = true;
  return 0;
}

int ChEBaseImpl::StopPlayout() {
  shared_.AddTrace(kTraceApiCall, "StopPlayout");
  std::scoped_lock hold(shared_.api_lock);
  if (!shared_.RequireInit("StopPlayout()")) return -1;
  if (!playing_) return 0;
  playing_ = false;
  capture_.ClearLevel();
  if (!CheckDevice(shared_.device->StopPlayout(), "StopPlayout() failed to stop playout")) return -1;
  shared_.AddTrace(kTraceInfo, "StopPlayout complete");
  return 0;
}

int ChEBaseImpl::StartSend() {
  shared_.AddTrace(kTraceApiCall, "StartSend");
  std::scoped_lock hold(shared_.api_lock);
  if (!shared_.RequireInit("StartSend()")) return -1;
  AudioDeviceModule& device = *shared_.device;
  // Whoever started it stops it.
  if (device.Recording()) return 0;
  shared_.NoteMicrophone();
  if (!shared_.external_recording &&
      (!CheckDevice(device.InitRecording(), "StartSend() failed to initialize recording") ||
       !CheckDevice(device.StartRecording(), "StartSend() failed to start recording"))) {
    return -1;
  }
  shared_.AddTrace(kTraceInfo, "StartRecording complete");
  sending_ = true;
  return 0;
}

int ChEBaseImpl::StopSend() {
  shared_.AddTrace(kTraceApiCall, "StopSend");
  std::scoped_lock hold(shared_.api_lock);
  if (!shared_.RequireInit("StopSend")) return -1;
  if (!sending_) return 0;
  sending_ = false;
  if (!CheckDevice(shared_.device->StopRecording(), "StopSend() failed to stop recording")) return -1;
  shared_.AddTrace(kTraceInfo, "StopRecording complete");
  return 0;
}

bool ChEBaseImpl::CheckDevice(int result, const char* message) {
  if (result == 0) return true;
  if (auto observer = shared_.observer.Hold()) observer->OnError(result);
  shared_.AddTrace(kTraceError, "%s", message);
  return false;
}

int ChEBaseImpl::QueryLoudspeakerStatus(int* route) {
  if (!shared_.RequireInit("QueryLoudspeakerStatus()")) return -1;
  if (!shared_.external_playout && shared_.device->QueryLoudspeakerStatus(route) != 0) {
    shared_.AddTrace(kTraceError, "QueryLoudspeakerStatus() failed to query playout");
    return -1;
  }
  shared_.AddTrace(kTraceApiCall, "QueryLoudspeakerStatus(route=%d)", *route);
  return 0;
}

int ChEBaseImpl::SetDualChannelProcessing(bool enable) {
  shared_.AddTrace(kTraceApiCall, "SetDualChannelProcessing(enabled=%d)", enable);
  return shared_.RequireInit("SetDualChannelProcessing()") ? 0 : -1;
}

int ChEBaseImpl::GetVersion(char* text) {
  if (text == nullptr) return shared_.Fail(kInvalidArgument, "GetVersion");
  std::memcpy(text, kVersion, sizeof(kVersion));
  shared_.AddTrace(kTraceInfo, "GetVersion() =>");
  shared_.AddTrace(kTraceInfo, "%s", text);
  return 0;
}

int ChEBaseImpl::LastError() { return shared_.statistics.LastError(); }

int ChEBaseImpl::SetOnHoldStatus(bool enable, int mode) {
  shared_.AddTrace(kTraceApiCall, "SetOnHoldStatus(enable=%d, mode=%d)", enable, mode);
  std::scoped_lock hold(shared_.api_lock);
  if (!shared_.RequireInit("SetOnHoldStatus")) return -1;
  if (mode == kHoldBoth || mode == kHoldSend) hold_send_ = enable;
  if (mode == kHoldBoth || mode == kHoldPlay) hold_play_ = enable;
  return 0;
}

int ChEBaseImpl::GetOnHoldStatus(bool& enabled, int& mode) {
  std::scoped_lock hold(shared_.api_lock);
  if (!shared_.RequireInit("GetOnHoldStatus")) return -1;
  enabled = hold_send_ || hold_play_;
  if (enabled) mode = hold_send_ && hold_play_ ? kHoldBoth : hold_send_ ? kHoldSend : kHoldPlay;
  return 0;
}

// ---- How remote voices are received and played

int ChEBaseImpl::StartRecapPlaying() {
  return shared_.Answer(shared_.mixer.StartRecapPlaying(), kCodingModuleError,
                        "StartRecapPlaying() failed to set recap status");
}

int ChEBaseImpl::StopRecapPlaying() {
  return shared_.Answer(shared_.mixer.StopRecapPlaying(), kCodingModuleError,
                        "StopRecapPlaying() failed to set recap status");
}

int ChEBaseImpl::SetBweEnable(bool enable) {
  return shared_.Answer(shared_.mixer.SetBweEnable(enable), kCodingModuleError,
                        "SetBweEnable() failed to set BWE enable");
}

int ChEBaseImpl::SetRecapFunctionEnable(int interval_ms) {
  return shared_.Answer(shared_.mixer.SetRecapFunctionEnable(interval_ms), kCodingModuleError,
                        "SetRecapFunctionEnable() failed to set recap enable");
}

int ChEBaseImpl::SetVolumeReportEnable(int interval_ms, int smoothing) {
  if (shared_.mixer.SetVolumeReportEnable(interval_ms, smoothing) != 0) {
    return shared_.Fail(kMixerError, "SetVolumeReportEnable() failed to set volume report enable");
  }
  capture_.SetVolumeReportInterval(interval_ms >= 10 ? interval_ms / 10 : -1);
  return 0;
}

int ChEBaseImpl::SetPlayoutSignalMultiplier(int percent) {
  return shared_.mixer.SetPlayoutSignalMultiplier(percent);
}

int ChEBaseImpl::EnableStereoPlayout(bool enable) {
  shared_.mixer.EnableStereoPlayout(enable);
  return 0;
}

int ChEBaseImpl::SetNetEQPlayoutMode(int mode) {
  if (!shared_.RequireInit("SetNetEQPlayoutMode")) return -1;
  const bool is_known = mode >= 0 && mode < static_cast<int>(std::size(kPlayoutModes));
  return shared_.Answer(shared_.coding->SetPlayoutMode(is_known ? kPlayoutModes[mode] : kAudioPlayoutVoice),
                        kCodingModuleError, "SetNetEQPlayoutMode() failed to set playout mode");
}

int ChEBaseImpl::GetNetEQPlayoutMode(int& mode) {
  if (!shared_.RequireInit("GetNetEQPlayoutMode")) return -1;
  mode = kPlayoutModes[shared_.coding->PlayoutMode()];
  shared_.AddTrace(kTraceApiCall, "GetNetEQPlayoutMode() => mode=%u", static_cast<unsigned>(mode));
  return 0;
}

int ChEBaseImpl::SetNetEQMaximumPlayoutDelay(uint32_t uid, int delay_ms) {
  shared_.AddTrace(kTraceApiCall, "SetNetEQMaximumPlayoutDelay(delay=%i ms)", delay_ms);
  if (!shared_.RequireInit("SetNetEQMaximumPlayoutDelay")) return -1;
  return shared_.Answer(shared_.mixer.SetMaximumPlayoutDelay(uid, delay_ms), kCodingModuleError,
                        "SetNetEQMaximumPlayoutDelay() failed to set playout maximum delay");
}

int ChEBaseImpl::SetNetEQMinimumPlayoutDelay(uint32_t uid, int delay_ms) {
  shared_.AddTrace(kTraceApiCall, "SetNetEQMinimumPlayoutDelay(delay=%i ms)", delay_ms);
  if (!shared_.RequireInit("SetNetEQMinimumPlayoutDelay")) return -1;
  return shared_.Answer(shared_.mixer.SetMinimumPlayoutDelay(uid, delay_ms), kCodingModuleError,
                        "SetNetEQMinimumPlayoutDelay() failed to set playout minimum delay");
}

int ChEBaseImpl::SetAudioRouting(int routing) {
  if (!shared_.RequireInit("SetAudioRouting")) return -1;
  return shared_.Answer(shared_.mixer.SetAudioRouting(routing), kCodingModuleError,
                        "SetAudioRouting() failed to set routing mode to neteq");
}

int ChEBaseImpl::SetExternalJitterInfo(uint32_t uid, int delay_ms, bool flagged) {
  shared_.AddTrace(kTraceApiCall, "SetExternalJitterInfo(uid=%u delay=%i ms)", uid, delay_ms);
  if (!shared_.RequireInit("SetExternalJitterInfo")) return -1;
  return shared_.mixer.SetExternalJitterInfo(uid, delay_ms, flagged) != 0 ? -1 : 0;
}

int ChEBaseImpl::SetDtxMode(DtxModes mode) {
  shared_.AddTrace(kTraceApiCall, "SetDtxMode(mode=%i)", mode);
  if (!shared_.RequireInit("SetDtxMode")) return -1;
  return shared_.Answer(shared_.mixer.SetDtxMode(mode), kCodingModuleError,
                        "SetDtxMode() failed to set dtx mode");
}

int ChEBaseImpl::GetPlayoutTimestampNir(uint32_t uid, uint32_t& timestamp) {
  shared_.mixer.GetPlayoutTimestampNir(uid, timestamp);
  return 0;
}

// ---- Files

int ChEBaseImpl::ReStartFileAsInput() {
  capture_.ReStartFileAsInput();
  return 0;
}

int ChEBaseImpl::StartRenderFarendAudioFile(const char* path, int cycles, bool send, bool replace) {
  const int length_ms = shared_.mixer.StartRenderFarendAudioFile(path, cycles, send, replace);
  if (length_ms >= 0) return length_ms;
  shared_.Fail(kMixerError, "StartRenderFarendAudioFile() failed to start the message mixing");
  if (auto observer = shared_.observer.Hold()) observer->OnError(kCannotPlayFile);
  return length_ms;
}

int ChEBaseImpl::StopRenderFarendAudioFile() {
  return shared_.Answer(shared_.mixer.StopRenderFarendAudioFile(), kMixerError,
                        "StopRenderFarendAudioFile() failed to stop the message mixing");
}

int ChEBaseImpl::PauseRenderFarendAudioFile(bool pause) {
  return shared_.Answer(shared_.mixer.PauseRenderFarendAudioFile(pause), kMixerError,
                        "PauseRenderFarendAudioFile() failed to pause the message mixing");
}

int ChEBaseImpl::SetRenderFarendAudioFileMode(bool replace) {
  return shared_.Answer(shared_.mixer.SetRenderFarendAudioFileMode(replace), kMixerError,
                        "SetRenderFarendAudioFileMode() failed to config the message mixing");
}

int ChEBaseImpl::SetRenderFarendAudioFileVolume(int percent) {
  return shared_.Answer(shared_.mixer.SetRenderFarendAudioFileVolume(percent), kMixerError,
                        "SetRenderFarendAudioFileVolume() failed to set the message mixing volume");
}

int ChEBaseImpl::StopRecording(CallRecorder::Track track) {
  recorder_.Stop(track);
  return 0;
}

// ---- What is sent, and what the application sees of it

int ChEBaseImpl::SetMultiFrameInterleave(int frames, int interleave) {
  return packet_writer_.SetMultiFrameInterleave(frames, interleave);
}

int ChEBaseImpl::setMuteStatus(bool mute) {
  capture_.SetMuted(mute);
  return 0;
}

int ChEBaseImpl::SetMuteOutput(bool mute) {
  shared_.AddTrace(kTraceApiCall, "SetMuteOutput(mute=%d)", mute);
  mute_output_ = mute;
  return 0;
}

int ChEBaseImpl::SetCaptureRawDataFormat(int sample_rate_hz, int channels, int mode) {
  if (!CheckRawDataFormat(sample_rate_hz, channels, mode)) return -1;
  capture_.SetRawDataFormat(sample_rate_hz, channels, static_cast<RawAudioUseMode>(mode));
  return 0;
}

int ChEBaseImpl::SetCaptureRawDataInterval(int samples) {
  if (!CheckRawDataInterval(samples)) return -1;
  capture_.SetRawDataInterval(samples);
  return 0;
}

int ChEBaseImpl::SetRenderRawDataFormat(int sample_rate_hz, int channels, int mode) {
  if (!CheckRawDataFormat(sample_rate_hz, channels, mode)) return -1;
  return shared_.mixer.SetFarendRawDataFormat(sample_rate_hz, channels, mode);
}

int ChEBaseImpl::SetRenderRawDataInterval(int samples) {
  if (!CheckRawDataInterval(samples)) return -1;
  return shared_.mixer.SetFarendRawDataInterval(samples);
}

bool ChEBaseImpl::CheckRawDataFormat(int sample_rate_hz, int channels, int mode) const {
  const auto refuse = [this](const char* what, int value) {
    shared_.AddTrace(kTraceError, "Vocta Engine does NOT support %s = %d", what, value);
    return false;
  };
  if (std::ranges::find(kRawSampleRates, sample_rate_hz) == std::end(kRawSampleRates)) {
    return refuse("raw sample rate", sample_rate_hz);
  }
  if (channels != 1 && channels != 2) return refuse("channel count", channels);
  if (mode < kRawAudioRead || mode > kRawAudioReadWrite) return refuse("operation mode", mode);
  return true;
}

bool ChEBaseImpl::CheckRawDataInterval(int samples) const {
  if (samples >= kMinRawSamples && samples <= RawAudioHandler::kMaxRequiredSamples) return true;
  shared_.AddTrace(kTraceError, "Vocta Engine does NOT support raw report interval = %d", samples);
  return false;
}

int32_t ChEBaseImpl::SendPacket(int32_t channel, std::span<const uint8_t> packet, const PacketPlace& place) {
  const auto transport = external_transport_.Hold();
  return transport ? transport->SendPacket(channel, packet, place) : -1;
}

int32_t ChEBaseImpl::SendRTCPPacket(int32_t channel, std::span<const uint8_t> packet) {
  const auto transport = external_transport_.Hold();
  return transport ? transport->SendRTCPPacket(channel, packet) : -1;
}

// ---- The devices' threads

int32_t ChEBaseImpl::RecordedDataIsAvailable(const int16_t* samples, uint32_t frames, uint8_t bytes_per_frame,
                                             uint8_t channels, uint32_t sample_rate_hz,
                                             uint32_t total_delay_ms, int32_t clock_drift,
                                             uint32_t current_mic_level, bool key_pressed,
                                             uint32_t& new_mic_level) {
  new_mic_level = capture_.Process({.samples = samples,
                                    .samples_per_channel = static_cast<int>(frames),
                                    .channels = bytes_per_frame / static_cast<int>(sizeof(int16_t)),
                                    .sample_rate_hz = static_cast<int>(sample_rate_hz),
                                    .delay_ms = static_cast<int>(total_delay_ms),
                                    .clock_drift = clock_drift,
                                    .microphone_level = current_mic_level});
  return 0;
}

int32_t ChEBaseImpl::NeedMorePlayData(uint32_t frames, uint8_t bytes_per_frame, uint8_t channels,
                                      uint32_t sample_rate_hz, int16_t* samples, uint32_t& frames_written) {
  const int64_t start_ms = TickTime::Milliseconds();
  frames_written = 0;
  const int result =
      shared_.mixer.PullMixedData(frames, bytes_per_frame, channels, sample_rate_hz, samples, frames_written);
  if (AudioProfile::Current().GetBool("audienceMode", false)) recorder_.AddNearEndSilence();
  recorder_.AddFarEnd(shared_.mixer.mixed_frame(), shared_.mixer.mix_without_sent_file());
  recorder_.Write();

  using vocta::media::StoreEvent;
  auto& events = vocta::media::GetEngineEventData();
  playout_ms_ += static_cast<int>(TickTime::Milliseconds() - start_ms);
  StoreEvent(events.playoutMs, playout_ms_);
  StoreEvent(events.playoutCalls, ++playout_calls_ / 2);

  if (shared_.mixer.AudioFileMixingFinished()) {
    if (auto observer = shared_.observer.Hold()) observer->OnEvent(kFileFinished);
  }
  if (mute_output_) std::memset(samples, 0, size_t{bytes_per_frame} * frames);
  return result;
}

// Nothing here records what the machine plays.
int32_t ChEBaseImpl::LoopbackDataIsAvailable(const int16_t* samples, uint32_t frames, uint8_t bytes_per_frame,
                                             uint8_t channels, uint32_t sample_rate_hz) {
  return 0;
}

void ChEBaseImpl::OnErrorIsReported(EventCode error) {
  const auto observer = shared_.observer.Hold();
  if (!observer) return;
  observer->OnError(error == kRecordingError ? kRecordingFailed
                    : error == kPlayoutError ? kPlayoutFailed
                                             : kUnknownEvent);
}

void ChEBaseImpl::OnWarningIsReported(EventCode warning) {
  const auto observer = shared_.observer.Hold();
  if (!observer) return;
  switch (warning) {
    case kRecordingWarning:
      ReportRecordingWarning(*observer.get());
      break;
    case kPlayoutWarning:
      observer->OnEvent(kDeviceStateChanged);
      break;
    default:
      observer->OnEvent(kUnknownEvent);
  }
}

void ChEBaseImpl::ReportRecordingWarning(AudioEngineObserver& observer) {
  const auto ask = [this](uint32_t question, int32_t about, int32_t& answer) {
    uint32_t length = sizeof(answer);
    return shared_.device->SoundDeviceControl(question, &about, sizeof(about), &answer, &length) == 0;
  };
  int32_t state = 0;
  if (!ask(kAskState, kAboutRecording, state)) state = 0;
  int32_t value = 0;
  switch (state) {
    case kInterruptionChanged:
      if (ask(kInterruptionChanged, 0, value)) observer.OnCallInterrupted(value != 0);
      break;
    case kErrorOccurred:
      if (ask(kErrorOccurred, 0, value)) observer.OnError(value);
      break;
    default:
      observer.OnEvent(kRecordingDisturbed);
  }
}

void ChEBaseImpl::OnDataSourceChange(RoutingMode mode) {
  if (auto observer = shared_.observer.Hold()) observer->OnSourceChange(mode);
}

}  // namespace VoctaRTC
