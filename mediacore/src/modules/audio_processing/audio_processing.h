#pragma once

#include <cstdint>
#include <memory>

#include "common_audio/audio_frame.h"
#include "common_audio/routing_mode.h"
#include "modules/audio_processing/audio_processing_stages.h"
#include "system_wrappers/threads/module.h"

namespace VoctaRTC {

class Config;

// How a file's sound and the microphone's meet.
enum FileMixMode : int32_t { kFileReplaces = 0, kFileMixes = 1 };

enum LoudnessPosition : int32_t {
  kLoudnessCaptured = 0,
  kLoudnessProcessed = 1,
  kLoudnessPlayed = 2,
};

// Cleans the captured sound, 10 ms at a time, with what is played as the reference for echo and gain.
//
//   apm->echo_cancellation().Enable(true);
//   apm->AnalyzeReverseStream(&played);  // on the playing thread
//   apm->set_stream_delay_ms(delay);     // on the capturing thread
//   apm->ProcessStream(&captured);
//
// Any thread may call it; it has none of its own. Operations return 0 or an ApmError.
class AudioProcessing : public Module {
 public:
  // Makes a module for mono at 16 kHz, with all stages off. Returns null on failure.
  static std::unique_ptr<AudioProcessing> Create(int32_t id);

  // Starts all stages anew; their settings stay.
  virtual int Initialize() = 0;
  virtual void SetExtraOptions(const Config& config) = 0;

  // --- The format. A change starts all stages anew. ---

  // The rate is 8, 16, 32 or 48 kHz, and holds for both directions.
  virtual int set_sample_rate_hz(int rate) = 0;
  virtual int sample_rate_hz() const = 0;
  // Each is 1 or 2. Two inputs can be mixed into one output.
  virtual int set_num_channels(int input, int output) = 0;
  virtual int num_input_channels() const = 0;
  virtual int num_output_channels() const = 0;
  virtual int set_num_reverse_channels(int channels) = 0;
  virtual int num_reverse_channels() const = 0;

  // --- What is captured ---

  // Changes the frame in place; one of another format is refused and left alone. At 48 kHz only live
  // broadcasts are processed, other frames just get the user's volume and take up the pushed packets.
  virtual int ProcessStream(AudioFrame* frame) = 0;
  // The delay lasts from AnalyzeReverseStream of a sound until ProcessStream of its echo. With the offset it
  // is limited to 0 to 500.
  virtual int set_stream_delay_ms(int delay_ms) = 0;
  virtual int stream_delay_ms() const = 0;
  virtual int set_delay_offset_ms(int offset_ms) = 0;
  virtual int delay_offset_ms() const = 0;
  // The level manager, which is on from the start, measures the voice and steers the microphone's level and
  // the gain control's gain by it.
  virtual void enable_voice_activity_detection(bool enable) = 0;
  // Pauses the level manager.
  virtual void set_output_will_be_muted(bool muted) = 0;
  // To be called for another microphone: the level manager begins anew, from the level that this one has.
  virtual void ForgetMicrophone() = 0;
  virtual int SetTransientSuppressorStatus(bool enable) = 0;
  virtual bool GetTransientSuppressorStatus() const = 0;

  // Takes at most 10 ms of sound, which a later captured frame takes up. The first packet is used once five
  // wait; of more than a hundred, the oldest is dropped.
  virtual int PushAudioPacket(const int16_t* samples, int samples_per_channel, int channels,
                              int sample_rate_hz, FileMixMode mode) = 0;
  // A stereo packet then makes a mono frame stereo.
  virtual void NotifyUsingStereoCodec(bool stereo) = 0;

  // --- What is played ---

  // Takes the frame as the reference. From the first one in stereo on, a mono frame stands for both channels.
  // The intelligibility enhancer and the downlink compression change a mono frame in place.
  virtual int AnalyzeReverseStream(AudioFrame* frame) = 0;
  // Turns down the loudspeaker of devices that are known to need it.
  virtual void ScaleReverseStream(AudioFrame* frame) = 0;
  virtual void PerformFarendVolumeCalculation(const AudioFrame& frame) = 0;
  // Raises quiet sound, unless the enhancer is on.
  virtual int SetDownlinkCompressionStatus(bool enable) = 0;
  // The enhancer raises quiet speech as far as the room's noise asks for. It is on from the start, but for
  // live broadcasts, and works only with the second noise suppressor.
  virtual int SetIntelligibilityStatus(bool enable) = 0;
  // Returns the enhancer's compression ratio, rounded; 0 without an enhancer.
  virtual uint8_t GetIntelligibilityIntensity() const = 0;

  // --- The device ---

  virtual void set_magicId_routing(int magic_id, RoutingMode routing) = 0;
  virtual int get_magicId() const = 0;
  virtual RoutingMode get_routing_mode() const = 0;

  // --- Diagnosis ---

  // Returns 0 to 127 for the sound since the last call for this position.
  virtual int LoudnessOfSignal(LoudnessPosition position) = 0;
  // Returns how many more played frames were analysed than captured ones were processed.
  virtual int get_apm_call_count() const = 0;
  virtual int set_apm_call_count(int count) = 0;
  // Writes the first channel, as raw 16-bit samples, to far_in.pcm, near_in.pcm and near_out.pcm.
  virtual int StartDebugRecording(const char* directory) = 0;
  virtual int StopDebugRecording() = 0;

  // --- The stages. They live as long as the module. ---

  virtual EchoCancellation& echo_cancellation() = 0;
  virtual EchoControlMobile& echo_control_mobile() = 0;
  virtual GainControl& gain_control() = 0;
  virtual HighPassFilter& high_pass_filter() = 0;
  virtual LevelEstimator& level_estimator() = 0;
  virtual NoiseSuppression& noise_suppression() = 0;   // of the upper bands
  virtual NoiseSuppression& noise_suppression2() = 0;  // of the lowest band
  virtual VoiceDetection& voice_detection() = 0;
  virtual BSS& bss() = 0;
  virtual MusicDetection& music_detection() = 0;
  virtual ExceptionDetection& exception_detection() = 0;
};

}  // namespace VoctaRTC
