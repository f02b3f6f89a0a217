/*
 * Synthesizes the two sines of a telephone key and adds them, the lower one 3 dB weaker. Init
 * picks the frequencies and sets up two recursive oscillators, and Generate then draws one value
 * from each per sample. The oscillators keep their last two values between calls, so successive
 * blocks join without a jump in phase.
 */
#include "modules/audio_coding/neteq/operations/dtmf_tone_generator.h"

#include <cmath>
#include <iterator>
#include <numbers>

#include "modules/audio_coding/neteq/buffers/audio_multi_vector.h"
#include "modules/audio_coding/neteq/operations/dsp_helper.h"

namespace VoctaRTC {
namespace {

// The keys of ITU-T Q.23, by event number.
struct Key {
  int low_hz;
  int high_hz;
};
constexpr Key kKeys[] = {
    {941, 1336}, {697, 1209}, {697, 1336}, {697, 1477}, {770, 1209}, {770, 1336}, {770, 1477}, {852, 1209},
    {852, 1336}, {852, 1477}, {941, 1209}, {941, 1477}, {697, 1633}, {770, 1633}, {852, 1633}, {941, 1633},
};
constexpr int kMaxAttenuation = 36;

}  // namespace

int DtmfToneGenerator::Init(int sample_rate_hz, int event, int attenuation) {
  // Cleared first, so that after a failed Init, Generate refuses to run instead of playing the
  // previous key.
  initialized_ = false;
  if (event < 0 || event >= std::ssize(kKeys) || attenuation < 0 || attenuation > kMaxAttenuation) {
    return kParameterError;
  }
  if (!DspHelper::SupportsRate(sample_rate_hz)) sample_rate_hz = 16000;
  low_ = Start(kKeys[event].low_hz, sample_rate_hz);
  high_ = Start(kKeys[event].high_hz, sample_rate_hz);
  // 0 dB gives 16141, 6 dB 8090 and 20 dB 1614.
  amplitude_ = static_cast<int32_t>(std::lround(16141 * std::pow(10, -attenuation / 20.0)));
  initialized_ = true;
  return 0;
}

int DtmfToneGenerator::Generate(int num_samples, AudioMultiVector* output) {
  constexpr int kMinus3Db = 23171;  // Q15
  if (!initialized_) return kNotInitialized;
  if (num_samples < 0 || output == nullptr) return kParameterError;
  if (output->Channels() > 1) return kStereoNotSupported;

  output->AssertSize(num_samples);
  for (int16_t& sample : (*output)[0].Samples().first(num_samples)) {
    const int low = low_.Next();
    const int high = high_.Next();
    // At their peaks the two add up to about 1.71 * 16384 = 27970, and with the largest amplitude_
    // to about 27550, which still fits in 16 bits.
    const int mixed = (kMinus3Db * low + high * (1 << 15) + (1 << 14)) >> 15;
    sample = static_cast<int16_t>((mixed * amplitude_ + (1 << 13)) >> 14);
  }
  return num_samples;
}

DtmfToneGenerator::Oscillator DtmfToneGenerator::Start(int frequency, int sample_rate_hz) {
  const double w = 2 * std::numbers::pi * frequency / sample_rate_hz;
  // From sin(w) and 0, the recursion gives -sin(w), -sin(2w) and so on, a sine of amplitude 16384.
  return {.coefficient = static_cast<int32_t>(std::lround(32768 * std::cos(w))),
          .history = {static_cast<int16_t>(std::lround(16384 * std::sin(w))), 0}};
}

int16_t DtmfToneGenerator::Oscillator::Next() {
  const auto next = static_cast<int16_t>(((coefficient * history[1] + (1 << 13)) >> 14) - history[0]);
  history = {history[1], next};
  return next;
}

}  // namespace VoctaRTC
