/*
 * Decides how much of each bin survives. UpdateCoherence has to run before Decide, which starts
 * from one minus the coherence it left, sharpens that by the overdrive and then lets a single rule
 * shape all the gains and choose the echo state. The rule is looked up by who talks and by the
 * kind of speaker, and then by its own condition. The averages, the overdrive and the echo state
 * carry over from block to block.
 */
#include "modules/audio_processing/echo_control_mobile/aecm_gains.h"

#include <optional>

#include "common_audio/routing_mode.h"

namespace VoctaRTC::aecm {
namespace {

// What the rules may ask.
struct Case {
  bool device_in(int first, int last) const { return device >= first && device <= last; }
  bool far_is_heard() const { return e.far.smoothed > 1799; }
  // The level has to lie in the upper half of a range wide enough to tell loud from quiet: in one
  // from 2000 to 4000, above 3000.
  bool far_is_loud(int level) const {
    return level > 3000 && e.far.range.span() > 1000 && level > e.far.range.middle();
  }
  // Whether the levels show echo on a handset, although the coherence is low.
  bool is_plain_echo() const {
    const bool near_is_quiet = routing == kRoutingHeadset || e.near.slow < 1.1 * e.far.slow;
    const bool is_explained = coherence > 0.2f && e.near_echo.smoothed < e.near_echo.range.quarter();
    // Up to block 2500 a far end in the top 30% of its range is enough; later the near end's
    // lowest bins must be in the lower half of theirs too.
    const bool far_dominates =
        e.far.smoothed > e.far.range.at(0.7) && (e.low.smoothed < e.low.range.middle() || blocks <= 2500);
    return near_is_quiet && (is_explained || far_dominates);
  }

