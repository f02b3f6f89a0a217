#pragma once

#include <cstdint>
#include <memory>

#include "common_audio/audio_frame.h"

namespace VoctaRTC {

enum RoutingMode : int32_t;

enum AgcModes : int32_t {
  kAgcUnchanged = 0,
  kAgcAdaptiveAnalog = 1,  // steers the microphone's level
  kAgcAdaptiveDigital = 2,
  kAgcFixedDigital = 3,
};

// How a file's sound and the microphone's meet.
enum FileMixMode : int32_t { kFileReplaces = 0, kFileMixes = 1 };

enum LoudnessPosition : int32_t {
  kLoudnessCaptured = 0,
  kLoudnessProcessed = 1,
  kLoudnessPlayed = 2,
};

// The stages of AudioProcessing. What a stage does by itself is what it does when it's switched off for good:
// it takes every setting and stays off. Setters return 0, or a negative error.

class GainControl {
 public:
  virtual ~GainControl() = default;
  virtual int Enable(bool enable) { return 0; }
  virtual bool is_enabled() const { return false; }
  virtual int set_mode(AgcModes mode) { return 0; }
  virtual AgcModes mode() const { return kAgcUnchanged; }
  virtual int set_target_level_dbfs(int level) { return 0; }
  virtual int target_level_dbfs() const { return 0; }
  virtual int set_compression_gain_db(int gain) { return 0; }
  virtual int compression_gain_db() const { return 0; }
  virtual int enable_limiter(bool enable) { return 0; }
  virtual bool is_limiter_enabled() const { return false; }
  virtual int set_analog_level_limits(int minimum, int maximum) { return 0; }
  // The microphone's level: set it before each captured frame, and get afterwards what it should become.
  virtual int set_stream_analog_level(int level) {
    analog_level_ = level;
    return 0;
  }
  virtual int stream_analog_level() { return analog_level_; }

 private:
  int analog_level_ = 0;
};

class NoiseSuppression {
 public:
  enum Level : int32_t { kLow = 0, kModerate = 1, kHigh = 2, kVeryHigh = 3 };

  // `background_noise` while nothing has been measured.
  static constexpr uint8_t kNoiseFloor = 39;

  virtual ~NoiseSuppression() = default;
  virtual int Enable(bool enable) { return 0; }
  virtual bool is_enabled() const { return false; }
  virtual int set_level(Level level) { return 0; }
  virtual Level level() const { return kModerate; }
  virtual uint8_t background_noise() const { return kNoiseFloor; }
};

class EchoCancellation {
 public:
  enum SuppressionLevel : int32_t { kLowSuppression = 0, kModerateSuppression = 1, kHighSuppression = 2 };

  struct Statistic {
    int instant = 0;  // dB
    int average = 0;
    int maximum = 0;
    int minimum = 0;
  };
  struct Metrics {
    Statistic residual_echo_return_loss;
    Statistic echo_return_loss;
    Statistic echo_return_loss_enhancement;
    Statistic a_nlp;
  };

