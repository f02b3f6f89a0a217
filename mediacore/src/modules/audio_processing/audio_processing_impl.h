#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <optional>

#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/debug_recording.h"
#include "modules/audio_processing/detectors/bss_impl.h"
#include "modules/audio_processing/detectors/exception_detection_impl.h"
#include "modules/audio_processing/detectors/music_detection_impl.h"
#include "modules/audio_processing/detectors/voice_detection_impl.h"
#include "modules/audio_processing/echo_canceller/echo_cancellation_impl.h"
#include "modules/audio_processing/echo_control_mobile/echo_control_mobile_impl.h"
#include "modules/audio_processing/gain_control/gain_control_for_experimental_agc.h"
#include "modules/audio_processing/gain_control/gain_control_impl.h"
#include "modules/audio_processing/noise_suppression/noise_suppression_impl.h"
#include "modules/audio_processing/processing_component.h"
#include "modules/audio_processing/splitting_filter.h"
#include "modules/audio_processing/stages/high_pass_filter_impl.h"
#include "modules/audio_processing/stages/level_estimator_impl.h"

namespace VoctaRTC {

class AgcManagerDirect;
class FileMix;
class IntelligibilityEnhancer;
class PitchSmoother;
class TransientSuppressor;

// Owns the stages and leads each frame through them. One lock guards all but the atomic members.
class AudioProcessingImpl : public ComponentHost {
 public:
  // Initialize makes it ready.
  explicit AudioProcessingImpl(int32_t id);
  ~AudioProcessingImpl() override;

  int32_t ChangeUniqueId(int32_t id) override;
  int32_t TimeUntilNextProcess() override { return -1; }
  int32_t Process() override { return -1; }

  int Initialize() override;
  void SetExtraOptions(const Config& config) override;
  int set_sample_rate_hz(int rate) override;
  int sample_rate_hz() const override;
  int set_num_channels(int input, int output) override;
  int num_input_channels() const override { return input_channels_; }
  int num_output_channels() const override { return output_channels_; }
  int set_num_reverse_channels(int channels) override;
  int num_reverse_channels() const override { return reverse_channels_; }

  int ProcessStream(AudioFrame* frame) override;
  int set_stream_delay_ms(int delay_ms) override;
  int stream_delay_ms() const override { return stream_delay_ms_; }
  int set_delay_offset_ms(int offset_ms) override;
  int delay_offset_ms() const override { return delay_offset_ms_; }
  void enable_voice_activity_detection(bool enable) override { level_manager_on_ = enable; }
  void set_output_will_be_muted(bool muted) override;
  void ForgetMicrophone() override;
  int SetTransientSuppressorStatus(bool enable) override;
  bool GetTransientSuppressorStatus() const override;
  int PushAudioPacket(const int16_t* samples, int samples_per_channel, int channels, int sample_rate_hz,
                      FileMixMode mode) override;
  void NotifyUsingStereoCodec(bool stereo) override { using_stereo_codec_ = stereo; }

  int AnalyzeReverseStream(AudioFrame* frame) override;
  void ScaleReverseStream(AudioFrame* frame) override;
  void PerformFarendVolumeCalculation(const AudioFrame& frame) override;
  int SetDownlinkCompressionStatus(bool enable) override;
  int SetIntelligibilityStatus(bool enable) override;
  uint8_t GetIntelligibilityIntensity() const override;

  void set_magicId_routing(int magic_id, RoutingMode routing) override;
  int get_magicId() const override { return magic_id_; }
  RoutingMode get_routing_mode() const override { return routing_; }

  int LoudnessOfSignal(LoudnessPosition position) override;
  int get_apm_call_count() const override { return call_count_; }
  int set_apm_call_count(int count) override;
  int StartDebugRecording(const char* directory) override;
  int StopDebugRecording() override;

  EchoCancellation& echo_cancellation() override { return *echo_canceller_; }
  EchoControlMobile& echo_control_mobile() override { return mobile_echo_control_; }
  // Not the stage itself: only through this does the level manager's level reach the device.
  GainControl& gain_control() override { return level_manager_gain_control_; }
  HighPassFilter& high_pass_filter() override { return high_pass_; }
  LevelEstimator& level_estimator() override { return level_estimation_; }
  NoiseSuppression& noise_suppression() override { return noise_suppressor_; }
  NoiseSuppression& noise_suppression2() override { return noise_suppressor2_; }
  VoiceDetection& voice_detection() override { return voice_detector_; }
  BSS& bss() override { return source_separation_; }
  MusicDetection& music_detection() override { return music_detector_; }
  ExceptionDetection& exception_detection() override { return *exception_detector_; }

