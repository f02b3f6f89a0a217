/*
 * Scales samples by a gain and bends the result with a curve, so that even full scale at the
 * highest gain ends just below full scale. Both entry points share Scale: Limit takes away a part
 * that grows with the level, and ToSample rounds and clamps. The gain may be set from another
 * thread, so each call reads it once and uses that value throughout.
 */
#include "modules/audio_processing/stages/universal_gain_processor.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "common_audio/audio_frame.h"
#include "modules/audio_processing/audio_buffer.h"

namespace VoctaRTC {
namespace {

constexpr float kMaxGain = 4;
constexpr float kFrameBoost = 1.1f;  // makes up for what the curve takes from quiet sound
constexpr float kStepsPerFullScale = 32;

// How much is taken away, by the absolute value in steps.
constexpr std::array<float, 129> kReduction = {
    0.0577280f, 0.0578960f, 0.0583997f, 0.0592385f, 0.0604113f, 0.0619165f, 0.0637522f, 0.0659160f,
    0.0684051f, 0.0712162f, 0.0743456f, 0.0777894f, 0.0815429f, 0.0856014f, 0.0899595f, 0.0946117f,
    0.0995518f, 0.1047736f, 0.1102703f, 0.1160348f, 0.1220597f, 0.1283373f, 0.1348595f, 0.1416182f,
    0.1486046f, 0.1558099f, 0.1632251f, 0.1708407f, 0.1786472f, 0.1866350f, 0.1947939f, 0.2031139f,
    0.2115848f, 0.2201962f, 0.2289375f, 0.2377982f, 0.2467675f, 0.2558348f, 0.2649891f, 0.2742198f,
    0.2835160f, 0.2928670f, 0.3022619f, 0.3116900f, 0.3211408f, 0.3306037f, 0.3400683f, 0.3495242f,
    0.3589614f, 0.3683700f, 0.3777401f, 0.3870621f, 0.3963269f, 0.4055252f, 0.4146482f, 0.4236875f,
    0.4326348f, 0.4414822f, 0.4502221f, 0.4588472f, 0.4673507f, 0.4757261f, 0.4839672f, 0.4920685f,
    0.5000246f, 0.5078305f, 0.5154820f, 0.5229751f, 0.5303062f, 0.5374722f, 0.5444707f, 0.5512995f,
    0.5579569f, 0.5644419f, 0.5707537f, 0.5768922f, 0.5828577f, 0.5886510f, 0.5942733f, 0.5997264f,
    0.6050125f, 0.6101342f, 0.6150947f, 0.6198973f, 0.6245461f, 0.6290454f, 0.6333998f, 0.6376146f,
    0.6416950f, 0.6456468f, 0.6494759f, 0.6531886f, 0.6567914f, 0.6602908f, 0.6636938f, 0.6670071f,
    0.6702378f, 0.6733928f, 0.6764790f, 0.6795033f, 0.6824725f, 0.6853929f, 0.6882710f, 0.6911126f,
    0.6939233f, 0.6967082f, 0.6994718f, 0.7022180f, 0.7049501f, 0.7076706f, 0.7103810f, 0.7130819f,
    0.7157729f, 0.7184523f, 0.7211174f, 0.7237638f, 0.7263857f, 0.7289757f, 0.7315248f, 0.7340218f,
    0.7364540f, 0.7388061f, 0.7410606f, 0.7431977f, 0.7451950f, 0.7470274f, 0.7486667f, 0.7500817f,
    0.7512381f,
};

float Limit(float x) {
  // An x of 1 is step 32, which loses 0.212 and gives 0.788; an x of 4 is step 128, which loses
  // 0.751 and gives 0.995.
  const float position =
      std::min(std::abs(x) * kStepsPerFullScale, static_cast<float>(kReduction.size() - 1));
  // Step 128 has no entry after it. It is reached from 127 with a fraction of 1, so index + 1
  // stays in the table.
  const auto index = std::min(static_cast<size_t>(position), kReduction.size() - 2);
  const float below = kReduction[index];
  const float above = kReduction[index + 1];
  return x * (1 - std::lerp(below, above, position - static_cast<float>(index)));
}

int16_t ToSample(float x) {
  // The two signs have different factors because 16 bits reach from -32768 to 32767.
  return static_cast<int16_t>(std::lround(x > 0 ? std::min(x, 1.0f) * 32767 : std::max(x, -1.0f) * 32768));
}

// A gain of 0 is not in this range: it has to mute. From 2 up the curve applies, so 2 makes quiet
// sound 1.88 times as loud.
bool ChangesNothing(float gain) { return gain > 0 && gain < 2; }

void Scale(std::span<int16_t> samples, float gain) {
  const float factor = gain / 32768;
  for (int16_t& sample : samples) sample = ToSample(Limit(static_cast<float>(sample) * factor));
}

}  // namespace

void UniversalGainProcessor::ProcessAudioBuffer(AudioBuffer& audio) const {
  const float gain = gain_;
  if (ChangesNothing(gain)) return;
  // With the gain read anew for each channel, a change in between would leave the channels at
  // different levels.
  for (int channel = 0; channel < audio.num_channels(); ++channel) Scale(audio.data(channel), gain);
}

void UniversalGainProcessor::ProcessAudioFrame(AudioFrame& frame) const {
  const float gain = gain_;
  // The boost is capped at the end of the curve: a gain of 4 stays 4 instead of 4.4.
  if (!ChangesNothing(gain)) Scale(Samples(frame), std::min(gain * kFrameBoost, kMaxGain));
}

}  // namespace VoctaRTC
