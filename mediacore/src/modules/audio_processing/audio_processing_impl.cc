// The module's life and settings. The way of the frames is in audio_processing_streams.cc.
#include "modules/audio_processing/audio_processing_impl.h"

#include <algorithm>

#include "modules/audio_processing/core_status.h"
#include "modules/audio_processing/file_mix.h"
#include "modules/audio_processing/gain_control/agc_manager_direct.h"
#include "modules/audio_processing/intelligibility/intelligibility_enhancer.h"
#include "modules/audio_processing/stages/pitch_smoother.h"
#include "modules/audio_processing/transient/transient_suppressor.h"
#include "profile/device_profile.h"

namespace VoctaRTC {
namespace {

constexpr int kStartupMicrophoneLevel = 240;
constexpr float kDownlinkCompressionRatio = 8;
constexpr int kLowBandRateHz = 16000;

// No product uses these two stages so far.
constexpr bool kTransientSuppressorAllowed = false;
constexpr bool kPitchSmootherAllowed = false;

bool IsChannelCount(int channels) { return channels == 1 || channels == 2; }

}  // namespace

std::unique_ptr<AudioProcessing> AudioProcessing::Create(int32_t id) {
  auto apm = std::make_unique<AudioProcessingImpl>(id);
  return apm->Initialize() == 0 ? std::move(apm) : nullptr;
}

AudioProcessingImpl::AudioProcessingImpl(int32_t id)
    : id_(id), intelligibility_allowed_(vocta::profile::get(vocta::profile::kApplicationMode) != 1) {}

AudioProcessingImpl::~AudioProcessingImpl() = default;

int32_t AudioProcessingImpl::ChangeUniqueId(int32_t id) {
  std::scoped_lock hold(lock_);
  id_ = id;
  return 0;
}

int AudioProcessingImpl::Initialize() {
  std::scoped_lock hold(lock_);
  return InitializeLocked();
}

int AudioProcessingImpl::InitializeLocked() {
  render_buffer_.emplace(reverse_channels_, sample_rate_hz_ / 100);
  capture_buffer_.emplace(input_channels_, sample_rate_hz_ / 100);
  if (sample_rate_hz_ == 48000) {
    render_splitter_.emplace(reverse_channels_);
    capture_splitter_.emplace(output_channels_);
  }
  stream_delay_given_ = false;

  // Also the stages after one that fails must follow the format: frames will come all the same.
  int first_error = 0;
  for (ProcessingComponent* component : components_) {
    const int error = component->Initialize();
    if (first_error == 0) first_error = error;
  }
  InitializeLevelManager();
  InitializeTransientStages();
  InitializeIntelligibility();
  return first_error;
}

void AudioProcessingImpl::InitializeLevelManager() {
  if (level_manager_ == nullptr) {
    level_manager_ = std::make_unique<AgcManagerDirect>(gain_control_, level_manager_gain_control_,
                                                        kStartupMicrophoneLevel);
  }
  level_manager_->Initialize();
  level_manager_->SetCaptureMuted(output_will_be_muted_);
}

void AudioProcessingImpl::InitializeTransientStages() {
  if (kTransientSuppressorAllowed) {
    if (transient_ == nullptr) transient_ = std::make_unique<TransientSuppressor>(*this);
    transient_->Initialize(sample_rate_hz_, kLowBandRateHz, output_channels_);
    transient_->set_enabled(true);
  }
  if (kPitchSmootherAllowed) {
    if (pitch_ == nullptr) pitch_ = std::make_unique<PitchSmoother>(*this);
    pitch_->set_enabled(true);
  }
}

void AudioProcessingImpl::InitializeIntelligibility() {
  if (!intelligibility_allowed_ || intelligibility_ != nullptr) return;
  intelligibility_ =
      std::make_unique<IntelligibilityEnhancer>(kLowBandRateHz, 1, noise_suppressor2_.noise_freq_num());
  intelligibility_->set_active(true);
}

void AudioProcessingImpl::SetExtraOptions(const Config& config) {
  std::scoped_lock hold(lock_);
  for (ProcessingComponent* component : components_) component->SetExtraOptions(config);
}

int AudioProcessingImpl::set_sample_rate_hz(int rate) {
  std::scoped_lock hold(lock_);
  if (rate == sample_rate_hz_) return 0;
  if (CoreSampleRate(rate) == 0) return kApmBadParameter;
  sample_rate_hz_ = rate;
  return InitializeLocked();
}

int AudioProcessingImpl::sample_rate_hz() const {
  std::scoped_lock hold(lock_);
  return sample_rate_hz_;
}

int AudioProcessingImpl::split_sample_rate_hz() const { return std::min(sample_rate_hz(), kLowBandRateHz); }

int AudioProcessingImpl::set_num_channels(int input, int output) {
  std::scoped_lock hold(lock_);
  if (input == input_channels_ && output == output_channels_) return 0;
  if (!IsChannelCount(input) || !IsChannelCount(output) || output > input) return kApmBadParameter;
  input_channels_ = input;
  output_channels_ = output;
  return InitializeLocked();
}

int AudioProcessingImpl::set_num_reverse_channels(int channels) {
  std::scoped_lock hold(lock_);
  if (channels == reverse_channels_) return 0;
  if (!IsChannelCount(channels)) return kApmBadParameter;
  reverse_channels_ = channels;
  return InitializeLocked();
}

int AudioProcessingImpl::set_stream_delay_ms(int delay_ms) {
  const int64_t sum = int64_t{delay_ms} + delay_offset_ms_;
  const int limited = static_cast<int>(std::clamp<int64_t>(sum, 0, kMaxStreamDelayMs));
  stream_delay_ms_ = limited;
  stream_delay_given_ = true;
  return limited == sum ? 0 : kApmBadStreamParameter;
}

int AudioProcessingImpl::set_delay_offset_ms(int offset_ms) {
  delay_offset_ms_ = offset_ms;
  return 0;
}

void AudioProcessingImpl::set_output_will_be_muted(bool muted) {
  std::scoped_lock hold(lock_);
  output_will_be_muted_ = muted;
  if (level_manager_ != nullptr) level_manager_->SetCaptureMuted(muted);
}

void AudioProcessingImpl::ForgetMicrophone() {
  std::scoped_lock hold(lock_);
  if (level_manager_ != nullptr) level_manager_->ForgetMicrophone();
}

int AudioProcessingImpl::SetTransientSuppressorStatus(bool enable) {
  std::scoped_lock hold(lock_);
  if (enable && (transient_ == nullptr || pitch_ == nullptr)) InitializeTransientStages();
  if (transient_ != nullptr) transient_->set_enabled(enable);
  if (pitch_ != nullptr) pitch_->set_enabled(enable);
  return 0;
}

bool AudioProcessingImpl::GetTransientSuppressorStatus() const {
  std::scoped_lock hold(lock_);
  return transient_ != nullptr && transient_->enabled();
}

int AudioProcessingImpl::PushAudioPacket(const int16_t* samples, int samples_per_channel, int channels,
                                         int sample_rate_hz, FileMixMode mode) {
  std::scoped_lock hold(lock_);
  if (file_mix_ == nullptr) file_mix_ = std::make_unique<FileMix>();
  return file_mix_->Push(samples, samples_per_channel, channels, sample_rate_hz, mode);
}

int AudioProcessingImpl::SetDownlinkCompressionStatus(bool enable) {
  std::scoped_lock hold(lock_);
  downlink_compression_ = enable;
  if (enable) gain_control_.SetCompressionParameters(kDownlinkCompressionRatio);
  return 0;
}

int AudioProcessingImpl::SetIntelligibilityStatus(bool enable) {
  std::scoped_lock hold(lock_);
  if (enable) InitializeIntelligibility();
  if (intelligibility_ != nullptr) intelligibility_->set_active(enable);
  return 0;
}

uint8_t AudioProcessingImpl::GetIntelligibilityIntensity() const {
  std::scoped_lock hold(lock_);
  return intelligibility_ == nullptr ? 0 : static_cast<uint8_t>(intelligibility_->intensity() + 0.499f);
}

void AudioProcessingImpl::set_magicId_routing(int magic_id, RoutingMode routing) {
  magic_id_ = magic_id;
  routing_ = routing;
}

int AudioProcessingImpl::LoudnessOfSignal(LoudnessPosition position) {
  std::scoped_lock hold(lock_);
  switch (position) {
    case kLoudnessCaptured:
      return near_level_.RMS();
    case kLoudnessProcessed:
      return level_estimation_.RMS();
    case kLoudnessPlayed:
      return far_level_.RMS();
  }
  return 0;
}

int AudioProcessingImpl::set_apm_call_count(int count) {
  call_count_ = count;
  return 0;
}

int AudioProcessingImpl::StartDebugRecording(const char* directory) {
  if (directory == nullptr) return kApmNullPointer;
  std::scoped_lock hold(lock_);
  return recording_.Start(directory) ? 0 : kApmFailed;
}

int AudioProcessingImpl::StopDebugRecording() {
  std::scoped_lock hold(lock_);
  recording_.Stop();
  return 0;
}

}  // namespace VoctaRTC
