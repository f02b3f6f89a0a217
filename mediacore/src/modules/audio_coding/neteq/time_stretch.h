#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "modules/audio_coding/neteq/audio_multi_vector.h"

namespace VoctaRTC {

class BackgroundNoise;

// Changes the length of decoded sound by one pitch period, without changing its pitch.
class TimeStretch {
 public:
  enum ReturnCodes : int {
    kSuccess = 0,
    kSuccessLowEnergy = 1,  // there was no speech to spoil
    kNoStretch = 2,         // the periods aren't alike
    kError = -1,
  };
  struct Result {
    ReturnCodes code;
    size_t length_change;  // samples of each channel removed or added
  };

  virtual ~TimeStretch() = default;

 protected:
  // What the analysis found about the interleaved input, which is stretched at 15 ms.
  struct Analysis {
    size_t pitch_period;
    int correlation;  // of the periods before and after 15 ms, in Q14
    bool active_speech;
  };

  TimeStretch(int sample_rate_hz, size_t channels, const BackgroundNoise& background_noise);

  // Appends the input to the output, stretched if it can be. The input must be 30 ms long at least.
  Result Process(std::span<const int16_t> input, AudioMultiVector* output);
  // Passes the input through.
  static Result PassThrough(std::span<const int16_t> input, AudioMultiVector* output, ReturnCodes code);
  bool LongEnough(std::span<const int16_t> input) const {
    return input.size() / channels_ >= static_cast<size_t>(239 * fs_mult_);
  }

  virtual size_t PeriodForPassiveSpeech(size_t pitch_period, size_t length) const = 0;
  virtual bool CanStretch(const Analysis& analysis) const = 0;
  virtual void Stretch(std::span<const int16_t> input, size_t pitch_period, AudioMultiVector* output) = 0;

  // Appends `old_part` to the output, then fades over its whole end into `new_part`, which is as long as the
  // pitch period, and goes on with `rest`. All are interleaved.
  void Splice(std::span<const int16_t> old_part, std::span<const int16_t> new_part,
              std::span<const int16_t> rest, AudioMultiVector* output);

  const int sample_rate_hz_;
  const int fs_mult_;
  const size_t channels_;
  const size_t samples_15ms_;  // of each channel

 private:
  static constexpr int kCorrelationLength = 50;  // at 4 kHz
  static constexpr int kMinLag = 10;
  static constexpr int kMaxLag = 60;
  static constexpr int kDownsampledLength = kCorrelationLength + kMaxLag;

  Analysis Analyze(std::span<const int16_t> signal) const;
  int FindPitchPeriod(std::span<const int16_t> signal) const;
  bool SpeechDetection(int32_t energy1, int32_t energy2, int pitch_period, int scaling) const;

  const BackgroundNoise& background_noise_;
  AudioMultiVector interleaved_input_;  // its channels, when there are several
  AudioMultiVector faded_;
};

}  // namespace VoctaRTC
