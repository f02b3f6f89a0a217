/*
 * Finds the pitch lag in one band of the residual. The window is whitened, filtered to the band
 * and autocorrelated through a Fourier transform; the peaks are then ranked by height. PeakChoice
 * starts from the strongest and lets rules based on level, clarity, the previous pitch and the
 * global pitch replace it. The peaks must be in the result before the choice begins, since it
 * reads them from there.
 */
#include "codecs/hvxc/encoder/pitch_band.h"

#include <algorithm>
#include <numbers>
#include <numeric>
#include <optional>

#include "codecs/hvxc/encoder/lpc_analysis.h"
#include "codecs/hvxc/filters.h"
#include "codecs/hvxc/spectrum.h"

namespace hvxc {
namespace {

constexpr float kMinEnergy = 4096;

constexpr size_t kHalfTaps = 10;
using Taps = std::array<float, 2 * kHalfTaps - 1>;

constexpr Taps Mirrored(const std::array<float, kHalfTaps>& half) {
  Taps taps{};
  // Ten values make 19 taps; the last is the centre and is written onto itself.
  for (size_t i = 0; i < kHalfTaps; ++i) taps[i] = taps[taps.size() - 1 - i] = half[i];
  return taps;
}

constexpr Taps lpfCoefPIper4 = Mirrored(
    {0.001991f, 0, -0.006003f, -0.016366f, -0.020612f, 0, 0.05749f, 0.141337f, 0.217772f, 0.248785f});
constexpr Taps hpfCoefPI1per4 = Mirrored(
    {-0.001699f, 0, 0.005123f, -0.013965f, 0.017588f, 0, -0.049056f, 0.120602f, -0.185824f, 0.212287f});

// A sinc under a Hamming window, as those two are, that passes the lowest `share` of the band.
Taps LowPass(double share) {
  using std::numbers::pi;
  std::array<float, kHalfTaps> half;
  for (size_t n = 0; n < kHalfTaps; ++n) {
    const double angle = pi * static_cast<double>(n);
    // At n = 0 the quotient is 0 / 0, and its limit is the share.
    const double sinc = n == 0 ? share : std::sin(share * angle) / angle;
    half[kHalfTaps - 1 - n] = static_cast<float>(sinc * (0.54 + 0.46 * std::cos(angle / (kHalfTaps - 1))));
  }
  Taps taps = Mirrored(half);
  // Dividing by the sum makes the gain at 0 Hz exactly 1, up to rounding.
  const float gain = std::accumulate(taps.begin(), taps.end(), 0.0f);
  for (float& tap : taps) tap /= gain;
  return taps;
}

// A filter of the same kind that passes the highest `share`.
Taps HighPassOf(double share) {
  Taps taps = LowPass(share);
  // A change of sign on every other tap moves the response by half the sampling rate, so the
  // lowest share becomes the highest. The centre, tap 9, is odd and keeps its sign.
  for (size_t i = 0; i < taps.size(); i += 2) taps[i] = -taps[i];
  return taps;
}

const Taps& FilterOf(Band band) {
  static const Taps lpfCoefPI3per4 = LowPass(3 / 4.0), lpfCoefPIper2 = LowPass(1 / 2.0),
                    lpfCoefPI3per8 = LowPass(3 / 8.0), lpfCoefPIper8 = LowPass(1 / 8.0);
  static const Taps hpfCoefPI3per4 = HighPassOf(3 / 4.0), hpfCoefPI4per5 = HighPassOf(4 / 5.0),
                    hpfCoefPI7per8 = HighPassOf(7 / 8.0), hpfCoefPI1per8 = HighPassOf(1 / 8.0);
  static constexpr Taps kNoFilter = Mirrored({0, 0, 0, 0, 0, 0, 0, 0, 0, 1});
  // The order must be that of Band, whose value is the index.
  static constexpr const Taps* kByBand[] = {
      &lpfCoefPI3per4, &lpfCoefPIper2,  &lpfCoefPI3per8, &lpfCoefPIper4,  &lpfCoefPIper8, &hpfCoefPI3per4,
      &hpfCoefPI4per5, &hpfCoefPI7per8, &hpfCoefPI1per8, &hpfCoefPI1per4, &kNoFilter};
  return *kByBand[static_cast<int>(band)];
}

// Sorts the peaks, the highest first.
void sort2(Peaks& peaks) {
  const auto& r = peaks.r;
  // Equal peaks go by the shorter lag, which makes the order definite.
  std::ranges::sort(std::span(peaks.all_lags).first(peaks.count),
                    [&](int a, int b) { return r[a] != r[b] ? r[a] > r[b] : a < b; });
}

Peaks FindPeaks(const Window& residual, const Taps& taps) {
  // Nine zeros on each side keep the output as long as the window and in line with it.
  std::array<float, kWindowLength + 2 * (kHalfTaps - 1)> padded{};
  std::ranges::copy(residual, padded.begin() + kHalfTaps - 1);
  // The second half stays zero so that the circular correlation doesn't wrap round onto the lags
  // in use.
  std::array<float, 2 * kWindowLength> r{};
  Convolve(taps, padded, std::span(r).first(kWindowLength));
  IPC_fft(r);
  // The first two entries are the real values at 0 Hz and at half the sampling rate, not a complex
  // pair.
  r[0] *= r[0];
  r[1] *= r[1];
  for (size_t i = 2; i < r.size(); i += 2) {
    r[i] = r[i] * r[i] + r[i + 1] * r[i + 1];
    r[i + 1] = 0;
  }
  IPC_ifft(r);

  Peaks peaks;
  std::copy_n(r.begin(), peaks.r.size(), peaks.r.begin());
  for (int lag = Peaks::kMinLag; lag <= Peaks::kMaxLag; ++lag) {
    // Two neighbours can't both be peaks, so the 126 lags hold at most 63, the size of all_lags.
    if (r[lag] > std::max({r[lag - 1], r[lag + 1], 0.0f})) peaks.all_lags[peaks.count++] = lag;
  }
  sort2(peaks);
  return peaks;
}

// An infinite ratio makes a lone peak count as clearly ahead.
float Ratio(float a, float b) { return b != 0 ? a / b : INFINITY; }

// Chooses among the peaks of a band. The strongest stands unless a rule finds a better one.
class PeakChoice {
 public:
  PeakChoice(const PitchContext& context, BandResult& result)
      : context_(context),
        previous_(context.previous.pitch),
        global_(context.global_pitch),
        peaks_(result.peaks),
        result_(result) {}

