#pragma once

#include <cstdint>

#include "modules/audio_processing/echo_canceller/block_spectrum.h"
#include "modules/audio_processing/ring.h"

namespace VoctaRTC::aec {

// Turns the frames of one band into blocks, and back.
struct Framer {
  bool Clear() { return in.Clear() && out.Clear(); }
  void ReadFrame(int16_t* frame) {
    // This happens only at the start, until the output lags enough.
    if (out.size() < kFrameLength) out.Move(out.size() - kFrameLength);
    out.Read({frame, kFrameLength});
  }

  Ring<int16_t> in{kFrameBufferLength};
  Ring<int16_t> out{kFrameBufferLength};
};

}  // namespace VoctaRTC::aec
