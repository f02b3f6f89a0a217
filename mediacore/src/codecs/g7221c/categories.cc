/*
 * Shares a frame's bits among regions by making one region after another coarser. `categorize`
 * puts the possible steps in order, walks along them until the expected size fits or they run out,
 * and keeps 31 steps around that point; `rate_adjust_categories` then takes as many of these as
 * the control says.
 */
#include "codecs/g7221c/categories.h"

#include <algorithm>

namespace g7221c {
namespace {

constexpr int kControlAtExpected = 16;
constexpr int kPowersPerCategory = 2;

using Steps = std::array<uint8_t, kMaxRegions * kCodedCategories>;

// All steps from a category to the next, by the region's power plus twice its category; among equals the
// higher region first.
Steps OrderSteps(std::span<const int> powers) {
  constexpr int kKeys = kPowers + kPowersPerCategory * kCodedCategories;
  const auto for_each_step = [&](const auto& visit) {
    for (int region = static_cast<int>(powers.size()) - 1; region >= 0; --region) {
      for (int c = 0; c < kCodedCategories; ++c)
        visit(region, powers[region] - kMinPower + kPowersPerCategory * c);
    }
  };
  // Counts sit one place up, so the running sum leaves in places[key] the first free slot for that
  // key.
  std::array<int, kKeys + 1> places{};
  for_each_step([&](int, int key) { ++places[key + 1]; });
  for (int key = 1; key <= kKeys; ++key) places[key] += places[key - 1];
  Steps steps{};
  for_each_step([&](int region, int key) { steps[places[key]++] = static_cast<uint8_t>(region); });
  return steps;
}

}  // namespace

Categorisation categorize(std::span<const int> powers, int bits) {
  const Steps steps = OrderSteps(powers);
  const int regions = static_cast<int>(powers.size());
  const int step_count = regions * kCodedCategories;

  PerRegion categories{};
  int needed = 0;
  for (int expected = regions * expected_bits_table[0]; expected > bits && needed < step_count; ++needed) {
    const int category = categories[steps[needed]]++;
    expected -= expected_bits_table[category] - expected_bits_table[category + 1];
  }

  // If 40 steps are needed, control 0 stands after 24 of them and control 16 reaches all 40. The
  // clamp keeps the 31 steps inside the list at both ends.
  const int first = std::clamp(needed - kControlAtExpected, 0, step_count - kMaxControl);
  Categorisation result;
  for (int i = 0; i < first; ++i) ++result.categories[steps[i]];
  std::copy_n(steps.begin() + first, kMaxControl, result.steps.begin());
  return result;
}

PerRegion rate_adjust_categories(const Categorisation& categorisation, int control) {
  // `control` must be at most 31, the length of `steps`.
  PerRegion categories = categorisation.categories;
  for (int i = 0; i < control; ++i) ++categories[categorisation.steps[i]];
  return categories;
}

}  // namespace g7221c
