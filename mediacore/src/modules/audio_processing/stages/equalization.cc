/*
 * Splits the sound into octave bands, weights each and joins them again, sample by sample.
 * Equalization decides when this happens: a howl lowers the two bands around its frequency for
 * good, and the filter itself runs only for a speakerphone. GraphicEQ keeps the lowered gains in
 * user_gain and derives the working gain from them and the factors for the rate, so each change of
 * either must end in UpdateInternalBandGains.
 */
#include "modules/audio_processing/stages/equalization.h"

#include <algorithm>

#include "common_audio/audio_util.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

// The index here is the band number in GraphicEQ at every rate. A warp of 0 centres a band on a
// quarter of the rate: band 8 (8000 Hz) at 32 kHz, and band 7 (4000 Hz) at 16 kHz, where the first
// warp is dropped.
constexpr float kBandHz[] = {31, 62, 125, 250, 500, 1000, 2000, 4000, 8000, 16000};

// The coefficients for 32 kHz; each halving of the rate drops the first.
constexpr float kWarpCoef32k[] = {-0.994140625f,  -0.98828125f, -0.9755859375f,
                                  -0.9521484375f, -0.90625f,    -0.8203125f,
                                  -0.66796875f,   -0.4140625f,  0,
                                  0.267578125f};

// The bands overlap: with these factors, equal gains give a flat response.
constexpr float kGainModifier8k[] = {1.9885765f, -3.2857454f, 3.6611984f, -3.6824417f,
                                     3.4492574f, -2.9512599f, 3.1465495f, -2.3261347f};
constexpr float kGainModifier16k[] = {1.8531741f,  -3.1596227f, 3.6889894f,  -3.7678974f, 3.7087917f,
                                      -3.4553101f, 2.9524543f,  -3.1467681f, 2.3261886f};
constexpr float kGainModifier32k[] = {1.9330411f,  -3.0789764f, 3.5382757f,  -3.7965486f, 3.7948928f,
                                      -3.7153697f, 3.4568162f,  -2.9527512f, 3.1468225f,  -2.3262019f};

constexpr int kLastNarrowBand = 4;
constexpr float kMinus3Db = 0.70710677f;

// An empty result also empties warps_, and that is what turns the equaliser off at other rates.
std::span<const float> GainModifiers(int sample_rate_hz) {
  if (sample_rate_hz == 8000) return kGainModifier8k;
  if (sample_rate_hz == 16000) return kGainModifier16k;
  if (sample_rate_hz == 32000) return kGainModifier32k;
  Trace::Add(kTraceError, kTraceAudioProcessing, -1, "Graphic EQ module only handles 8k, 16k & 32k signal");
  return {};
}

}  // namespace

float GraphicEQ::AllPassPair::Next(float in, float warp) {
  const float middle = warp * (in - middle_) + in_;
  // Needs the middle value of the sample before, so middle_ is replaced only afterwards.
  out_ = warp * (middle - out_) + middle_;
  middle_ = middle;
  in_ = in;
  return out_;
}

GraphicEQ::GraphicEQ(int sample_rate_hz) { ResetSampleRate(sample_rate_hz); }

void GraphicEQ::ResetSampleRate(int sample_rate_hz) {
  // The user gains stay: a band keeps its frequency when the rate changes.
  gain_modifiers_ = GainModifiers(sample_rate_hz);
  warps_ = std::span(kWarpCoef32k).last(gain_modifiers_.size());
  UpdateInternalBandGains();
}

void GraphicEQ::UpdateInternalBandGains() {
  for (size_t i = 0; i < gain_modifiers_.size(); ++i)
    bands_[i].gain = bands_[i].user_gain * gain_modifiers_[i];
}

void GraphicEQ::IncreaseSuppression(int band) {
  if (band < 0 || band >= std::ssize(warps_)) return;
  // Band 3 lowers bands 0 to 3, while band 6 lowers only itself.
  for (int i = band > kLastNarrowBand ? band : 0; i <= band; ++i) bands_[i].user_gain *= kMinus3Db;
  UpdateInternalBandGains();
}

void GraphicEQ::ProcessEqualization(std::span<float> samples) {
  if (warps_.empty()) return;
  for (float& sample : samples) {
    float rest = sample;
    float joined = 0;
    for (size_t i = 0; i < warps_.size(); ++i) {
      Band& band = bands_[i];
      const float half = rest / 2;
      const float turned = band.split.Next(half, warps_[i]);
      // At the band's centre the pair inverts the signal: turned is -half, so the band takes
      // everything and rest becomes 0. Far from it turned is close to half, and rest passes on to
      // the next band.
      const float part = (turned - half) / 2 * band.gain;
      rest = half + turned;
      // The bands joined so far go through an all-pass of the same warp, which keeps them in phase
      // with the band that is added.
      joined = joined / 2 - part + band.join.Next(joined / 2 + part, warps_[i]);
    }
    sample = joined;
  }
}

void Equalization::ReInitialize(int sample_rate_hz) {
  sample_rate_hz_ = sample_rate_hz;
  if (equalizer_) equalizer_->ResetSampleRate(sample_rate_hz);
}

void Equalization::Enable(bool enable) {
  // The equaliser is made once and outlives being disabled, with what it has lowered. As only this
  // method sets enabled_, ProcessStream can rely on equalizer_ being there.
  enabled_ = enable;
  if (enable && !equalizer_) equalizer_.emplace(sample_rate_hz_);
}

int Equalization::MapFrequencySubband(float hz) {
  return static_cast<int>(std::ranges::upper_bound(kBandHz, hz) - kBandHz);
}

void Equalization::IncreaseSubbandSuppression(int band) {
  if (equalizer_) equalizer_->IncreaseSuppression(band);
}

void Equalization::ProcessStream(AudioBuffer& audio, bool howling, bool active, float howling_hz) {
  if (!enabled_) return;
  if (howling && active) {
    // A howl at 3000 Hz maps to band 7 (4000 Hz), so bands 7 and 6 go down. At 300 Hz it is bands
    // 0 to 4, then 0 to 3 once more. A number beyond either end is ignored by IncreaseSuppression.
    const int band = MapFrequencySubband(howling_hz);
    IncreaseSubbandSuppression(band);
    IncreaseSubbandSuppression(band - 1);
  }
  // Comes after the howl is dealt with, so that one heard under another routing counts too.
  if (apm_.get_routing_mode() != kRoutingSpeakerphone) return;
  if (const int rate = audio.samples_per_channel() * 100; rate != sample_rate_hz_) ReInitialize(rate);

  const AudioBuffer::Samples samples = audio.data(0);
  float block[AudioBuffer::kMaxFrameLength];
  S16ToFloat(samples.data(), samples.size(), block);
  equalizer_->ProcessEqualization({block, samples.size()});
  FloatToS16(block, samples.size(), samples.data());
}

}  // namespace VoctaRTC