  CriticalSection& crit() const override { return lock_; }
  int split_sample_rate_hz() const override;
  bool was_stream_delay_set() const override { return stream_delay_given_; }

 private:
  // What the profile says while a frame is processed.
  struct Modes;

  int InitializeLocked();
  void InitializeLevelManager();
  void InitializeTransientStages();
  void InitializeIntelligibility();
  int CheckFormat(const AudioFrame* frame, int min_channels, int max_channels) const;

  // The captured frame's steps, in their order.
  int ProcessCapture(AudioFrame& frame, const Modes& modes);
  void AnalyzeInput(AudioBuffer& audio);
  int ProcessBands(AudioBuffer& audio, const Modes& modes, bool is_split);
  int RemoveEcho(AudioBuffer& audio);
  int RemoveNoise(AudioBuffer& audio, const Modes& modes);
  int ControlGain(AudioBuffer& audio);
  void SuppressTransients(AudioBuffer& audio);
  void ApplySignalFromFile(AudioFrame& frame);

  // The played frame's steps.
  int RaisePlayedSound(AudioBuffer& audio, const Modes& modes);
  void EnhanceIntelligibility(AudioBuffer& audio);
  int TakeAsReference(AudioBuffer& audio);

  // Whether any stage that changes the sound is on.
  bool is_data_processed() const;
  bool analysis_needed(bool is_processed) const;
  bool synthesis_needed(bool is_processed) const { return is_processed && sample_rate_hz_ == 32000; }
  bool interleave_needed(bool is_processed) const {
    return is_processed || output_channels_ != input_channels_;
  }
  // Returns what the level manager found up to the last frame that it has seen; nothing while it is off.
  std::optional<float> voice_probability() const;
  bool has_voice() const;

  mutable CriticalSection lock_;
  int32_t id_;

  int sample_rate_hz_ = 16000;
  std::atomic<int> input_channels_ = 1;
  std::atomic<int> output_channels_ = 1;
  std::atomic<int> reverse_channels_ = 1;
  std::atomic<int> stream_delay_ms_ = 0;
  std::atomic<int> delay_offset_ms_ = 0;
  std::atomic<bool> stream_delay_given_ = false;
  std::atomic<int> magic_id_ = 0;
  std::atomic<RoutingMode> routing_ = kRoutingEarpiece;
  std::atomic<bool> level_manager_on_ = true;
  std::atomic<bool> using_stereo_codec_ = false;
  std::atomic<int> call_count_ = 0;
  bool output_will_be_muted_ = false;
  bool downlink_compression_ = false;
  const bool intelligibility_allowed_;

  const std::unique_ptr<EchoCancellationImplWrapper> echo_canceller_ =
      EchoCancellationImplWrapper::Create(*this);
  EchoControlMobileImpl mobile_echo_control_{*this};
  GainControlImpl gain_control_{*this};
  HighPassFilterImpl high_pass_{*this};
  LevelEstimatorImpl level_estimation_{*this};
  NoiseSuppressionImpl noise_suppressor_{*this};
  NoiseSuppressionImpl noise_suppressor2_{*this};
  VoiceDetectionImpl voice_detector_{*this};
  BssImpl source_separation_{*this};
  MusicDetectionImpl music_detector_{*this};
  const std::unique_ptr<ExceptionDetectionImplWrapper> exception_detector_ =
      ExceptionDetectionImplWrapper::Create(*this);
  const std::array<ProcessingComponent*, 11> components_ = {
      echo_canceller_.get(), &mobile_echo_control_, &gain_control_,           &high_pass_,
      &level_estimation_,    &noise_suppressor_,    &noise_suppressor2_,      &voice_detector_,
      &source_separation_,   &music_detector_,      exception_detector_.get()};

  GainControlForExperimentalAgc level_manager_gain_control_{gain_control_};
  std::unique_ptr<AgcManagerDirect> level_manager_;
  std::unique_ptr<IntelligibilityEnhancer> intelligibility_;
  std::unique_ptr<TransientSuppressor> transient_;
  std::unique_ptr<PitchSmoother> pitch_;
  std::unique_ptr<FileMix> file_mix_;  // from the first packet on

  std::optional<AudioBuffer> render_buffer_;
  std::optional<AudioBuffer> capture_buffer_;
  std::optional<SplittingFilter> render_splitter_;  // at 48 kHz
  std::optional<SplittingFilter> capture_splitter_;
  Level near_level_;
  Level far_level_;
  DebugRecording recording_;
};

}  // namespace VoctaRTC