  void Choose() {
    const float u = peaks_.r[0] != 0 ? peaks_.value(0) / peaks_.r[0] : 0;
    const float level = context_.level;
    result_.record.correlation = result_.record.strongest_peak = u;
    // This is the default: a rule below that returns without a Take leaves it in force.
    Take(0);
    if (peaks_.r[0] == 0) result_.pitch = result_.record.pitch = std::trunc(global_);

    const bool loud_and_clear = !new_ambgs_p() && Lag(0) > 0.4f * global_ && u > 0.39f && level > 2000;
    // The tests go from strong evidence to weak, and the first that applies decides, so their
    // order matters.
    if ((loud_and_clear && Lag(0) < 101) || u > 0.65f) return Take(0);
    if (previous_ == 0) return u > 0.25f ? Take(0) : ScanPeakPos();
    if (level > 1000 && u > 0.3f) return ChooseInLoudFrame();
    if (level > 4000 && u < 0.39f) return Take(0);
    if (u > 0.1f) return ChooseOfTwo();
    if (context_.previous.correlation > 0.3f) return FollowPrevious();
    ScanPeakPos();
  }

 private:
  float Lag(size_t rank) const { return static_cast<float>(peaks_.lag(rank)); }
  float Lead() const { return Ratio(peaks_.value(0), peaks_.value(1)); }

  // Whether the two strongest peaks are an octave apart and nearly equal.
  bool new_ambgs_p() const {
    // Lags of 80 and 42 count as an octave, since 80 - 84 is within 5.
    const bool octave = std::abs(Lag(0) - 2 * Lag(1)) < 5 || std::abs(2 * Lag(0) - Lag(1)) < 5;
    return octave && Lead() < (context_.level > 1000 ? 1.2f : 1.5f);
  }

