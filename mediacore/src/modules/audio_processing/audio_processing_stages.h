// The stages of AudioProcessing, as their users see them. All begin switched off. Any thread may call them.
// Operations with an int result that is no measurement return 0 or an ApmError.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "common_audio/routing_mode.h"

struct AecCoreState;
struct EdCore;

namespace VoctaRTC {

enum ApmError : int {
  kApmFailed = -1,
  kApmCreationFailed = -2,
  kApmUnsupported = -4,
  kApmNullPointer = -5,
  kApmBadParameter = -6,
  kApmBadSampleRate = -7,
  kApmBadLength = -8,
  kApmBadChannels = -9,
  kApmStreamParameterMissing = -11,  // a delay, drift or level that each frame needs
  kApmNotEnabled = -12,
  kApmBadStreamParameter = -13,  // a warning: the work went on with the nearest valid value
  kApmNoHandle = -14,
};

class ProcessingStage {
 public:
  virtual ~ProcessingStage() = default;
  // Switching on starts the stage anew, unless it is on already.
  virtual int Enable(bool enable) = 0;
  virtual bool is_enabled() const = 0;
};

enum AgcModes : int32_t {
  kAgcUnchanged = 0,
  kAgcAdaptiveAnalog = 1,  // steers the microphone's level
  kAgcAdaptiveDigital = 2,
  kAgcFixedDigital = 3,
};

class GainControl : public ProcessingStage {
 public:
  // The microphone's level: set it before each captured frame, and get afterwards what it should become.
  virtual int set_stream_analog_level(int level) = 0;
  virtual int stream_analog_level() = 0;
  // Starts the stage anew: the gain is held down for the next 5 s.
  virtual int set_mode(AgcModes mode) = 0;
  virtual AgcModes mode() const = 0;
  // The level is in dB below full scale, 0 to 31.
  virtual int set_target_level_dbfs(int level) = 0;
  virtual int target_level_dbfs() const = 0;
  // The gain is 0 to 90 dB.
  virtual int set_compression_gain_db(int gain) = 0;
  virtual int compression_gain_db() const = 0;
  virtual int enable_limiter(bool enable) = 0;
  virtual bool is_limiter_enabled() const = 0;
  // Both limits lie within 0 to 65535.
  virtual int set_analog_level_limits(int minimum, int maximum) = 0;
  virtual int analog_level_minimum() const = 0;
  virtual int analog_level_maximum() const = 0;
  // Whether the last frame clipped although the level is as low as it gets.
  virtual bool stream_is_saturated() const = 0;
};

class NoiseSuppression : public ProcessingStage {
 public:
  enum Level : int32_t { kLow = 0, kModerate = 1, kHigh = 2, kVeryHigh = 3 };

  // What `background_noise` returns for a quiet room, and while nothing has been measured.
  static constexpr uint8_t kNoiseFloor = 39;

  virtual int set_level(Level level) = 0;
  virtual Level level() const = 0;
  // Always returns kApmUnsupported, since it isn't measured.
  virtual float speech_probability() const = 0;
  // Returns the noise's magnitude in each of noise_freq_num() bins, valid until the next call or captured
  // frame.
  virtual std::span<const float> noise_estimate() = 0;
  virtual size_t noise_freq_num() const = 0;
  // Both use logarithmic scales that fill a byte.
  virtual uint8_t signal2noise_ratio() const = 0;
  virtual uint8_t background_noise() const = 0;
};

// While it is on, each captured frame needs AudioProcessing::set_stream_delay_ms. It can't be on together
// with EchoControlMobile.
class EchoCancellation : public ProcessingStage {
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

  // Compensates for different clocks of the microphone and the loudspeaker. Each captured frame then needs
  // its drift: the samples that were played less those that were captured, at the device's rate.
  virtual int enable_drift_compensation(bool enable) = 0;
  virtual bool is_drift_compensation_enabled() const = 0;
  virtual int set_device_sample_rate_hz(int rate) = 0;
  virtual int device_sample_rate_hz() const = 0;
  virtual void set_stream_drift_samples(int drift) = 0;
  virtual int stream_drift_samples() const = 0;

  // Without the non-linear processor, suppression is at its lowest level.
  virtual int enable_nlp(bool enable) = 0;
  virtual bool is_nlp_enabled() const = 0;
  virtual int set_suppression_level(SuppressionLevel level) = 0;
  virtual SuppressionLevel suppression_level() const = 0;

  // These tell of the last captured frame.
  virtual bool stream_has_echo() const = 0;
  virtual bool has_farend_signal() const = 0;
  virtual bool nearend_signal_on() const = 0;

  virtual int enable_metrics(bool enable) = 0;
  virtual bool are_metrics_enabled() const = 0;
  // Always returns 0.
  virtual int db_suppressed() const = 0;
  virtual int GetMetrics(Metrics* metrics) = 0;

