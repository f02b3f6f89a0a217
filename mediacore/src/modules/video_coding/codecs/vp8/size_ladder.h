#pragma once

#include <algorithm>
#include <array>
#include <optional>

#include "common_video/video_codec.h"

namespace VoctaRTC::vp8 {

// The sizes that the encoder may ask for: the codec's own and, for small and fast streams, three more, each
// with half the area of the one before.
class SizeLadder {
 public:
  struct Size {
    int width = 0;
    int height = 0;
  };

  SizeLadder() = default;
  explicit SizeLadder(const VideoCodec& codec) : rungs_{{{codec.width, codec.height}}} {
    if (int64_t{codec.width} * codec.height > 640 * 360 || codec.max_framerate <= 10) return;
    double scale = 1;
    for (size_t i = 1; i < rungs_.size(); ++i) {
      scale *= 0.7071067812;
      rungs_[i] = {static_cast<int>(codec.width * scale + 1) & ~1,
                   static_cast<int>(codec.height * scale + 1) & ~1};
    }
  }

  // False for the largest size, and for one that isn't of the ladder.
  bool CanGrow(int width, int height) const {
    return std::any_of(rungs_.begin() + 1, rungs_.end(),
                       [&](const Size& rung) { return rung.width == width && rung.height == height; });
  }
  // Goes `step` rungs up from the one of this width, within the ends. Returns none when either rung doesn't
  // exist.
  std::optional<Size> Step(int width, int step) const {
    const auto current = std::ranges::find(rungs_, width, &Size::width);
    if (step == 0 || current == rungs_.end()) return std::nullopt;
    const Size size = rungs_[std::clamp<int>(current - rungs_.begin() - step, 0, rungs_.size() - 1)];
    return size.width > 0 && size.height > 0 ? std::optional(size) : std::nullopt;
  }

 private:
  std::array<Size, 4> rungs_;
};

}  // namespace VoctaRTC::vp8
