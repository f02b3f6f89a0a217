#pragma once

#include <atomic>

#include "modules/audio_processing/audio_processing.h"
#include "modules/audio_processing/level.h"

namespace VoctaRTC {

// Stands in until there is a processing module: leaves the sound alone, has all stages off and measures no
// more than how loud the captured sound is.
class AbsentAudioProcessing : public AudioProcessing {
 public:
  int set_sample_rate_hz(int rate) override {
    sample_rate_hz_ = rate;
    return 0;
  }
  int sample_rate_hz() const override { return sample_rate_hz_; }
  int set_num_channels(int input, int output) override {
    output_channels_ = output;
    return 0;
  }
  int num_output_channels() const override { return output_channels_; }
  int set_num_reverse_channels(int channels) override { return 0; }
  int set_stream_delay_ms(int delay_ms) override { return 0; }
  void NotifyUsingStereoCodec(bool stereo) override {}

  int ProcessStream(AudioFrame* frame) override {
    captured_.Process({frame->data_, static_cast<size_t>(frame->samples_per_channel_)});
    return 0;
  }
  int AnalyzeReverseStream(AudioFrame* frame) override { return 0; }
  void ScaleReverseStream(AudioFrame* frame) override {}
  void PerformFarendVolumeCalculation(const AudioFrame& frame) override {}
  int get_apm_call_count() const override { return 0; }
  int set_apm_call_count(int count) override { return 0; }

  int LoudnessOfSignal(LoudnessPosition position) override {
    return position == kLoudnessCaptured ? captured_.RMS() : 0;
  }
  int PushAudioPacket(const int16_t* samples, int samples_per_channel, int channels, int sample_rate_hz,
                      FileMixMode mode) override {
    return -1;
  }

  void set_magicId_routing(int magic_id, RoutingMode routing) override {}
  void enable_voice_activity_detection(bool enable) override {}
  int set_delay_offset_ms(int offset_ms) override { return 0; }
  int delay_offset_ms() const override { return 0; }
  int StartDebugRecording(const char* directory) override { return -1; }
  int StopDebugRecording() override { return 0; }
  int SetDownlinkCompressionStatus(bool enable) override { return 0; }
  int SetTransientSuppressorStatus(bool enable) override { return 0; }
  bool GetTransientSuppressorStatus() const override { return false; }
  int SetIntelligibilityStatus(bool enable) override { return 0; }

  GainControl& gain_control() override { return gain_control_; }
  NoiseSuppression& noise_suppression() override { return noise_suppression_; }
  NoiseSuppression& noise_suppression2() override { return noise_suppression_; }
  EchoCancellation& echo_cancellation() override { return echo_cancellation_; }
  EchoControlMobile& echo_control_mobile() override { return echo_control_mobile_; }
  Bss& bss() override { return bss_; }
  ExceptionDetection& exception_detection() override { return exception_detection_; }
  LevelEstimator& level_estimator() override { return level_estimator_; }
  ProcessingSwitch& music_detection() override { return switch_; }
  ProcessingSwitch& high_pass_filter() override { return switch_; }
  ProcessingSwitch& voice_detection() override { return switch_; }

 private:
  std::atomic<int> sample_rate_hz_ = 16000;
  std::atomic<int> output_channels_ = 1;
  Level captured_;
  GainControl gain_control_;
  NoiseSuppression noise_suppression_;
  EchoCancellation echo_cancellation_;
  EchoControlMobile echo_control_mobile_;
  Bss bss_;
  ExceptionDetection exception_detection_;
  LevelEstimator level_estimator_;
  ProcessingSwitch switch_;
};

}  // namespace VoctaRTC
