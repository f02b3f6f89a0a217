#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "modules/audio_coding/neteq/buffers/audio_multi_vector.h"

namespace VoctaRTC {

// Fixed-point routines that the signal operations share. Gains and mix factors are Q14 (16384 is 1.0), their
// changes from sample to sample Q20. `fs_mult` is the sample rate divided by 8000.
class DspHelper {
 public:
  static constexpr int kUnity = 16384;

  static constexpr bool SupportsRate(int sample_rate_hz) {
    return sample_rate_hz == 8000 || sample_rate_hz == 16000 || sample_rate_hz == 32000 ||
           sample_rate_hz == 48000;
  }

  // Scales by a factor that changes by `increment` with each sample, between 0 and 1. Returns the final
  // factor. `in` and `out` may be the same.
  static int RampSignal(const int16_t* in, size_t length, int factor, int increment, int16_t* out);
  static int RampSignal(std::span<int16_t> signal, int factor, int increment) {
    return RampSignal(signal.data(), signal.size(), factor, increment, signal.data());
  }
  // Does the same with every channel. Nothing happens when the part reaches past the end.
  static int RampSignal(AudioMultiVector& signal, size_t start, size_t length, int factor, int increment);
  // Scales by a constant.
  static void ScaleSignal(std::span<int16_t> signal, int factor);
  // Fades from 1 downwards by `slope`.
  static void MuteSignal(std::span<int16_t> signal, int slope);

  // out = factor * in1 + (1 - factor) * in2, the factor falling by `decrement` (Q14) with each sample.
  // Returns the final factor.
  static int CrossFade(const int16_t* in1, const int16_t* in2, size_t length, int factor, int decrement,
                       int16_t* out);

  // How many samples are blended where new sound meets old.
  static constexpr size_t OverlapLength(int sample_rate_hz) { return 5 * (sample_rate_hz / 8000); }
  // Fades from what `tail` holds to `fresh`, over the whole tail.
  static void BlendOverlap(std::span<int16_t> tail, const int16_t* fresh);

  struct Peak {
    int index;
    int16_t value;
  };
  // Finds peaks in a correlation at 4 kHz. Their indices are refined to samples of the full rate, that is
  // 2 * fs_mult for each value. `data` is used up: each peak found is cleared. For a single peak, all
  // `length` values are searched and data[length] is also read; for more, length - 1.
  static void PeakDetection(int16_t* data, int length, int fs_mult, std::span<Peak> peaks);
  // Refines the peak at the middle one of three points, of which `index` is the index.
  static Peak ParabolicFit(const int16_t* points, int fs_mult, int index);

  // Returns the correlation of two signals, from 0 to 1, given the sum of their products and their energies,
  // all scaled alike.
  static int NormalizedCorrelation(int32_t cross, int32_t energy1, int32_t energy2);

  struct Distortion {
    int lag;
    int32_t value;
  };
  // Finds the lag from min_lag to max_lag at which `length` samples differ least from the earlier ones. The
  // first counts among equals. An empty range gives lag -1.
  static Distortion MinDistortion(const int16_t* signal, int min_lag, int max_lag, int length);

  // What brings a sample rate down to 4 kHz.
  struct Decimator {
    int sample_rate_hz;
    int factor;
    int delay;                        // of the filter, in samples
    std::span<const int16_t> filter;  // Q12
  };
  // Returns null for a rate that isn't supported.
  static const Decimator* DecimatorTo4kHz(int sample_rate_hz);
  // Decimates from in[filter length - 1] on. Returns 0, or -1 for another rate or an input that is too short.
  static int DownsampleTo4kHz(std::span<const int16_t> in, std::span<int16_t> out, int sample_rate_hz,
                              bool compensate_delay);
};

}  // namespace VoctaRTC
