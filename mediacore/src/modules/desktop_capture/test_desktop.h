// For the tests of this folder.
#pragma once

#include <gmock/gmock.h>

#include <cstring>
#include <vector>

#include "modules/desktop_capture/desktop_capturer.h"
#include "platform/living_objects.h"
#include "platform/simulated_desktop.h"
#include "platform/simulated_host.h"

namespace VoctaRTC {

// GoogleTest finds this by argument-dependent lookup, so it has to stay in the namespace of
// DesktopRect.
inline void PrintTo(const DesktopRect& rect, std::ostream* out) {
  *out << rect.left << "," << rect.top << " to " << rect.right << "," << rect.bottom;
}

inline std::vector<DesktopRect> RectsOf(const DesktopRegion& region) {
  std::vector<DesktopRect> rects;
  for (DesktopRegion::Iterator it(region); !it.IsAtEnd(); it.Advance()) rects.push_back(it.rect());
  return rects;
}

// Returns the pixel's colour as 0xAARRGGBB.
inline uint32_t ColorAt(const DesktopFrame& frame, int x, int y) {
  uint32_t color;
  // Copying the bytes avoids reading them through a pointer of another type, and needs no
  // alignment.
  std::memcpy(&color, frame.PixelAt({x, y}), sizeof color);
  return color;
}

// Takes frames, and leaves the desktop as it found it.
class DesktopTest : public testing::Test, public DesktopCapturer::Callback {
 protected:
  static constexpr uint32_t kBlack = 0xFF000000;
  static constexpr uint32_t kWhite = 0xFFFFFFFF;
  static constexpr uint32_t kRed = 0xFFFF0000;

  // Each test begins with one display of 40 by 30 points; a test that needs others calls
  // setDisplays again.
  DesktopTest() { simulated_desktop::setDisplays({{.bounds = {{0, 0}, {40, 30}}}}); }
  ~DesktopTest() override {
    simulated_desktop::reset();
    host::simulateKernelRelease("");
    host::simulateMissingFunction("");
    using enum platform::Kind;
    // The test's local capturers and frames are gone by now, so whatever still lives has leaked.
    for (const auto kind : {kImage, kGlContext, kPowerAssertion}) EXPECT_EQ(platform::living(kind), 0);
  }

  template <typename Capturer>
  std::unique_ptr<Capturer> Started(std::unique_ptr<Capturer> capturer) {
    // Makes the fixture the receiver of the frames, so this has to come before Capture.
    capturer->Start(this);
    return capturer;
  }

  std::unique_ptr<DesktopFrame> Capture(DesktopCapturer& capturer) {
    capturer.Capture({});
    // Relies on OnCaptureCompleted being called within Capture. Moving the frame out leaves null
    // behind, so an old frame can't pass for the result of a later capture.
    return std::move(frame_);
  }

 private:
  std::unique_ptr<SharedMemory> CreateSharedMemory(size_t) override { return nullptr; }
  void OnCaptureCompleted(std::unique_ptr<DesktopFrame> frame) override { frame_ = std::move(frame); }

  std::unique_ptr<DesktopFrame> frame_;
};

}  // namespace VoctaRTC
