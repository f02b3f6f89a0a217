#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "modules/audio_coding/neteq/buffers/audio_multi_vector.h"

namespace VoctaRTC {

class BackgroundNoise;

// Changes the length of decoded sound by one pitch period, and leaves its pitch.
class TimeStretch {
 public:
  enum ReturnCodes : int {
    kSuccess = 0,
    kSuccessLowEnergy = 1,  // there was no speech to spoil
    kNoStretch = 2,         // the periods aren't alike
    kError = -1,            // too little sound
  };
  struct Result {
    ReturnCodes code;
    size_t length_change;  // samples of each channel removed or added
  };

  virtual ~TimeStretch() = default;

 protected:
  // What is found around 15 ms after the input's start, where it's stretched.
  struct Analysis {
    size_t pitch_period;
    int correlation;  // of the periods before and after, in Q14; 0 for passive speech
    bool active_speech;
  };

  TimeStretch(int sample_rate_hz, size_t channels, const BackgroundNoise& background_noise);

  // Appends the interleaved input to the output, stretched if the subclass agrees.
  Result Process(std::span<const int16_t> input, AudioMultiVector* output);
  static Result PassThrough(std::span<const int16_t> input, ReturnCodes code, AudioMultiVector* output);
  // Just under 30 ms are needed.
  bool IsLongEnough(std::span<const int16_t> input) const;

  // The longest period that may be removed or added where there is no speech, in an input of this length.
  virtual size_t MaxPeriodForPassiveSpeech(size_t length) const = 0;
  virtual bool CanStretch(const Analysis& analysis) const = 0;
  // Where to leave the input and where to enter it again, in samples of each channel. The last period before
  // the one fades into the first period after the other.
  struct Splice {
    size_t leave;
    size_t enter;
  };
  virtual Splice FindSplice(size_t pitch_period) const = 0;

  size_t channels() const { return channels_; }
  size_t samples_15ms() const { return 120 * fs_mult_; }

 private:
  Analysis Analyze(std::span<const int16_t> signal) const;
  int FindPitchPeriod(std::span<const int16_t> signal) const;
  bool IsSpeech(int32_t energy1, int32_t energy2, int pitch_period, int scaling) const;

  const int sample_rate_hz_;
  const int fs_mult_;
  const size_t channels_;
  const BackgroundNoise& background_noise_;
  AudioMultiVector input_;
};

}  // namespace VoctaRTC
