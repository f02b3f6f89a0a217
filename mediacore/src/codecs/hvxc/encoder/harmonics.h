// The magnitudes of the harmonics in the residual, and the pitch to a quarter sample.
#pragma once

#include <algorithm>

#include "codecs/hvxc/spectrum.h"

namespace hvxc {

// The bins that belong to one harmonic; none if `last` is below `first`. A new object stands at harmonic 0,
// which is 0 Hz.
class HarmonicBand {
 public:
  explicit HarmonicBand(float pitch);

  void Next() {
    ++harmonic;
    centre = harmonic * spacing_;
    first = last + 1;
    last = std::min(kBins - 1, IPC_inint((harmonic + 0.5) * spacing_));
    shape_ = window_spectrum_ + IPC_inint(-kOversampling * centre);
  }

  // What a harmonic of magnitude 1 puts into that bin.
  float Shape(int bin) const { return shape_[kOversampling * bin]; }

  int harmonic = -1;
  double centre = 0;  // in bins
  int first = 0;
  int last = -1;

 private:
  const double spacing_;
  const float* const window_spectrum_;
  const float* shape_ = nullptr;
};

inline int TopHarmonic(float pitch) { return static_cast<int>(pitch / 2); }

struct HarmonicFrame {
  float pitch = 0;
  Harmonics harmonics = {};
  Magnitudes spectrum = {};  // of the residual
};

// `pitch` is that of the first estimate.
HarmonicFrame harm_srew(const Window& residual, float pitch);

}  // namespace hvxc
