// The way of a captured and of a played frame through the module.
#include <algorithm>
#include <utility>

#include "common_audio/audio_util.h"
#include "modules/audio_processing/audio_processing_impl.h"
#include "modules/audio_processing/file_mix.h"
#include "modules/audio_processing/float_math.h"
#include "modules/audio_processing/gain_control/agc_manager_direct.h"
#include "modules/audio_processing/intelligibility/intelligibility_enhancer.h"
#include "modules/audio_processing/stages/pitch_smoother.h"
#include "modules/audio_processing/transient/transient_suppressor.h"
#include "profile/device_profile.h"

namespace VoctaRTC {
namespace {

namespace profile = vocta::profile;

constexpr float kMaxPauseProbability = 0.1f;

std::span<const int16_t> FirstSamples(const AudioFrame& frame) {
  return std::span(frame.data_).first(std::clamp(frame.samples_per_channel_, 0, AudioFrame::kMaxSamples));
}

}  // namespace

struct AudioProcessingImpl::Modes {
  bool counts_calls() const { return app_mode != 6; }
  // In these modes the noise suppressor stays moderate, whatever its level.
  bool spares_sound() const { return app_mode == 1 || app_mode == 4 || app_mode == 5; }

  const bool is_live_broadcast = profile::get(profile::kApplicationMode) == 1;
  const bool is_solo = profile::get(profile::kSoloMode);  // nobody else is heard
  const int app_mode = profile::get(profile::kAppMode);
};

int AudioProcessingImpl::CheckFormat(const AudioFrame* frame, int min_channels, int max_channels) const {
  if (frame == nullptr) return kApmNullPointer;
  if (frame->sample_rate_hz_ != sample_rate_hz_) return kApmBadSampleRate;
  if (frame->num_channels_ < min_channels || frame->num_channels_ > max_channels) return kApmBadChannels;
  return frame->samples_per_channel_ == sample_rate_hz_ / 100 ? 0 : kApmBadLength;
}

// ---- What is captured

int AudioProcessingImpl::ProcessStream(AudioFrame* frame) {
  const Modes modes;
  const FlushTinyFloats flush;
  std::scoped_lock hold(lock_);
  if (const int error = CheckFormat(frame, input_channels_, input_channels_)) return error;

  if (sample_rate_hz_ == 48000 && !modes.is_live_broadcast) {
    AudioBuffer& audio = *capture_buffer_;
    audio.DeinterleaveFrom(*frame);
    // The voice engine would take a loudness of 0 for a dead microphone.
    near_level_.Process(audio.data(0), true);
    level_estimation_.ProcessStream(audio, true);  // applies the user's volume
    audio.InterleaveTo(*frame, true);
  } else if (const int error = ProcessCapture(*frame, modes)) {
    return error;
  }
  ApplySignalFromFile(*frame);
  return 0;
}

int AudioProcessingImpl::ProcessCapture(AudioFrame& frame, const Modes& modes) {
  if (modes.counts_calls()) --call_count_;
  AudioBuffer& audio = *capture_buffer_;
  audio.DeinterleaveFrom(frame);
  if (output_channels_ < input_channels_) {
    audio.Mix(output_channels_);
    frame.num_channels_ = output_channels_;
  }
  AnalyzeInput(audio);

  const bool is_processed = is_data_processed();
  const bool has_two_bands = analysis_needed(is_processed);
  const bool has_three_bands = sample_rate_hz_ == 48000;
  if (has_two_bands) SplittingFilter::SplitIntoTwoBands(audio);
  if (has_three_bands) capture_splitter_->SplitIntoFrequencyBands(audio);

  // The stages know of two bands at most.
  const int rate = std::exchange(sample_rate_hz_, std::min(sample_rate_hz_, 32000));
  const int error = ProcessBands(audio, modes, has_two_bands || has_three_bands);
  sample_rate_hz_ = rate;
  if (error != 0) return error;

  if (synthesis_needed(is_processed)) SplittingFilter::MergeTwoBands(audio);
  if (has_three_bands) capture_splitter_->MergeFrequencyBands(audio);
  if (!modes.is_solo && !modes.is_live_broadcast) SuppressTransients(audio);
  level_estimation_.ProcessStream(audio, has_voice());
  recording_.Append(DebugRecording::kNearOut, audio.data(0));
  audio.InterleaveTo(frame, interleave_needed(is_processed));
  stream_delay_given_ = false;
  return 0;
}

void AudioProcessingImpl::AnalyzeInput(AudioBuffer& audio) {
  if (level_manager_on_) {
    const int16_t* const channels[] = {audio.data(0).data(), audio.data(audio.num_channels() - 1).data()};
    level_manager_->AnalyzePreProcess(channels, audio.num_channels(), audio.samples_per_channel());
  }
  recording_.Append(DebugRecording::kNearIn, audio.data(0));
  near_level_.Process(audio.data(0), has_voice());
}

int AudioProcessingImpl::ProcessBands(AudioBuffer& audio, const Modes& modes, bool is_split) {
  high_pass_.ProcessCaptureAudio(audio);
  int error = gain_control_.AnalyzeCaptureAudio(audio);
  if (error == 0 && is_split) error = noise_suppressor_.ProcessHBCaptureAudio(audio);
  if (error == 0) error = RemoveEcho(audio);
  if (error == 0 && !modes.is_solo) error = source_separation_.ProcessCaptureAudio(audio);
  if (error == 0) error = RemoveNoise(audio, modes);
  if (error == 0) error = voice_detector_.ProcessCaptureAudio(audio);
  if (error == 0) error = ControlGain(audio);
  if (error == 0 && !modes.is_solo) {
    error = exception_detector_->ProcessCaptureAudio(audio, voice_probability().value_or(0));
  }
  return error;
}

int AudioProcessingImpl::RemoveEcho(AudioBuffer& audio) {
  if (const int error = echo_canceller_->ProcessCaptureAudio(audio, voice_probability().value_or(-1)))
    return error;
  if (mobile_echo_control_.is_enabled() && noise_suppressor2_.is_enabled()) audio.CopyLowPassToReference();
  return mobile_echo_control_.ProcessCaptureAudio(audio, recording_.is_on());
}

int AudioProcessingImpl::RemoveNoise(AudioBuffer& audio, const Modes& modes) {
  if (const int error = noise_suppressor2_.ProcessCaptureAudio(audio, !modes.spares_sound())) return error;
  if (intelligibility_ != nullptr && noise_suppressor2_.is_enabled()) {
    intelligibility_->SetCaptureNoiseEstimate(noise_suppressor2_.noise_estimate());
  }
  return 0;
}

int AudioProcessingImpl::ControlGain(AudioBuffer& audio) {
  if (level_manager_on_) {
    // Where no stage asked for the split, this band is empty, and the manager hears silence.
    level_manager_->Process(audio.low_pass_split_data(0), audio.samples_per_split_channel() * 100);
  }
  return gain_control_.ProcessCaptureAudio(audio);
}

void AudioProcessingImpl::SuppressTransients(AudioBuffer& audio) {
  const float probability = level_manager_->voice_probability();
  const bool cancels_echo = echo_canceller_->is_enabled();
  if (transient_ != nullptr) {
    transient_->ProcessStream(audio, probability, cancels_echo, echo_canceller_->has_farend_signal());
  }
  if (pitch_ != nullptr) {
    pitch_->ProcessStream(audio, probability, cancels_echo, echo_canceller_->nearend_signal_on());
  }
}

void AudioProcessingImpl::ApplySignalFromFile(AudioFrame& frame) {
  if (file_mix_ != nullptr) file_mix_->Apply(frame, using_stereo_codec_);
}

bool AudioProcessingImpl::is_data_processed() const {
  return std::ranges::any_of(components_, [this](const ProcessingComponent* component) {
    return component->is_component_enabled() && component != &level_estimation_ &&
           component != &voice_detector_;
  });
}

bool AudioProcessingImpl::analysis_needed(bool is_processed) const {
  return (is_processed || voice_detector_.is_enabled()) && sample_rate_hz_ == 32000;
}

std::optional<float> AudioProcessingImpl::voice_probability() const {
  if (!level_manager_on_) return std::nullopt;
  return level_manager_->voice_probability();
}

bool AudioProcessingImpl::has_voice() const { return voice_probability().value_or(1) > kMaxPauseProbability; }

// ---- What is played

int AudioProcessingImpl::AnalyzeReverseStream(AudioFrame* frame) {
  const Modes modes;
  const FlushTinyFloats flush;
  std::scoped_lock hold(lock_);
  // The capturing thread may have changed the rate since the caller asked for it.
  if (const int error = CheckFormat(frame, 1, 2)) return error;
  if (modes.counts_calls()) ++call_count_;
  // Each change starts all stages anew, and senders in mono and in stereo may take turns: after the first
  // frame in stereo, mono stands for both channels.
  if (frame->num_channels_ > reverse_channels_) set_num_reverse_channels(frame->num_channels_);

  AudioBuffer& audio = *render_buffer_;
  audio.DeinterleaveFrom(*frame);
  if (sample_rate_hz_ == 32000) SplittingFilter::SplitIntoTwoBands(audio);
  if (sample_rate_hz_ == 48000) render_splitter_->SplitIntoFrequencyBands(audio);
  if (const int error = RaisePlayedSound(audio, modes)) return error;
  recording_.Append(DebugRecording::kFarIn, audio.data(0));
  return TakeAsReference(audio);
}

// Both compressors work on the full band: where there are bands, the reference is the sound before them.
int AudioProcessingImpl::RaisePlayedSound(AudioBuffer& audio, const Modes& modes) {
  if (intelligibility_ == nullptr || !intelligibility_->active()) {
    return downlink_compression_ ? gain_control_.ProcessCompressAudio(audio) : 0;
  }
  const bool is_wideband = sample_rate_hz_ == 16000 || sample_rate_hz_ == 32000;
  if (noise_suppressor2_.is_enabled() && is_wideband && !modes.is_live_broadcast)
    EnhanceIntelligibility(audio);
  return 0;
}

void AudioProcessingImpl::EnhanceIntelligibility(AudioBuffer& audio) {
  const AudioBuffer::Samples low_band = audio.low_pass_split_data(0);
  float samples[AudioBuffer::kBandLength];
  float* const channels[] = {samples};
  std::ranges::copy(low_band, samples);
  intelligibility_->ProcessRenderAudio(channels, audio.samples_per_split_channel() * 100,
                                       audio.num_channels());
  FloatS16ToS16(samples, low_band.size(), low_band.data());
  if (sample_rate_hz_ == 32000) SplittingFilter::MergeTwoBands(audio);
  intelligibility_->CompressRenderAudio(audio.data(0));
}

int AudioProcessingImpl::TakeAsReference(AudioBuffer& audio) {
  int error = echo_canceller_->ProcessRenderAudio(audio);
  if (error == 0) error = mobile_echo_control_.ProcessRenderAudio(audio, recording_.is_on());
  if (error == 0) error = gain_control_.ProcessRenderAudio(audio);
  if (error == 0) error = exception_detector_->ProcessRenderAudio(audio);
  return error;
}

void AudioProcessingImpl::ScaleReverseStream(AudioFrame* frame) {
  if (frame != nullptr) gain_control_.ProcessRenderFrame(*frame);
}

void AudioProcessingImpl::PerformFarendVolumeCalculation(const AudioFrame& frame) {
  std::scoped_lock hold(lock_);
  far_level_.Process(FirstSamples(frame), true);
}

}  // namespace VoctaRTC
