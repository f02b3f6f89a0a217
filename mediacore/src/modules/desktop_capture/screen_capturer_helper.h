#pragma once

#include <mutex>

#include "modules/desktop_capture/desktop_region.h"

namespace VoctaRTC {

// Gathers what has changed on the screen, from any thread, until the capturing thread takes it. The size and
// the grid are that thread's alone.
class ScreenCapturerHelper {
 public:
  void ClearInvalidRegion();
  void InvalidateRegion(const DesktopRegion& region);
  void InvalidateScreen(DesktopSize size) { InvalidateRegion(DesktopRegion(DesktopRect::MakeSize(size))); }
  // Leaves nothing behind.
  void TakeInvalidRegion(DesktopRegion* region);

  // Above 0, what is taken is widened to a grid of 2^n pixels, within the most recent size.
  void SetLogGridSize(int n) { log_grid_size_ = n; }
  const DesktopSize& size_most_recent() const { return size_most_recent_; }
  void set_size_most_recent(DesktopSize size) { size_most_recent_ = size; }

 private:
  std::mutex lock_;
  DesktopRegion invalid_region_;
  DesktopSize size_most_recent_;
  int log_grid_size_ = 0;
};

}  // namespace VoctaRTC
