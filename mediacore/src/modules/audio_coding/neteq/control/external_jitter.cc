#include "modules/audio_coding/neteq/control/external_jitter.h"

#include <algorithm>

#include "modules/audio_coding/codecs/audio_profile.h"

namespace VoctaRTC {
namespace {

constexpr int kBoostedCalls = 4;

bool IsAudience() {
  const AudioProfile& profile = AudioProfile::Current();
  return profile.IsLiveBroadcast() && profile.GetBool("audienceMode", false);
}

int Blend(float weight, int latest, int smoothed) {
  return static_cast<int>(weight * static_cast<float>(latest) +
                          (1.0f - weight) * static_cast<float>(smoothed));
}

}  // namespace

std::optional<int> ExternalJitter::Update(int jitter_ms, bool flagged, int callers_minimum_ms) {
  if (flagged)
    boost_countdown_ = kBoostedCalls;
  else if (Boosted())
    --boost_countdown_;
  if (jitter_ms < 0) return std::nullopt;

  Smooth(std::max(jitter_ms, kMinimumMs));
  const int minimum_ms = std::max(smoothed_ms_, kMinimumMs);
  if (!Boosted() || !IsAudience()) return minimum_ms;
  UpdateAudienceMinimum(jitter_ms, callers_minimum_ms);
  return std::max(minimum_ms, audience_minimum_ms_);
}

void ExternalJitter::Smooth(int jitter_ms) {
  const int max_rise_ms = Boosted() ? 1600 : 800;
  last_capped_ms_ = std::min(jitter_ms, last_capped_ms_ + max_rise_ms);
  const float weight = !Boosted() ? 0.2f : last_capped_ms_ > smoothed_ms_ ? 0.5f : 0.08f;
  smoothed_ms_ = Blend(weight, last_capped_ms_, smoothed_ms_);
}

void ExternalJitter::UpdateAudienceMinimum(int jitter_ms, int callers_minimum_ms) {
  const int64_t now = clock_.TimeInMilliseconds();
  int32_t& minimum = audience_minimum_ms_;
  minimum = std::max(minimum, callers_minimum_ms);
  if (jitter_ms >= std::max(minimum - 400, callers_minimum_ms)) {
    audience_timer_start_ms_ = now;
    audience_timer_length_ms_ = 80'000;
  }
  if (audience_timer_start_ms_ && now - *audience_timer_start_ms_ > audience_timer_length_ms_) {
    minimum = std::max(minimum - 300, callers_minimum_ms);
    audience_timer_start_ms_ = now;
    audience_timer_length_ms_ = minimum - 300 > 1999 ? std::max(audience_timer_length_ms_ - 20'000, 12'000)
                                                     : std::max(audience_timer_length_ms_ - 10'000, 20'000);
  } else if (jitter_ms >= minimum) {
    int grown = minimum + std::min(jitter_ms - minimum + 200, 600);
    if (grown < 2000) grown = std::min(minimum + std::min(jitter_ms - minimum + 300, 600), 2000);
    minimum = std::min(grown, 3200);
  }
}

}  // namespace VoctaRTC
