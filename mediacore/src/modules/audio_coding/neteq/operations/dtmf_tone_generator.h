#pragma once

#include <array>
#include <cstdint>

namespace VoctaRTC {

class AudioMultiVector;

// Makes the two tones of a telephone key.
class DtmfToneGenerator {
 public:
  enum Error : int { kNotInitialized = -1, kParameterError = -2, kStereoNotSupported = -3 };

  // `event` as in DtmfEvent, `attenuation` in dB. Returns 0 or kParameterError.
  int Init(int sample_rate_hz, int event, int attenuation);
  void Reset() { initialized_ = false; }
  bool initialized() const { return initialized_; }
  // Writes the samples from the output's start on. Returns their number or an Error.
  int Generate(int num_samples, AudioMultiVector* output);

 private:
  // A sine by recursion: x[n] = 2 cos(w) x[n - 1] - x[n - 2].
  struct Oscillator {
    int32_t coefficient = 0;           // 2 cos(w) in Q14
    std::array<int16_t, 2> history{};  // older, newer

    int16_t Next();
  };
  static Oscillator Start(int frequency, int sample_rate_hz);

  bool initialized_ = false;
  Oscillator low_;
  Oscillator high_;
  int32_t amplitude_ = 0;  // Q14
};

}  // namespace VoctaRTC
