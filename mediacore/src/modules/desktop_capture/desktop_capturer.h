#pragma once

#include <cstddef>
#include <memory>

#include "modules/desktop_capture/desktop_frame.h"

namespace VoctaRTC {

// The capturers of this platform read neither option.
struct DesktopCaptureOptions {
  static DesktopCaptureOptions CreateDefault() { return {true, true}; }

  bool use_update_notifications = false;
  bool disable_effects = false;
};

class DesktopCapturer {
 public:
  class Callback {
   public:
    // Returns memory for a frame, or null.
    virtual std::unique_ptr<SharedMemory> CreateSharedMemory(size_t size) = 0;
    // The frame is null when no picture could be made. Mind the frame's stride, which may be negative.
    virtual void OnCaptureCompleted(std::unique_ptr<DesktopFrame> frame) = 0;

   protected:
    ~Callback() = default;
  };

  virtual ~DesktopCapturer() = default;
  // Called before the first Capture. The callback isn't owned.
  virtual void Start(Callback* callback) = 0;
  // Calls OnCaptureCompleted once before it returns. The region isn't read.
  virtual void Capture(const DesktopRegion& region) = 0;
};

}  // namespace VoctaRTC
