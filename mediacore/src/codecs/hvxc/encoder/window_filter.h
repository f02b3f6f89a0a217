#pragma once

#include <algorithm>
#include <span>

#include "codecs/hvxc/filters.h"

namespace hvxc {

// The high-pass over windows that follow each other a frame apart: each sample is filtered once.
template <typename Precision>
class WindowHighPass {
 public:
  const Window& Filter(const Window& window) {
    const size_t kept = started_ ? kWindowLength - kFrameLength : 0;
    started_ = true;
    std::copy(filtered_.end() - kept, filtered_.end(), filtered_.begin());
    std::copy(window.begin() + kept, window.end(), filtered_.begin() + kept);
    const std::span<float> fresh = std::span(filtered_).subspan(kept);
    filter_.hpf4ji(fresh);
    for (float& sample : fresh) sample /= 1.1f;
    return filtered_;
  }

 private:
  HighPass<Precision> filter_;
  Window filtered_{};
  bool started_ = false;
};

}  // namespace hvxc