  const Energies& e;
  float coherence;
  int routing;
  int device;
  int blocks;
  bool echo_rings;
  bool is_shrill;  // much is left in the upper half
};

// The values are bits: RuleFor joins kNear and kFar with an or, which gives 3, kBoth. Another
// order would break the lookup.
enum Talking { kNobody, kNear, kFar, kBoth };
enum Speaker { kHandset, kLoud };  // routings 0 to 2, and 3 and 4

// Both functions are plain pointers, so a lambda in the table can't capture anything; what it
// needs has to come in through Case or the gain.
struct Rule {
  Talking talking;
  Speaker speaker;
  bool (*applies)(const Case&);
  float (*shape)(float gain);
  std::optional<EchoState> state;  // none keeps the previous one
};

// Closes the rules of one pair of talking and speaker. A rule of the same pair placed after it
// would not be reached.
bool Otherwise(const Case&) { return true; }

float Keep(float gain) { return gain; }
float Mute(float) { return 0; }
float Open(float) { return 1; }
float Tenth(float gain) { return 0.1f * gain; }
// Gains below a tenth stay as they are, so bins that are nearly all echo remain closed.
float OpenFromTenth(float gain) { return gain >= 0.1f ? 1 : gain; }
float OpenAboveHalf(float gain) { return gain > 0.5f ? 1 : gain; }

using C = const Case&;
// For rules that set the gains but leave echo_state_ as the last block had it.
constexpr std::nullopt_t kPrevious = std::nullopt;

// The first rule that fits counts.
// clang-format off
constexpr Rule kRules[] = {
    {kNear, kLoud, [](C c) { return c.device_in(2, 14) && !c.far_is_heard(); }, Open, kNearEndOnly},
    {kNear, kLoud, [](C c) { return c.device_in(2, 14) && c.coherence < 0.3f; }, OpenFromTenth, kNearEndOnly},
    {kNear, kLoud, [](C c) { return c.device_in(2, 14); }, Keep, kNearEndOnly},
    {kNear, kLoud, [](C c) { return c.e.low.smoothed > c.e.low.range.quarter(); }, OpenFromTenth, kNearEndOnly},
    {kNear, kLoud, [](C c) { return c.e.far.smoothed < c.e.far.range.middle(); },
     [](float g) { return g >= 0.2f ? 1 : g; }, kNearEndOnly},
    {kNear, kLoud, Otherwise, [](float g) { return g >= 0.5f ? 1 : g; }, kNearEndOnly},
    {kNear, kHandset, [](C c) { return c.coherence > 0.3f; }, Keep, kNearEndOnly},
    {kNear, kHandset, Otherwise, [](float g) { return g >= 0.1f ? 1 : 0.1f; }, kNearEndOnly},

    {kBoth, kHandset, [](C c) { return c.device_in(2, 14); },
     [](float g) { return g > 0.8f ? 1 : std::max(g, 0.3f); }, kDoubleTalk},
    {kBoth, kHandset, [](C c) { return c.coherence > 0.5f; }, Mute, kPrevious},
    {kBoth, kHandset, [](C c) { return c.coherence > 0.3f; }, Keep, kPrevious},
    {kBoth, kHandset, Otherwise, [](float g) { return g > 0.8f ? 1 : std::max(g, 0.5f); }, kPrevious},
    {kBoth, kLoud, [](C c) { return c.device_in(2, 18) && c.coherence > 0.3f && c.far_is_loud(c.e.far.smoothed); },
     Tenth, kDoubleTalk},
    {kBoth, kLoud, [](C c) { return c.device_in(2, 18) && c.coherence > 0.3f && c.far_is_loud(c.e.far.slow); },
     Tenth, kDoubleTalk},
    {kBoth, kLoud, [](C c) { return c.device_in(2, 18); }, OpenAboveHalf, kDoubleTalk},
    {kBoth, kLoud, [](C c) { return c.is_shrill; }, Mute, kDoubleTalk},
    {kBoth, kLoud, Otherwise, OpenAboveHalf, kDoubleTalk},

    {kFar, kLoud, Otherwise, Mute, kEchoOnly},
    {kFar, kHandset, [](C c) { return c.coherence > 0.4f || c.is_plain_echo(); }, Mute, kEchoOnly},
    {kFar, kHandset, Otherwise, [](float g) { return g < 0.05f ? 0 : g; }, kEchoOnly},

    {kNobody, kLoud, [](C c) { return c.echo_rings; }, Mute, kEchoOnly},
    {kNobody, kLoud, [](C c) { return !c.far_is_heard(); }, Open, kNearEndOnly},
    {kNobody, kLoud, [](C c) { return c.coherence > 0.4f; }, Mute, kNoEcho},
    {kNobody, kLoud, Otherwise, [](float g) { return g > 0.1f ? 1.0f : 0; }, kNoEcho},
    {kNobody, kHandset, [](C c) { return c.coherence > 0.5f && c.device == 3; }, Tenth, kEchoOnly},
    {kNobody, kHandset, [](C c) { return c.coherence > 0.5f; }, Mute, kEchoOnly},
    {kNobody, kHandset, [](C c) { return c.coherence > 0.3f; }, Keep, kNoEcho},
    {kNobody, kHandset, [](C c) { return c.echo_rings; }, [](float g) { return g <= 0.2f ? 0 : g; }, kNoEcho},
    {kNobody, kHandset, Otherwise, OpenFromTenth, kNoEcho},
};
// clang-format on

const Rule& RuleFor(const TalkDetector& talk, const Case& situation) {
  const int talking = (talk.far_active() ? kFar : kNobody) | (talk.near_active() ? kNear : kNobody);
  const Speaker speaker = situation.routing >= kRoutingSpeakerphone ? kLoud : kHandset;
  // The result is used without a check for the end, so all eight pairs of talking and speaker need
  // a rule that fits in any case.
  return *std::ranges::find_if(kRules, [&](const Rule& rule) {
    return rule.talking == talking && rule.speaker == speaker && rule.applies(situation);
  });
}

// Some devices ring at the top of the band.
void ShapeForDevice(int device, Bins& gains) {
  constexpr int kFirstBin = 48;
  // The end is exclusive: device 61 loses bins 48 to 56, devices 46 and 51 bins 48 to 64. For
  // others it is 0 and the loop doesn't run.
  const int end = device == 46 || device == 51 ? kBins : (device == 61 ? 57 : 0);
  for (int k = kFirstBin; k < end; ++k) gains[k] *= 0.3f;
}

}  // namespace

// With powers of zero the first block would look fully coherent whatever it held, since the
// averages would then hold that block alone. Starting from 1/64, a first block with both powers at
// 1/64 gives only 0.07 * 0.07 = 0.0049.
GainDecision::GainDecision() {
  far_power_.fill(1.0f / 64);
  near_power_.fill(1.0f / 64);
}

float GainDecision::UpdateCoherence(const Spectrum& far, const Spectrum& near, float near_unit) {
  constexpr float kMinFarPower = 0.00366211f;
  const auto smooth = [](float& average, float value) { average = 0.93f * average + 0.07f * value; };
  Vectorized([&, far_unit = far.unit()] {
    for (int k = 0; k < kBins; ++k) {
      const float x_re = far.re[k] * far_unit, x_im = far.im[k] * far_unit;
      const float d_re = near.re[k] * near_unit, d_im = near.im[k] * near_unit;
      // Sums the far end times the conjugate of the near end. A steady phase between the two
      // builds up over the blocks, a changing one cancels out, and that is what separates echo
      // from other sound.
      smooth(cross_.re[k], d_re * x_re + d_im * x_im);
      smooth(cross_.im[k], x_im * d_re - d_im * x_re);
      // The floor makes the coherence sink when the far end is nearly silent, so its faint noise
      // doesn't count as echo.
      smooth(far_power_[k], std::max(x_re * x_re + x_im * x_im, kMinFarPower));
      smooth(near_power_[k], d_re * d_re + d_im * d_im);
      coherence_[k] = std::min(cross_.Power(k) / (near_power_[k] * far_power_[k] + 1e-10f), 1.0f);
    }
  });
  return Mean(std::span(coherence_).subspan(4, 21));
}

Bins GainDecision::Decide(const Observation& block, const TalkDetector& talk, const Spectrum& near,
                          int blocks, int rate_factor) {
  Bins gains;
  for (int k = 0; k < kBins; ++k) gains[k] = 1 - coherence_[k];
  // Bins 4 to 15 speak for the whole block: their median drives the overdrive, and their upper
  // quartile goes into the suppression of all bins.
  const aec::SortedBand band(std::span(gains).subspan(4, 12));
  overdrive_.Update(band.median(), -9, 1, rate_factor);
  aec::VoctaRtcAec_OverdriveAndSuppress(gains, band.upper_quartile(), overdrive_.value());
  // Comes before the rule, which reads these levels through is_shrill. Measured after it, a muting
  // rule would lower the very levels that it was chosen by.
  UpdateBandStatistics(gains, near);

  const Rule& rule = RuleFor(talk, {.e = block.energies,
                                    .coherence = block.coherence,
                                    .routing = block.routing,
                                    .device = block.device,
                                    .blocks = blocks,
                                    .echo_rings = talk.echo_rings(),
                                    .is_shrill = high_band_ratio_ > 0.8f || upper_level_ > 100});
  std::ranges::transform(gains, gains.begin(), rule.shape);
  echo_state_ = rule.state.value_or(echo_state_);
  // Comes last, so that a rule that opens the gains can't undo it: a gain of 1 still ends at 0.3.
  ShapeForDevice(block.device, gains);
  return gains;
}

// Measures bands of eight bins, of which the first lacks its lowest two.
void GainDecision::UpdateBandStatistics(const Bins& gains, const Spectrum& near) {
  Bins kept;
  for (int k = 0; k < kBins; ++k) kept[k] = gains[k] * near.magnitudes[k] * near.unit();
  const std::span<const float> bins = kept;
  // Bins 8 to 31 make up three bands, so their mean counts three times against the single one
  // below.
  lower_level_ = 0.9f * lower_level_ + 0.1f * (Mean(bins.subspan(2, 6)) + 3 * Mean(bins.subspan(8, 24))) / 4;
  upper_level_ = 0.9f * upper_level_ + 0.1f * Mean(bins.subspan(32, 32));
  // With a lower level of zero the ratio is infinite or not a number, and would stay in the
  // average for good.
  if (const float ratio = upper_level_ / lower_level_; std::isfinite(ratio)) {
    high_band_ratio_ = 0.9f * high_band_ratio_ + 0.1f * ratio;
  }
}

// For the first 1000 blocks the high band stays shut, whoever talks.
float GainDecision::HighBandGain(const TalkDetector& talk, int device, int blocks) {
  if (talk.far_active() || !talk.near_active() || blocks < 1000) return 0;
  return device == 9 || device == 14 ? 0.1f : 1;
}

}  // namespace VoctaRTC::aecm