  virtual int enable_delay_logging(bool enable) = 0;
  virtual bool is_delay_logging_enabled() const = 0;
  // Corrects a reported delay that is too short. It switches delay logging on. Once it runs, only a new start
  // of the stage ends it.
  virtual int enable_auto_delay(bool enable) = 0;
  virtual bool auto_delay_enabled() const = 0;
  // Returns the sum of the module's delay offset and the automatic correction, in ms.
  virtual int aec_total_delay() const = 0;
  // Tunes the running stage for a device, and for the routing that the module has now.
  virtual int SetAECSpecialConfig(int magic_id, int hardware_processing, int delay_offset_ms) = 0;
  // The median and the deviation are in ms. A poor delay is one that the filter doesn't cover.
  virtual int GetDelayMetrics(int* median, int* deviation, float* poor_fraction) = 0;
  // Needs metrics and delay logging. `suppression` is the suppressor's mean gain in percent.
  virtual int GetAECReportMetrics(int* erl, int* erle, int* poor_delay_permille, int* delay_quality,
                                  int* suppression, int* filter_resets) = 0;
  // Returns the core of the first channel, or null while the stage is off.
  virtual AecCoreState* aec_core() const = 0;
};

// The cheaper echo controller, in fixed point. It needs the stream delay as EchoCancellation does.
class EchoControlMobile : public ProcessingStage {
 public:
  static constexpr size_t echo_path_size_bytes() { return 130; }

  virtual int set_routing_mode(RoutingMode mode) = 0;
  virtual int enable_comfort_noise(bool enable) = 0;
  virtual bool is_comfort_noise_enabled() const = 0;
  virtual int set_magic_id(int magic_id) = 0;
  // Returns the state of the last captured frame, 0 to 3, where 0 is no echo.
  virtual int echo_state() const = 0;
  virtual int db_suppressed() const = 0;
  // The echo path is what the stage has learnt of the room, so that another call can begin with it.
  virtual int SetEchoPath(const void* echo_path, size_t size) = 0;
  virtual int GetEchoPath(void* echo_path, size_t size) const = 0;
};

// Takes away rumble and a constant offset.
class HighPassFilter : public ProcessingStage {};

// Measures the processed sound, after it has applied the capture gain.
class LevelEstimator : public ProcessingStage {
 public:
  // Returns 0 to 127 for the sound since the last call.
  virtual int RMS() = 0;
  // Always returns 0.
  virtual int SaturateCount() const = 0;
  // Returns the energy of the last frame in steps of a quarter dB.
  virtual uint8_t Energy() const = 0;
  // `percent` is 0 to 400. What lies between 0 and 200 changes nothing.
  virtual int setRecordSignalMultiplier(int percent) = 0;
};

// Marks each captured frame as speech or none.
class VoiceDetection : public ProcessingStage {
 public:
  // How likely a frame is to be taken for speech.
  enum Likelihood : int32_t {
    kVeryLowLikelihood = 0,
    kLowLikelihood = 1,
    kModerateLikelihood = 2,
    kHighLikelihood = 3,
  };

  virtual bool stream_has_voice() const = 0;
  // Decides for the next frame in the detector's place.
  virtual int set_stream_has_voice(bool has_voice) = 0;
  virtual int set_likelihood(Likelihood likelihood) = 0;
  virtual Likelihood likelihood() const = 0;
  // Sets how much sound one decision rests on: 10, 20 or 30 ms.
  virtual int set_frame_size_ms(int size) = 0;
  virtual int frame_size_ms() const = 0;
};

// Separates the talker's voice by two microphones; frames of one channel pass. The geometry is taken only
// while the stage is on, and is forgotten whenever it starts anew.
class BSS : public ProcessingStage {
 public:
  // The level is stored, but has no effect.
  virtual int set_level(int level) = 0;
  virtual int level() const = 0;
  // Whether most of the sound comes from another direction.
  virtual bool is_interference_signal() const = 0;
  // The angle is 0 to 180; 90 is square to the line through the microphones.
  virtual int set_target_angle(float degrees) = 0;
  // The spacing is above 3 and up to 30 cm.
  virtual int set_microphone_spacing(float cm) = 0;
  // Lets the stage follow the talker as they move.
  virtual int set_doa_tracking(bool enable) = 0;
};

class MusicDetection : public ProcessingStage {
 public:
  virtual float musicProbability() const = 0;
};

// Watches the captured sound for howling and for large echo. It needs the stream delay as EchoCancellation
// does. While it is off, it takes no setting of the howling control and reports 0.
class ExceptionDetection : public ProcessingStage {
 public:
  virtual int set_device_sample_rate_hz(int rate) = 0;
  virtual int device_sample_rate_hz() const = 0;
  virtual int enable_delay_logging(bool enable) = 0;
  virtual bool is_delay_logging_enabled() const = 0;
  virtual int enable_auto_delay(bool enable) = 0;
  virtual bool auto_delay_enabled() const = 0;
  virtual int SetEDSpecialConfig(int magic_id, int routing) = 0;
  // Returns how often the microphone is loud while the far end talks, in percent. It is measured on a
  // speakerphone only.
  virtual int large_echo_probability() const = 0;
  // This stage estimates no delay, so this returns kApmUnsupported at best.
  virtual int GetDelayMetrics(int* median, int* deviation, int* quality) = 0;

  // Detects howling, and attenuates the sound while it lasts.
  virtual int set_howling_control(bool enable) = 0;
  // Returns 1024 while it howls, plus the number of speech frames that were attenuated since the last call.
  virtual int howling_state() = 0;
  // Gives the howling's frequency, and returns whether it is new since the last call.
  virtual bool howling_frequency(float* hz) = 0;
  virtual int set_farend_howling_state(bool howling) = 0;
  // Returns 1 if the last few milliseconds looked like howling.
  virtual int instant_howling_state() const = 0;
  virtual EdCore* ed_core() const = 0;
};

}  // namespace VoctaRTC