  virtual ~EchoCancellation() = default;
  virtual int Enable(bool enable) { return 0; }
  virtual bool is_enabled() const { return false; }
  virtual int set_device_sample_rate_hz(int rate) { return 0; }
  virtual int enable_drift_compensation(bool enable) { return 0; }
  virtual bool is_drift_compensation_enabled() const { return false; }
  virtual void set_stream_drift_samples(int drift) {}
  virtual int enable_nlp(bool enable) { return 0; }
  virtual int set_suppression_level(SuppressionLevel level) { return 0; }
  virtual int enable_metrics(bool enable) { return 0; }
  virtual bool are_metrics_enabled() const { return false; }
  virtual int GetMetrics(Metrics* metrics) { return -1; }
  virtual int enable_delay_logging(bool enable) { return 0; }
  virtual bool is_delay_logging_enabled() const { return false; }
  virtual int GetDelayMetrics(int* median, int* deviation, float* poor_fraction) { return -1; }
  virtual int enable_auto_delay(bool enable) { return 0; }
  virtual bool auto_delay_enabled() const { return false; }
  virtual int SetAECSpecialConfig(int magic_id, int hardware_processing, int delay_offset_ms) { return 0; }
  virtual int aec_total_delay() const { return 0; }
  virtual int GetAECReportMetrics(int* erl, int* erle, int* poor_delay_permille, int* delay_quality,
                                  int* suppression, int* filter_resets) {
    return -1;
  }
};

class EchoControlMobile {
 public:
  virtual ~EchoControlMobile() = default;
  virtual int Enable(bool enable) { return 0; }
  virtual bool is_enabled() const { return false; }
  virtual int set_routing_mode(RoutingMode mode) { return 0; }
  virtual int enable_comfort_noise(bool enable) { return 0; }
  virtual int set_magic_id(int magic_id) { return 0; }
};

// Separates the talker's voice by two microphones.
class Bss {
 public:
  virtual ~Bss() = default;
  virtual int Enable(bool enable) { return 0; }
  virtual bool is_enabled() const { return false; }
  virtual int set_target_angle(float degrees) { return 0; }
  virtual int set_microphone_spacing(float cm) { return 0; }
  virtual int set_doa_tracking(bool enable) { return 0; }
};

class ExceptionDetection {
 public:
  virtual ~ExceptionDetection() = default;
  virtual int Enable(bool enable) { return 0; }
  virtual bool is_enabled() const { return false; }
  virtual int SetEDSpecialConfig(int magic_id, int routing) { return 0; }
  virtual int set_howling_control(bool enable) { return 0; }
  // 1024 for each level of howling, plus the frames attenuated since the last call.
  virtual int howling_state() { return 0; }
  virtual int instant_howling_state() const { return 0; }
  virtual int set_farend_howling_state(bool howling) { return 0; }
};

class LevelEstimator {
 public:
  virtual ~LevelEstimator() = default;
  virtual int Enable(bool enable) { return 0; }
  virtual uint8_t Energy() const { return 0; }
  virtual int setRecordSignalMultiplier(int percent) { return 0; }
};

// A stage with nothing but a switch.
class ProcessingSwitch {
 public:
  virtual ~ProcessingSwitch() = default;
  virtual int Enable(bool enable) { return 0; }
  virtual bool is_enabled() const { return false; }
};

// Cleans the captured sound, 10 ms at a time, with what is played as the reference for echo and gain.
// Operations return 0, or a negative error.
class AudioProcessing {
 public:
  static std::unique_ptr<AudioProcessing> Create(int32_t id);
  virtual ~AudioProcessing() = default;

  virtual int set_sample_rate_hz(int rate) = 0;
  virtual int sample_rate_hz() const = 0;
  virtual int set_num_channels(int input, int output) = 0;
  virtual int num_output_channels() const = 0;
  virtual int set_num_reverse_channels(int channels) = 0;
  virtual int set_stream_delay_ms(int delay_ms) = 0;
  virtual void NotifyUsingStereoCodec(bool stereo) = 0;

  // Changes the frame in place.
  virtual int ProcessStream(AudioFrame* frame) = 0;

  // What is played: analysed, then scaled and measured.
  virtual int AnalyzeReverseStream(AudioFrame* frame) = 0;
  virtual void ScaleReverseStream(AudioFrame* frame) = 0;
  virtual void PerformFarendVolumeCalculation(const AudioFrame& frame) = 0;
  // Frames analysed less frames processed.
  virtual int get_apm_call_count() const = 0;
  virtual int set_apm_call_count(int count) = 0;

  // 0 to 127, since the last call for this position.
  virtual int LoudnessOfSignal(LoudnessPosition position) = 0;
  // Sound that the next processed frames take up.
  virtual int PushAudioPacket(const int16_t* samples, int samples_per_channel, int channels,
                              int sample_rate_hz, FileMixMode mode) = 0;

  virtual void set_magicId_routing(int magic_id, RoutingMode routing) = 0;
  virtual void enable_voice_activity_detection(bool enable) = 0;
  virtual int set_delay_offset_ms(int offset_ms) = 0;
  virtual int delay_offset_ms() const = 0;
  virtual int StartDebugRecording(const char* directory) = 0;
  virtual int StopDebugRecording() = 0;
  virtual int SetDownlinkCompressionStatus(bool enable) = 0;
  virtual int SetTransientSuppressorStatus(bool enable) = 0;
  virtual bool GetTransientSuppressorStatus() const = 0;
  virtual int SetIntelligibilityStatus(bool enable) = 0;

  virtual GainControl& gain_control() = 0;
  virtual NoiseSuppression& noise_suppression() = 0;   // of the upper bands
  virtual NoiseSuppression& noise_suppression2() = 0;  // of the lowest band
  virtual EchoCancellation& echo_cancellation() = 0;
  virtual EchoControlMobile& echo_control_mobile() = 0;
  virtual Bss& bss() = 0;
  virtual ExceptionDetection& exception_detection() = 0;
  virtual LevelEstimator& level_estimator() = 0;
  virtual ProcessingSwitch& music_detection() = 0;
  virtual ProcessingSwitch& high_pass_filter() = 0;
  virtual ProcessingSwitch& voice_detection() = 0;
};

}  // namespace VoctaRTC
