#include "voice_engine/capture_path.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "common_audio/audio_frame_operations.h"
#include "modules/audio_coding/codecs/audio_profile.h"
#include "system_wrappers/logging/log_message.h"
#include "system_wrappers/tick_time.h"
#include "voice_engine/engine_event_data.h"

namespace VoctaRTC {
namespace {

using vocta::media::GetEngineEventData;
using vocta::media::StoreEvent;

constexpr uint32_t kUnknownTimestamp = 0xFFFFFFFF;
constexpr int kMaxLevel = 255;

constexpr int kBlocksPerCheck = 600;
constexpr int64_t kMinCheckIntervalMs = 4000;
constexpr int kMinMsPerBlock = 2;
constexpr int kMaxQuietHowlingState = 1024;
constexpr int kBalanceOffset = 200;

// What the observer hears.
constexpr int kNoCapturedSound = 1019;
constexpr int kAbnormalCaptureRate = 1021;
constexpr int kHowling = 1051;

// As EchoCancellation::GetAECReportMetrics gives them.
struct EchoReport {
  int erl = 0;
  int erle = 0;
  int poor_delay_permille = 0;
  int delay_quality = 0;
  int suppression = 0;
  int filter_resets = 0;
};

void LogFailure(int result, const char* operation, const char* name, int value) {
  if (result != 0) VRTC_LOG(kLogWarning) << operation << " failed: " << name << "=" << value;
}

}  // namespace

int MicrophoneGain::FromDevice(uint32_t device_level, uint32_t device_maximum, bool steered) {
  current_ = device_level;
  // The level manager proposes levels in every mode; of a maximum of 0, none reaches the device.
  maximum_ = steered ? std::max(device_level, device_maximum) : 0;
  given_ = steered && device_maximum > 0
               ? static_cast<int>((uint64_t{device_level} * kMaxLevel + maximum_ / 2) / maximum_)
               : 0;
  // The device rounds: what it didn't change itself is as it was.
  if (device_level == previous_device_level_) given_ = previous_level_;
  return given_;
}

uint32_t MicrophoneGain::ToDevice(int level) {
  previous_level_ = level;
  previous_device_level_ = current_;
  if (level == given_) return 0;
  return static_cast<uint32_t>((uint64_t{maximum_} * level + kMaxLevel / 2) / kMaxLevel);
}

CapturePath::CapturePath(SharedData& shared, CallRecorder& recorder)
    : shared_(shared), recorder_(recorder), last_check_ms_(TickTime::Milliseconds()) {}

uint32_t CapturePath::Process(const CapturedBlock& block) {
  const int64_t start_ms = TickTime::Milliseconds();
  const AudioProfile& profile = AudioProfile::Current();
  const bool is_external = profile.GetBool("useAudioExternalDevice", false);
  const bool application_first = profile.GetBool("externalToApm", false);
  const bool is_processed = !is_external || application_first;

  if (is_processed) MeasureVolume();
  TakeBlock(block);
  // The application brings the sound; without it there is silence.
  if (is_external) AudioFrameOperations::Mute(frame_);
  if (application_first && !ExchangeWithApplication()) return 0;
  uint32_t new_microphone_level = 0;
  if (is_processed) {
    if (!ConvertToCodec()) return 0;
    new_microphone_level = ProcessNearEnd(block);
  }
  ReplaceByFile();
  if (!application_first && !ExchangeWithApplication()) return new_microphone_level;
  recorder_.AddNearEnd(frame_, holds_processed_sound_);
  EncodeAndSend();

  processing_ms_ += static_cast<int>(TickTime::Milliseconds() - start_ms);
  StoreEvent(GetEngineEventData().captureMs, processing_ms_);
  ++blocks_;
  return new_microphone_level;
}

// Measures what the last block became, files and the application's changes included.
void CapturePath::MeasureVolume() {
  level_.ComputeLevel(frame_);
  smoothed_level_ = SmoothVolume(smoothed_level_, level_.Level());
  ++report_count_;
  const int interval = report_interval_;
  if (interval <= 0 || report_count_ % interval != 0) return;
  std::scoped_lock hold(volume_lock_);
  if (!muted_) ReportVolume(smoothed_level_);
}

void CapturePath::SetMuted(bool muted) {
  std::scoped_lock hold(volume_lock_);
  muted_ = muted;
  // The capture may end now, and the application would show the last volume for good.
  if (muted && reported_volume_ > 0 && report_interval_ > 0) ReportVolume(0);
}

void CapturePath::ReportVolume(int volume) {
  reported_volume_ = volume;
  if (auto neteq = shared_.neteq.Hold()) {
    const ChENetEQ::SpeakerVolume local{.uid = 0, .volume = volume};
    neteq->GetSpeakersReport({&local, 1}, volume);
    shared_.AddTrace(kTraceDebugInfo, "Reporting near end speaker volume : %d", volume);
  }
}

void CapturePath::TakeBlock(const CapturedBlock& block) {
  frame_.id_ = shared_.instance_id;
  frame_.timestamp_ = kUnknownTimestamp;
  frame_.samples_per_channel_ = block.samples_per_channel;
  frame_.sample_rate_hz_ = block.sample_rate_hz;
  frame_.num_channels_ = block.channels;
  frame_.speech_type_ = AudioFrame::kNormalSpeech;
  frame_.vad_activity_ = AudioFrame::kVadUnknown;
  frame_.energy_ = AudioFrame::kUnknownEnergy;
  std::copy_n(block.samples, block.samples_per_channel * block.channels, frame_.data_);
  holds_processed_sound_ = false;
}

bool CapturePath::ConvertToCodec() {
  CodecInst codec;
  shared_.coding->SendCodec(&codec);
  shared_.near_end->NotifyUsingStereoCodec(codec.channels == 2);
  if (codec.channels == 1) AudioFrameOperations::StereoToMono(&frame_);
  if (resampler_.InitializeIfNeeded(frame_.sample_rate_hz_, codec.frequency, frame_.num_channels_) != 0) {
    shared_.AddTrace(kTraceError, "TransmitMixer::GenerateAudioFrame() unable to resample form %d to %d",
                     frame_.sample_rate_hz_, codec.frequency);
    return false;
  }
  int16_t captured[AudioFrame::kMaxSamples];
  const int count = frame_.samples_per_channel_ * frame_.num_channels_;
  std::copy_n(frame_.data_, count, captured);
  const int written = resampler_.Resample(captured, count, frame_.data_, AudioFrame::kMaxSamples);
  if (written < 0) {
    shared_.AddTrace(kTraceError, "TransmitMixer::GenerateAudioFrame() resampling failed");
    return false;
  }
  frame_.samples_per_channel_ = written / frame_.num_channels_;
  frame_.sample_rate_hz_ = codec.frequency;
  return true;
}

uint32_t CapturePath::ProcessNearEnd(const CapturedBlock& block) {
  AudioProcessing& processing = *shared_.near_end;
  GainControl& gain_control = processing.gain_control();
  if (shared_.microphone_changed.exchange(false)) {  // the last one's level says nothing about this one's
    gain_ = {};
    processing.ForgetMicrophone();
  }
  uint32_t maximum_level = 0;
  const bool is_steered =
      gain_control.mode() == kAgcAdaptiveAnalog && shared_.device->MaxMicrophoneVolume(&maximum_level) == 0;
  const int level = gain_.FromDevice(block.microphone_level, maximum_level, is_steered);

  LogFailure(processing.set_num_channels(frame_.num_channels_, frame_.num_channels_), "set_num_channels",
             "_recordFrame.num_channels_", frame_.num_channels_);
  LogFailure(processing.set_sample_rate_hz(frame_.sample_rate_hz_), "set_sample_rate_hz",
             "_recordFrame.sample_rate_hz_", frame_.sample_rate_hz_);
  processing.set_stream_delay_ms(block.delay_ms);
  gain_control.set_stream_analog_level(level);
  EchoCancellation& echo = processing.echo_cancellation();
  if (echo.is_drift_compensation_enabled()) echo.set_stream_drift_samples(block.clock_drift);
  const int error = processing.ProcessStream(&frame_);
  holds_processed_sound_ = error == 0;
  if (error != 0) VRTC_LOG(kLogWarning) << "ProcessStream() error: " << error;

  const uint32_t new_microphone_level = gain_.ToDevice(gain_control.stream_analog_level());
  if (new_microphone_level != 0) return new_microphone_level;
  WatchHowling();
  StoreProcessingEvents();
  if (blocks_ > 0 && blocks_ % kBlocksPerCheck == 0) CheckCapture();
  return 0;
}

void CapturePath::WatchHowling() {
  const int previous_state = howling_state_;
  howling_state_ = shared_.near_end->exception_detection().howling_state();
  StoreEvent(GetEngineEventData().howlingState, howling_state_);
  if (howling_state_ <= kMaxQuietHowlingState || previous_state > kMaxQuietHowlingState) return;
  if (auto observer = shared_.observer.Hold()) observer->OnWarning(kHowling);
}

void CapturePath::StoreProcessingEvents() {
  auto& events = GetEngineEventData();
  EchoCancellation& echo = shared_.near_end->echo_cancellation();
  int delay_ms = 1;
  EchoReport report{1, 1, 1, 1, 1, 1};
  if (echo.is_enabled()) {
    delay_ms = echo.aec_total_delay();
    report = {.erl = -10, .delay_quality = -10, .suppression = 2};
    echo.GetAECReportMetrics(&report.erl, &report.erle, &report.poor_delay_permille, &report.delay_quality,
                             &report.suppression, &report.filter_resets);
  }
  StoreEvent(events.processingBalance, shared_.near_end->get_apm_call_count() + kBalanceOffset);
  StoreEvent(events.echoDelayMs, delay_ms);
  StoreEvent(events.echoMetrics[0], report.erl);
  StoreEvent(events.echoMetrics[1], report.suppression);
  StoreEvent(events.echoMetrics[2], report.filter_resets);
  StoreEvent(events.echoMetrics[3], report.delay_quality);
  StoreEvent(events.captureCalls, blocks_ / 2);
  StoreEvent(events.recordCallbacks, static_cast<int32_t>(shared_.device->GetRecordCount()));
  StoreEvent(events.playoutCallbacks, static_cast<int32_t>(shared_.device->GetPlayoutCount()));
}

// Whether the device brings sound, and not too often.
void CapturePath::CheckCapture() {
  auto& events = GetEngineEventData();
  const int loudness = shared_.near_end->LoudnessOfSignal(kLoudnessCaptured);
  StoreEvent(events.captureLoudness[0], loudness);
  StoreEvent(events.captureLoudness[1], shared_.near_end->LoudnessOfSignal(kLoudnessProcessed));
  StoreEvent(events.captureLoudness[2], shared_.near_end->LoudnessOfSignal(kLoudnessPlayed));

  const auto observer = shared_.observer.Hold();
  const int64_t now_ms = TickTime::Milliseconds();
  const int64_t elapsed_ms = now_ms - last_check_ms_;
  if (!observer || elapsed_ms <= kMinCheckIntervalMs) return;
  const int blocks = blocks_ - last_check_blocks_;
  if (blocks * kMinMsPerBlock > elapsed_ms) {
    shared_.AddTrace(kTraceWarning, "Abnormal Record Call, %d calls in 4s", blocks);
    observer->OnError(kAbnormalCaptureRate);
  }
  last_check_ms_ = now_ms;
  last_check_blocks_ = blocks_;
  if (loudness == 0) {
    shared_.AddTrace(kTraceWarning, "capture level = %d", loudness);
    observer->OnError(kNoCapturedSound);
  }
}

bool CapturePath::ExchangeWithApplication() {
  const auto application = ExternalAudioFrameObserver.Hold();
  if (!application) return true;
  std::scoped_lock hold(raw_audio_lock_);
  if (!raw_audio_.CheckRawAudioDataFormat(frame_)) {
    shared_.AddTrace(kTraceError, "The required raw format is not supported, required samples = %d",
                     raw_audio_.required_samples());
    return false;
  }
  // In the frame of a mono microphone, or of the external device, the application's stereo would become mono.
  CodecInst codec;
  if (raw_audio_.mode() != kRawAudioRead && raw_audio_.channels() == 2 &&
      shared_.coding->SendCodec(&codec) == 0 && codec.channels == 2) {
    AudioFrameOperations::MonoToStereo(&frame_);
  }
  raw_audio_.Exchange(*application, &vocta::media::IAudioFrameObserver::onCapturedAudioFrame, frame_);
  if (raw_audio_.mode() == kRawAudioWrite) holds_processed_sound_ = false;
  return true;
}

void CapturePath::ReplaceByFile() {
  std::scoped_lock hold(file_lock_);
  if (file_ == nullptr) return;
  file_->Read(frame_.sample_rate_hz_, frame_.num_channels_, frame_.data_);
  holds_processed_sound_ = false;
}

void CapturePath::EncodeAndSend() {
  if (frame_.samples_per_channel_ == 0) {
    shared_.AddTrace(kTraceWarning, "EncodeAndSend() invalid audio frame");
    return;
  }
  frame_.timestamp_ = send_timestamp_;
  if (shared_.coding->Add10MsData(frame_) != 0) {
    shared_.AddTrace(kTraceError, "EncodeAndSend() ACM encoding failed");
    return;
  }
  send_timestamp_ += static_cast<uint32_t>(frame_.samples_per_channel_);
  shared_.coding->Process();
}

int CapturePath::StartFileAsInput(const char* path) {
  const bool has_name = path != nullptr && *path != '\0';
  std::unique_ptr<LoopingFile> file = has_name ? LoopingFile::Open(path) : nullptr;
  const int result = has_name && file == nullptr ? 1 : 0;
  std::scoped_lock hold(file_lock_);
  file_ = std::move(file);
  return result;
}

void CapturePath::ReStartFileAsInput() {
  std::scoped_lock hold(file_lock_);
  if (file_ != nullptr) file_->Rewind();
}

void CapturePath::SetRawDataFormat(int sample_rate_hz, int channels, RawAudioUseMode mode) {
  std::scoped_lock hold(raw_audio_lock_);
  raw_audio_.SetFormat(sample_rate_hz, channels, mode);
}

void CapturePath::SetRawDataInterval(int samples) {
  std::scoped_lock hold(raw_audio_lock_);
  raw_audio_.SetRequiredSamples(samples);
}

}  // namespace VoctaRTC
