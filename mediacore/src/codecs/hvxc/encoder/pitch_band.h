// The pitch of a window as one band of its residual shows it.
#pragma once

#include <array>
#include <cmath>
#include <span>

#include "codecs/hvxc/dimensions.h"

namespace hvxc {

// Whether one lag may be the double, half, triple or third of the other.
bool Ambiguous(float a, float b);

// Whether `value` lies strictly between `low` and `high` times the reference.
inline bool Within(float value, float reference, float low = 0.8f, float high = 1.2f) {
  return value > low * reference && value < high * reference;
}

// A lag of 0 is none.
struct PitchRecord {
  float pitch = 0;
  float peak_ratio = 0;
  float correlation = 0;     // normalised
  float strongest_peak = 0;  // likewise
  float strongest_lag = 0;
};

// The autocorrelation of a band and the lags of its peaks, the highest first.
struct Peaks {
  static constexpr int kMinLag = 21;
  static constexpr int kMaxLag = 146;

  std::span<const int> lags() const { return std::span(all_lags).first(count); }
  // These belong to the peak of that rank, and are 0 if there is none.
  int lag(size_t rank) const { return rank < count ? all_lags[rank] : 0; }
  float value(size_t rank) const { return rank < count ? r[all_lags[rank]] : 0; }
  float Normalised(int at) const { return r[0] != 0 ? r[at] / r[0] : 0; }

  std::array<float, kMaxLag + 2> r{};
  std::array<int, (kMaxLag - kMinLag) / 2 + 1> all_lags{};
  size_t count = 0;
};

enum class Band {
  kBelow3000Hz,
  kBelow2000Hz,
  kBelow1500Hz,
  kBelow1000Hz,
  kBelow500Hz,
  kAbove1000Hz,
  kAbove800Hz,
  kAbove500Hz,
  kAbove3500Hz,
  kAbove3000Hz,
  kWhole,
};

// What the choice among the peaks leans on.
struct PitchContext {
  PitchRecord previous;
  float global_pitch;
  float prevGp;  // the global pitch before the present one
  float level;
};

struct BandResult {
  PitchRecord record = {};
  float pitch = 0;  // that of the record, or 0 where the band has lost the pitch
  Peaks peaks = {};
};

// The window without its spectral envelope; zeros if it is too quiet.
Window PitchResidual(const Window& window);

BandResult GetPitchNFD(const Window& residual, Band band, const PitchContext& context);

}  // namespace hvxc
