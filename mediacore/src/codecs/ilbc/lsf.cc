/*
 * Converts prediction filters to line spectral frequencies and back, codes those by a split
 * codebook, and blends them into one filter per subframe. Frequencies are angles in Q13, their
 * cosines are in Q15 and filter coefficients in Q12. Decoding looks up the rows, spreads the
 * frequencies with VrtcIlbcfix_LsfCheck and only then interpolates. The caller keeps `previous`
 * between frames, so frames must be taken once each and in order.
 */
#include "codecs/ilbc/lsf.h"

#include <algorithm>
#include <cstdlib>

#include "codecs/ilbc/tables.h"
#include "common_audio/signal_processing/fixed_point.h"

namespace ilbc {
namespace {

constexpr int kHalfOrder = kOrder / 2;
constexpr int kGridPoints = 60;

// The first coefficients of a symmetric polynomial of order ten.
using HalfPolynomial = std::array<int32_t, kHalfOrder + 1>;

// Half of value * x, for x in Q15.
int32_t HalfTimes(int32_t value, int32_t x) {
  // Splitting the value into 16 high and 15 low bits keeps both products within 32 bits.
  const auto [hi, low] = spl::HiLow::Split(value);
  return hi * x + ((low * x) >> 15);
}

// Returns the value in Q14 that `f`, in Q10, has at the cosine `x`.
int32_t VrtcIlbcfix_Chebyshev(int32_t x, const HalfPolynomial& f) {
  using spl::WrapAdd, spl::WrapShl, spl::WrapSub;
  // Clenshaw's recurrence in Q24. The first value is 1 and the second 2x + f[1], as x * 1024 is 2x
  // in Q24; each later one is 2x * b1 - b2 + f[i]. The last step takes x once and half of the
  // middle coefficient.
  int32_t b2 = 1 << 24;
  int32_t b1 = WrapAdd(x * 1024, WrapShl(f[1], 14));
  for (int i = 2; i < kHalfOrder; ++i) {
    const int32_t b0 = WrapAdd(WrapSub(WrapShl(HalfTimes(b1, x), 2), b2), WrapShl(f[i], 14));
    b2 = b1;
    b1 = b0;
  }
  return spl::Sat16(WrapAdd(WrapSub(WrapShl(HalfTimes(b1, x), 1), b2), WrapShl(f[kHalfOrder], 13)) >> 10);
}

// The value belongs to the polynomial given, so changing to the other one needs a new Point.
struct Point {
  Point(int32_t cosine, const HalfPolynomial& f) : x(cosine), y(VrtcIlbcfix_Chebyshev(cosine, f)) {}
  int32_t x, y;
};

// The zero between two points of opposite signs.
int32_t RefineRoot(Point low, Point high, const HalfPolynomial& f) {
  // Four halvings leave a sixteenth of the interval, in which a straight line is close enough.
  for (int i = 0; i < 4; ++i) {
    const Point middle((low.x >> 1) + (high.x >> 1), f);
    (low.y * middle.y <= 0 ? high : low) = middle;
  }
  const int32_t rise = high.y - low.y;
  // Equal values would make the division below fail.
  if (rise == 0) return low.x;
  const int shift = spl::NormShift32(std::abs(rise)) - 16;
  // The rise is scaled to between 16384 and 32767 to keep precision. A rise of 1000 shifts by 5 to
  // 32000, whose inverse is 16776; over a width of 100 the slope is 102, or about 0.1 in Q10.
  const int32_t inverse = 536838144 / spl::ShiftRight(std::abs(rise), -shift);
  const int32_t slope = ((high.x - low.x) * inverse) >> (19 - shift);  // Q10
  return low.x - ((low.y * (rise < 0 ? -slope : slope)) >> 10);
}

Lsf VrtcIlbcfix_Poly2Lsp(const Filter& a) {
  HalfPolynomial f[2] = {{1024}, {1024}};  // of the sum and of the difference; their zeros take turns
  for (int i = 0; i < kHalfOrder; ++i) {
    // Subtracting the coefficient before divides the sum by its fixed zero at -1; adding it,
    // below, does the same for the difference at 1. The shift takes Q12 to Q10.
    f[0][i + 1] = ((a[i + 1] + a[kOrder - i]) >> 2) - f[0][i];
    f[1][i + 1] = ((a[i + 1] - a[kOrder - i]) >> 2) + f[1][i];
  }
  Lsf lsp;
  int found = 0;
  Point high(VrtcIlbcfix_kCosGrid[0], f[0]);
  for (int step = 1; step < kGridPoints && found < kOrder; ++step) {
    Point low(VrtcIlbcfix_kCosGrid[step], f[found % 2]);
    if (low.y * high.y <= 0) {
      const int16_t root = spl::Sat16(RefineRoot(low, high, f[found % 2]));
      lsp[found++] = root;
      // The next zero belongs to the other polynomial, so the search goes on from this root with
      // that one's value.
      low = Point(root, f[found % 2]);
    }
    high = low;
  }
  // With fewer than ten zeros the set is unusable, and the mean replaces it whole.
  return found == kOrder ? lsp : std::to_array(VrtcIlbcfix_kLspMean);
}

Lsf VrtcIlbcfix_Lsp2Lsf(const Lsf& lsp) {
  Lsf lsf;
  // k isn't reset between values, which relies on the cosines falling as i rises.
  int k = 63;
  for (int i = kOrder - 1; i >= 0; --i) {
    while (VrtcIlbcfix_kCos[k] < lsp[i] && k > 0) --k;
    // Each table step is 512, so 64 steps make half a turn. Step 32 gives 16384, which the next
    // line turns into 12868, a right angle in Q13.
    const auto turns =  // Q16
        static_cast<int16_t>(k * 512 +
                             ((VrtcIlbcfix_kAcosDerivative[k] * (lsp[i] - VrtcIlbcfix_kCos[k])) >> 11));
    lsf[i] = static_cast<int16_t>((turns * 3217) >> 12);
  }
  return lsf;
}

Lsf VrtcIlbcfix_Lsf2Lsp(const Lsf& lsf) {
  Lsf lsp;
  std::ranges::transform(lsf, lsp.begin(), [](int angle) {
    const int place = (angle * 20861) >> 15;  // Q8 of the table's steps
    // An angle of 12868 gives 8192, so step 32 with no remainder. The limit keeps the largest
    // angles inside the table.
    const int k = std::min(place >> 8, 63);
    return spl::Sat16(VrtcIlbcfix_kCos[k] + ((VrtcIlbcfix_kCosDerivative[k] * (place & 255)) >> 12));
  });
  return lsp;
}

// Returns the product over every second pair of zeros from `first` on, in Q24.
HalfPolynomial VrtcIlbcfix_GetLspPoly(const Lsf& lsp, int first) {
  HalfPolynomial p = {1 << 24, -lsp[first] * 1024};
  for (int k = 2; k <= kHalfOrder; ++k) {
    const int32_t cosine = lsp[first + 2 * (k - 1)];
    // The product is symmetric, so the coefficient just past its middle equals the one just before
    // it.
    p[k] = p[k - 2];
    // Running downwards keeps p[j - 1] and p[j - 2] at their old values until they are used; p[1]
    // changes last for the same reason.
    for (int j = k; j >= 2; --j) {
      p[j] = spl::WrapSub(spl::WrapAdd(p[j], p[j - 2]), spl::WrapShl(HalfTimes(p[j - 1], cosine), 2));
    }
    p[1] -= cosine * 1024;
  }
  return p;
}

// Calls visit(split, its first frequency, its dimension, its codebook).
void ForEachSplit(const auto& visit) {
  std::span<const int16_t> rest = VrtcIlbcfix_kLsfCb;
  // The step adds the dimension of the split just visited, because split++ yields the old number.
  for (int split = 0, first = 0; split < kLsfSplits; first += VrtcIlbcfix_kLsfDimCb[split++]) {
    const int dimension = VrtcIlbcfix_kLsfDimCb[split];
    const size_t size = dimension * VrtcIlbcfix_kLsfSizeCb[split];
    visit(split, first, dimension, rest.first(size));
    rest = rest.subspan(size);
  }
}

// Returns the row that is nearest to `values`, or the first of several such rows.
int16_t NearestRow(std::span<const int16_t> values, std::span<const int16_t> codebook) {
  int16_t best = 0;
  int64_t least = INT64_MAX;
  for (int16_t row = 0; row * values.size() < codebook.size(); ++row) {
    int64_t distance = 0;
    for (size_t i = 0; i < values.size(); ++i) {
      const int64_t difference = values[i] - codebook[row * values.size() + i];
      distance += difference * difference;
    }
    if (distance >= least) continue;
    least = distance;
    best = row;
  }
  return best;
}

int16_t VrtcIlbcfix_Vq3(const int16_t* values, std::span<const int16_t> codebook) {
  return NearestRow({values, 3}, codebook);
}
int16_t VrtcIlbcfix_Vq4(const int16_t* values, std::span<const int16_t> codebook) {
  return NearestRow({values, 4}, codebook);
}

void VrtcIlbcfix_SplitVq(const Lsf& lsf, std::span<int16_t> indices) {
  ForEachSplit([&](int split, int first, int dimension, std::span<const int16_t> codebook) {
    indices[split] =
        dimension == 3 ? VrtcIlbcfix_Vq3(&lsf[first], codebook) : VrtcIlbcfix_Vq4(&lsf[first], codebook);
  });
}

// `weight` is that of `older`, in Q14.
Lsf VrtcIlbcfix_Interpolate(const Lsf& older, const Lsf& newer, int weight) {
  Lsf lsf;
  for (int i = 0; i < kOrder; ++i) {
    // A weight of 4096 takes a quarter of `older`: 1000 and 2000 give 1750.
    lsf[i] = static_cast<int16_t>((weight * older[i] + (16384 - weight) * newer[i] + 8192) >> 14);
  }
  return lsf;
}

}  // namespace

Lsf VrtcIlbcfix_Poly2Lsf(const Filter& a) { return VrtcIlbcfix_Lsp2Lsf(VrtcIlbcfix_Poly2Lsp(a)); }

Filter VrtcIlbcfix_Lsf2Poly(const Lsf& lsf) {
  const Lsf lsp = VrtcIlbcfix_Lsf2Lsp(lsf);
  const HalfPolynomial even = VrtcIlbcfix_GetLspPoly(lsp, 0);
  const HalfPolynomial odd = VrtcIlbcfix_GetLspPoly(lsp, 1);
  Filter a = kUnitFilter;
  for (int i = 1; i <= kHalfOrder; ++i) {
    // Multiplies the fixed zeros back in. Half the sum and half the difference of the two
    // polynomials give the coefficients from both ends, and the shift by 13 does the halving along
    // with Q24 to Q12. The 64-bit sums can't overflow.
    const int64_t sum = int64_t{even[i]} + even[i - 1];
    const int64_t difference = int64_t{odd[i]} - odd[i - 1];
    a[i] = static_cast<int16_t>((sum + difference + 4096) >> 13);
    a[kOrder + 1 - i] = static_cast<int16_t>((sum - difference + 4096) >> 13);
  }
  return a;
}

void VrtcIlbcfix_SimpleLsfQ(std::span<const Lsf> sets, std::span<int16_t> indices) {
  for (size_t set = 0; set < sets.size(); ++set)
    VrtcIlbcfix_SplitVq(sets[set], indices.subspan(set * kLsfSplits));
}

LsfSets VrtcIlbcfix_SimpleLsfDeQ(std::span<const int16_t> indices, int set_count) {
  LsfSets sets{};
  for (int set = 0; set < set_count; ++set) {
    ForEachSplit([&](int split, int first, int dimension, std::span<const int16_t> codebook) {
      // The rows of a split lie end to end, so an index times the dimension is the row's start.
      std::ranges::copy(codebook.subspan(indices[set * kLsfSplits + split] * dimension, dimension),
                        &sets[set][first]);
    });
  }
  return sets;
}

void VrtcIlbcfix_LsfCheck(std::span<Lsf> sets) {
  constexpr int16_t kMinGap = 319, kPush = 160, kLowest = 82, kHighest = 25723;
  for (Lsf& lsf : sets) {
    // Pushing one pair apart can crowd its neighbour, and an inverted pair is only 160 apart after
    // the first pass, so a second one follows.
    for (int pass = 0; pass < 2; ++pass) {
      for (int k = 0; k + 1 < kOrder; ++k) {
        if (lsf[k + 1] < lsf[k]) {
          lsf[k + 1] = static_cast<int16_t>(lsf[k] + kPush);
        } else if (lsf[k + 1] - lsf[k] < kMinGap) {
          lsf[k] -= kPush;
          lsf[k + 1] += kPush;
        }
        lsf[k] = std::clamp(lsf[k], kLowest, kHighest);
      }
    }
  }
}

Filter VrtcIlbcfix_LspInterpolate2PolyDec(const Lsf& older, const Lsf& newer, int weight) {
  return VrtcIlbcfix_Lsf2Poly(VrtcIlbcfix_Interpolate(older, newer, weight));
}

Filters InterpolateFilters(const Mode& mode, const LsfSets& sets, Lsf& previous) {
  const int16_t* const weights = mode.lsf_sets == 1 ? VrtcIlbcfix_kLsfWeight20ms : VrtcIlbcfix_kLsfWeight30ms;
  Filters filters{};
  for (int s = 0; s < mode.subframes; ++s) {
    // With one set, each subframe blends from the previous frame towards it. With two, only the
    // first subframe does so, and the rest go from the first set to the second.
    const bool to_first = mode.lsf_sets == 1 || s == 0;
    filters[s] = to_first ? VrtcIlbcfix_LspInterpolate2PolyDec(previous, sets[0], weights[s])
                          : VrtcIlbcfix_LspInterpolate2PolyDec(sets[0], sets[1], weights[s]);
  }
  // Stored after the loop, which still needs the old value.
  previous = sets[mode.lsf_sets - 1];
  return filters;
}

Filters VrtcIlbcfix_DecoderInterpolateLsp(const Mode& mode, std::span<const int16_t> indices, Lsf& previous) {
  LsfSets sets = VrtcIlbcfix_SimpleLsfDeQ(indices, mode.lsf_sets);
  // Done before interpolating, so that `previous` also receives the spread values.
  VrtcIlbcfix_LsfCheck(std::span(sets).first(mode.lsf_sets));
  return InterpolateFilters(mode, sets, previous);
}

}  // namespace ilbc
