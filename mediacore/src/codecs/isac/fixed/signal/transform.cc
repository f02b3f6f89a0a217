#include "codecs/isac/fixed/signal/transform.h"

#include "codecs/isac/fixed/arithmetic.h"

namespace isacfix {
namespace {

using spl::Sat16;

constexpr int kLast = kBandLength - 1;
constexpr int16_t kHalfInverseRootQ19 = 16921;  // 0.5 / sqrt(240)
constexpr int16_t kInverseLengthQ16 = 273;
constexpr int16_t kRootQ11 = 31727;

using Wide = Complex<int32_t>;
using WideValues = std::array<Wide, kBandLength>;

// Returns `x` times cosine + i sine, which are in Q14.
Wide Rotated(Wide x, int16_t cosine, int16_t sine) {
  return {spl::WrapSub(Mul16x32(cosine, x.re, 14), Mul16x32(sine, x.im, 14)),
          spl::WrapAdd(Mul16x32(sine, x.re, 14), Mul16x32(cosine, x.im, 14))};
}

// Returns by how many bits the result stands to the left of the input.
int NormalisedFft(const WideValues& in, int direction, FftValues& out) {
  int32_t largest = 1;
  for (const Wide& x : in) largest = std::max({largest, spl::AbsSat32(x.re), spl::AbsSat32(x.im)});
  const int shift = spl::NormShift32(largest) - 24;
  const int32_t half = shift < 0 ? 1 << (-shift - 1) : 0;
  const auto narrow = [=](int32_t x) { return static_cast<int16_t>(spl::ShiftRight(x + half, -shift)); };
  for (int k = 0; k < kBandLength; ++k) out[k] = {narrow(in[k].re), narrow(in[k].im)};
  VrtcIsacfix_FftRadix16Fastest(out, direction);
  return shift;
}

int32_t Unshifted(int32_t x, int shift) { return shift >= 0 ? x >> shift : spl::Sat32(int64_t{x} << -shift); }

}  // namespace

void VrtcIsacfix_FftRadix16Fastest(FftValues& values, int direction) {
  FftValues roots, work;
  for (int k = 0; k < kBandLength; ++k) {
    roots[k] = {kCosTabFfftQ14[k],
                static_cast<int16_t>(direction * kCosTabFfftQ14[(k + 3 * kBandLength / 4) % kBandLength])};
  }
  MixedRadixTransform<int16_t>(values.data(), work.data(), roots,
                               [](int32_t sum) { return Sat16((sum + 8192) >> 14); });
}

Spectrum VrtcIsacfix_Time2SpecC(const HalfBand& low, const HalfBand& high) {
  const auto scaled = [](int32_t q23) { return (Mul16x32(kHalfInverseRootQ19, q23 >> 7) + 4) >> 3; };
  WideValues rotated;  // Q16
  for (int k = 0; k < kBandLength; ++k) {
    const int cosine = VrtcIsacfix_kCosTab1[k], sine = VrtcIsacfix_kSinTab1[k];
    rotated[k] = {scaled(cosine * low[k] + sine * high[k]), scaled(cosine * high[k] - sine * low[k])};
  }
  FftValues bins;
  const int shift = NormalisedFft(rotated, -1, bins);

  Spectrum spectrum;
  for (int k = 0; k < kBandLength / 2; ++k) {
    const auto turned = [&](int re, int im) {
      return Rotated({Unshifted(re, shift), Unshifted(im, shift)}, VrtcIsacfix_kCosTab2[k],
                     VrtcIsacfix_kSinTab2[k]);
    };
    const Complex<int16_t> near = bins[k], far = bins[kLast - k];
    const Wide x = turned(near.re + far.re, near.im - far.im);
    const Wide y = turned(near.im + far.im, far.re - near.re);
    spectrum.re[k] = Sat16(x.re >> 9);
    spectrum.im[k] = Sat16(x.im >> 9);
    spectrum.re[kLast - k] = Sat16(-y.im >> 9);
    spectrum.im[kLast - k] = Sat16(-y.re >> 9);
  }
  return spectrum;
}

void VrtcIsacfix_Spec2TimeC(const Spectrum& spectrum, WideHalfBand& low, WideHalfBand& high) {
  WideValues bins;  // Q16
  for (int k = 0; k < kBandLength / 2; ++k) {
    const auto turned = [&](int re, int im) {
      return Rotated({re * 512, im * 512}, VrtcIsacfix_kCosTab2[k],
                     static_cast<int16_t>(-VrtcIsacfix_kSinTab2[k]));
    };
    const Wide x = turned(spectrum.re[k], spectrum.im[k]);
    const Wide y = turned(-spectrum.im[kLast - k], -spectrum.re[kLast - k]);
    bins[k] = {x.re - y.im, x.im + y.re};
    bins[kLast - k] = {x.re + y.im, y.re - x.im};
  }
  FftValues rotated;
  const int shift = NormalisedFft(bins, 1, rotated);

  const auto mean = [=](int16_t sum) {
    return spl::ShiftRight(kInverseLengthQ16 * sum, std::min(shift + 16, 31));
  };
  const auto scaled = [](int32_t x) { return spl::Sat32(int64_t{kRootQ11} * x >> 11); };
  for (int k = 0; k < kBandLength; ++k) {
    const Wide x =
        Rotated({mean(rotated[k].re), mean(rotated[k].im)}, VrtcIsacfix_kCosTab1[k], VrtcIsacfix_kSinTab1[k]);
    low[k] = scaled(x.re);
    high[k] = scaled(x.im);
  }
}

}  // namespace isacfix
