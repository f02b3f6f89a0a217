#pragma once

#include <array>
#include <memory>
#include <utility>

#include "modules/desktop_capture/desktop_frame.h"

namespace VoctaRTC {

// Two frames that are captured into in turns, so that the one handed out last stays as it is. Either is null
// until it's set.
class ScreenCaptureFrameQueue {
 public:
  void MoveToNextFrame() { current_ = 1 - current_; }
  void ReplaceCurrentFrame(std::unique_ptr<DesktopFrame> frame) {
    frames_[current_] = SharedDesktopFrame::Wrap(std::move(frame));
  }
  void Reset() { frames_ = {}; }

  SharedDesktopFrame* current_frame() const { return frames_[current_].get(); }
  SharedDesktopFrame* previous_frame() const { return frames_[1 - current_].get(); }

 private:
  std::array<std::unique_ptr<SharedDesktopFrame>, 2> frames_;
  int current_ = 0;
};

}  // namespace VoctaRTC
