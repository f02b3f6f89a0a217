#pragma once

#include "codecs/hvxc/encoder/harmonics.h"

namespace hvxc {

// How well harmonics explain the residual's spectrum.
struct BandVoicing {
  int voiced_bands = 0;    // of twelve, counted from 0 Hz
  float voiced_share = 0;  // of the harmonics
};

BandVoicing MeasureBandVoicing(const HarmonicFrame& frame);

}  // namespace hvxc
