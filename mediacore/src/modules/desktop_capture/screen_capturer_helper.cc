/*
 * Collects changed regions under one lock until a take hands them over and empties the store.
 * Widening happens only on the way out, so the stored region stays exact.
 */
#include "modules/desktop_capture/screen_capturer_helper.h"

#include <utility>

namespace VoctaRTC {
namespace {

DesktopRegion ExpandToGrid(const DesktopRegion& region, int log_grid_size) {
  // With a log of 4 the mask is 15, and a span from 17 to 30 becomes 16 to 32.
  const int32_t mask = (1 << log_grid_size) - 1;
  DesktopRegion expanded;
  for (DesktopRegion::Iterator it(region); !it.IsAtEnd(); it.Advance()) {
    const auto [left, top, right, bottom] = it.rect();
    expanded.AddRect({left & ~mask, top & ~mask, (right + mask) & ~mask, (bottom + mask) & ~mask});
  }
  return expanded;
}

}  // namespace

void ScreenCapturerHelper::ClearInvalidRegion() {
  std::scoped_lock hold(lock_);
  invalid_region_.Clear();
}

void ScreenCapturerHelper::InvalidateRegion(const DesktopRegion& region) {
  std::scoped_lock hold(lock_);
  invalid_region_.AddRegion(region);
}

void ScreenCapturerHelper::TakeInvalidRegion(DesktopRegion* region) {
  std::scoped_lock hold(lock_);
  *region = std::exchange(invalid_region_, {});
  if (log_grid_size_ <= 0) return;
  *region = ExpandToGrid(*region, log_grid_size_);
  // Rounding up can pass the screen's edge.
  region->IntersectWith(DesktopRect::MakeSize(size_most_recent_));
}

}  // namespace VoctaRTC
