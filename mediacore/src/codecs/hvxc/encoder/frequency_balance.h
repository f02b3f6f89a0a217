#pragma once

#include "codecs/hvxc/dimensions.h"

namespace hvxc {

// A first guess whether a window is voiced, from its level, its tilt and how evenly it flows.
struct Balance {
  enum Class { kNoise, kVoice, kDoubtful };
  Class kind;
  float level;
};

// Level and tilt are those of `filtered`, the flow is that of `samples`.
Balance FreqBalance(const Window& filtered, const Window& samples);

}  // namespace hvxc