  void Take(size_t rank) {
    result_.pitch = result_.record.pitch = Lag(rank);
    result_.record.peak_ratio = rank == 0 ? Lead() : Ratio(peaks_.value(rank), peaks_.value(0));
  }

  std::optional<size_t> FirstWithin(float reference, float low, float high) const {
    // Ranks fall in height, so the first match is the strongest peak in the range.
    for (size_t rank = 0; rank < peaks_.count; ++rank) {
      if (Within(Lag(rank), reference, low, high)) return rank;
    }
    return std::nullopt;
  }

  void ChooseInLoudFrame() {
    if (!new_ambgs_p() && !Ambiguous(Lag(0), global_)) return;
    // The previous pitch is the reference unless it seems a multiple of the global one. Without a
    // global pitch, the one before it serves if there is one.
    float reference = previous_;
    if (global_ != 0 && Ambiguous(previous_, global_)) reference = global_;
    if (global_ == 0 && context_.prevGp != 0) reference = context_.prevGp;
    // The peaks are sorted, so the first weak one ends the scan. The first peak nearer to the
    // reference wins, even if a later one is nearer still.
    for (size_t rank = 1; rank < peaks_.count && peaks_.Normalised(peaks_.lag(rank)) > 0.25f; ++rank) {
      if (std::abs(Lag(rank) - reference) < std::abs(Lag(0) - reference)) return Take(rank);
    }
  }

  void ChooseOfTwo() {
    if (!new_ambgs_p() || (global_ == 0 && Lead() >= 1.1f)) return;
    const bool doubt_previous =
        global_ != 0 && (Ambiguous(previous_, global_) || Ambiguous(previous_, Lag(0)));
    const float reference = doubt_previous ? global_ : previous_;
    Take(std::abs(Lag(0) - reference) < std::abs(Lag(1) - reference) ? 0 : 1);
  }

  void FollowPrevious() {
    const std::optional<size_t> near_previous = FirstWithin(previous_, 0.75f, 1.3f);
    if (!near_previous) {
      // Only the band's pitch is cleared; the record keeps the strongest lag.
      result_.pitch = result_.record.correlation = 0;
      return;
    }
    Take(*near_previous);
    // A weak peak near the previous pitch yields to one near the global pitch, if there is one.
    if (peaks_.Normalised(peaks_.lag(*near_previous)) >= 0.3f) return;
    if (const auto near_global = FirstWithin(global_, 0.8f, 1.2f)) Take(*near_global);
  }

  void ScanPeakPos() {
    // With a global pitch of 0 nothing matches, and the strongest peak stays.
    const std::optional<size_t> rank = FirstWithin(global_, 0.9f, 1.1f);
    if (!rank) return;
    Take(*rank);
    result_.record.peak_ratio = Ratio(peaks_.value(0), peaks_.value(*rank));
  }

  const PitchContext& context_;
  const float previous_;
  const float global_;
  const Peaks& peaks_;
  BandResult& result_;
};

}  // namespace

bool Ambiguous(float a, float b) {
  constexpr float kMultiples[] = {2, 1 / 2.0f, 3, 1 / 3.0f};
  // The tolerance is 11% of `a`, so the order of the arguments matters. For 80 and 42 the double
  // misses by 4, within 8.8. If either is 0 the answer is false.
  return std::ranges::any_of(kMultiples, [&](float m) { return std::abs(a - m * b) < 0.11f * a; });
}

Window PitchResidual(const Window& window) {
  Window residual{};
  if (Energy(window) >= kMinEnergy) {
    // The first kOrder samples lack a full history for the filter and stay zero.
    Convolve(PitchLpcAnalysis(window), window, std::span(residual).subspan(kOrder));
  }
  return residual;
}

BandResult GetPitchNFD(const Window& residual, Band band, const PitchContext& context) {
  BandResult result{.peaks = FindPeaks(residual, FilterOf(band))};
  PeakChoice(context, result).Choose();
  // In a band with almost no energy the normalised peak means nothing.
  if (result.peaks.r[0] < 1e-5f) result.record.correlation = 0;
  return result;
}

}  // namespace hvxc
