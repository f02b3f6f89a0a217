/*
 * Recognises acoustic feedback as a lone, lasting peak in the spectrum and turns it down. For each
 * block Analyze finds the two highest bins, judges the highest by its surroundings and history,
 * and then adjusts a gain and a howling level. Attenuate applies that gain to the samples, but
 * only while the level says that it howls. The gain changes within blocks, the level over hundreds
 * of them.
 */
#include "modules/audio_processing/detectors/howling_detector.h"

#include <algorithm>
#include <cmath>

namespace VoctaRTC {
namespace {

using aec::Bins;

constexpr int kLastBin = 62;
constexpr float kBinHz = 125;
constexpr float kCountedMagnitude = 130000;
constexpr float kCandidateMagnitude = 160000;
constexpr float k15Db = 5.6234136f;
constexpr float k3Db = 1.4125376f;
constexpr float kVoiceProbability = 0.9f;

struct Peak {
  float position;
  float magnitude;
};

// The top of a parabola through the bin and its neighbours.
Peak Refined(const Bins& m, int bin) {
  // Magnitudes 2, 4 and 3 give a bend of -3 and a slope of 0.5: the top lies 0.17 bins above the
  // middle one and is 4.04 high.
  const float bend = m[bin - 1] + m[bin + 1] - 2 * m[bin];
  const float slope = (m[bin + 1] - m[bin - 1]) / 2;
  const float offset = std::abs(bend) >= 1 ? slope / bend : 0;
  return {static_cast<float>(bin) - offset, m[bin] - slope * offset / 2};
}

int BinWithin(float position, float first, float last) {
  return static_cast<int>(std::clamp(position, first, last));
}

// Whether the peak is `threshold` times as high as its harmonics: a voice has them, feedback doesn't.
bool PHPR(const Bins& m, const Peak& peak, float threshold) {
  return std::ranges::all_of(std::array{0.5f, 2.0f, 3.0f}, [&](float ratio) {
    // A peak at 16 is compared with bins 8, 32 and 48. The limits keep both neighbours of i in
    // range.
    const int i = BinWithin(ratio * peak.position + 0.5f, 2, kLastBin);
    return peak.magnitude / (std::max({m[i - 1], m[i], m[i + 1]}) + 0.01f) >= threshold;
  });
}

// Whether the peak is `threshold` times as high as its neighbours.
bool PNPR(const Bins& m, const Peak& peak, float threshold) {
  return std::ranges::all_of(std::array{-4, -3, -2, -1, 1, 2, 3, 4}, [&](int offset) {
    const float x = peak.position + static_cast<float>(offset);
    const int below = BinWithin(x, 1, kLastBin + 1);
    const int above = BinWithin(x + 1, 1, kLastBin + 1);
    const float neighbour = m[below] + (m[above] - m[below]) * (x - static_cast<float>(below));
    return peak.magnitude / (neighbour + 0.01f) >= threshold;
  });
}

}  // namespace

void HowlingDetector::Analyze(const Bins& power, float voice_probability) {
  Bins m = aec::Roots(power);
  // Bin 0 is where both searches start. As zero it loses to any bin that holds something.
  m[0] = 0;
  int highest = 0;
  int second = 0;
  for (int k = 1; k <= kLastBin; ++k) {
    // A bin enters as the second and is swapped up if it beats the highest, which thereby becomes
    // the second.
    if (m[k] > m[second]) second = k;
    if (m[second] > m[highest]) std::swap(highest, second);
  }
  // The counts must be brought up to date before the persistence check reads them, and both
  // verdicts must be known before gain and level change.
  UpdateMaxFreqCount(highest, second, m[highest] > kCountedMagnitude);
  const bool is_persistent = CheckMaxFreqPersistence();
  frequency_hz_ = static_cast<float>(highest) * kBinHz;

  // The first condition also makes sure that Refined has a bin on either side.
  const bool is_candidate = highest >= 4 && m[highest] >= kCandidateMagnitude &&
                            voice_probability <= kVoiceProbability && PHPR(m, Refined(m, highest), k15Db) &&
                            PNPR(m, Refined(m, highest), k3Db);
  const bool is_steady = UpdateFullbandHowling(is_candidate, highest);
  block_howls_ = is_candidate || is_persistent;
  UpdateGain(is_persistent && is_steady, voice_probability);
  UpdateState(is_persistent || is_steady);
}

void HowlingDetector::UpdateMaxFreqCount(int highest, int second, bool is_loud) {
  for (const int bin : {highest, second}) {
    if (is_loud && bin >= kFirstHighBin) ++high_bins_[bin - kFirstHighBin].peak_count;
  }
  // A bin that peaks in each block approaches 99 and passes 10 at the 11th block.
  for (HighBin& bin : high_bins_) bin.peak_count *= 0.99f;
}

bool HowlingDetector::CheckMaxFreqPersistence() {
  bool is_persistent = false;
  for (HighBin& bin : high_bins_) {
    bin.frequent = (bin.frequent << 1).set(0, bin.peak_count >= 10);
    is_persistent |= bin.frequent.count() >= 22;
  }
  return is_persistent;
}

// Whether the same bin has been a candidate often.
bool HowlingDetector::UpdateFullbandHowling(bool is_candidate, int bin) {
  // A candidate in another bin wipes the history, while a block without a candidate only adds a
  // zero to it.
  if (is_candidate && std::exchange(candidate_bin_, bin) != bin) candidates_.reset();
  candidates_ = (candidates_ << 1).set(0, is_candidate);
  return candidates_.count() > 5;
}

void HowlingDetector::UpdateGain(bool is_sure, float voice_probability) {
  if (block_howls_) {
    // From 1, the lowest gain takes 7 sure blocks, or 56 of the others.
    gain_ *= is_sure ? 0.5f : 0.92f;
  } else {
    // Without a voice the way back from 0.01 to 1 takes about 2300 blocks; a clear voice gets full
    // gain at once.
    gain_ = voice_probability > 0.95f ? 1 : gain_ * 1.002f;
  }
  // The lower limit also keeps the gain from reaching 0, from which no factor could raise it.
  gain_ = std::clamp(gain_, 0.01f, 1.0f);
}

void HowlingDetector::UpdateState(bool howls) {
  constexpr int kBlocksPerRise = 100;
  constexpr int kBlocksPerFall = 1250;
  if (!howls) {
    // Quiet blocks count only while it howls, and each howling block starts their count anew.
    if (!is_howling() || ++quiet_blocks_ < kBlocksPerFall) return;
    quiet_blocks_ = 0;
    level_ = std::max(level_ - 2, 0);
    return;
  }
  quiet_blocks_ = 0;
  if (is_howling() && ++howling_blocks_ < kBlocksPerRise) return;
  howling_blocks_ = 0;
  // The first howling block sets 1 without waiting; each further 100 lead to 3, 5 and 7.
  level_ = is_howling() ? std::min(level_ + 2, 7) : 1;
  has_new_frequency_ = true;
}

void HowlingDetector::Attenuate(std::span<int16_t> low_band, std::span<int16_t> high_band,
                                float voice_probability) {
  if (!is_howling()) return;
  float before = 0;
  float after = 0;
  for (int16_t& sample : low_band) {
    before += static_cast<float>(sample * sample);
    sample = static_cast<int16_t>(sample * gain_);
    after += static_cast<float>(sample * sample);
  }
  // The high band is silenced rather than scaled, whatever the gain.
  std::ranges::fill(high_band, 0);
  // The ratio is one of energies: 0.707 corresponds to a gain of about 0.84.
  if (voice_probability > kVoiceProbability && after / (before + 0.01f) < 0.707f) ++attenuated_frames_;
}

}  // namespace VoctaRTC
