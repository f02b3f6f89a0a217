/*
 * Codes the harmonic magnitudes of a frame as a gain times the sum of two shapes, on a grid of
 * points that doesn't depend on the pitch. The harmonics are resampled to that grid and weighted
 * before the search. For the enhancement, the coded envelope is resampled back to the harmonics
 * and further books code the difference, so the envelope's indices must be set first.
 */
#include "codecs/hvxc/encoder/magnitude_quantiser.h"

#include <algorithm>
#include <functional>
#include <iterator>

#include "codecs/hvxc/encoder/harmonics.h"
#include "codecs/hvxc/encoder/search.h"
#include "codecs/hvxc/encoder/weighting.h"
#include "codecs/hvxc/spectrum.h"
#include "codecs/hvxc/tables.h"

namespace hvxc {
namespace {

// Spacings are in eighths of a bin.
constexpr double kPointSpacing = kOversampling * kEnvelopeBins / kEnvelopePoints;
double HarmonicSpacing(float pitch) { return kOversampling * kWindowLength / double{pitch}; }

// Brings values along the frequency axis from one spacing to another. Both begin at 0 Hz.
void IpAmFIR_Deci_r(std::span<const float> input, double input_spacing, std::span<float> output,
                    double output_spacing) {
  // Gives the place of an oversampled input value in eighths of a bin, held at the end of the
  // band.
  const auto position = [&](int fine) {
    return std::min(IPC_inint(fine * input_spacing / kOversampling), kOversampling * kBins);
  };
  for (size_t n = 0; n < output.size(); ++n) {
    const int wanted = IPC_inint(static_cast<double>(n) * output_spacing);
    // With an input spacing of 24, a wanted place of 40 gives fine = 13 at place 39; the next is
    // at 42, so the share is 1/3.
    int fine = static_cast<int>(wanted * kOversampling / input_spacing);
    // Rounded places can lie lower than the division assumes. With a spacing of 18, place 2 gives
    // fine = 0, though value 1 already rounds to 2.
    if (position(fine + 1) <= wanted) ++fine;
    const float share =
        static_cast<float>(wanted - position(fine)) / static_cast<float>(position(fine + 1) - position(fine));
    output[n] = (1 - share) * Oversampled(input, fine) + share * Oversampled(input, fine + 1);
  }
}

Target<kEnvelopePoints> EnvelopeTarget(Harmonics harmonics, float pitch, const BinWeights& weights) {
  // Harmonics came by value, so the caller keeps its own entry for 0 Hz.
  harmonics[0] = 0;
  std::array<float, kEnvelopePoints + 1> points;
  IpAmFIR_Deci_r(std::span(harmonics).first(TopHarmonic(pitch) + 1), HarmonicSpacing(pitch), points,
                 kPointSpacing);

  Target<kEnvelopePoints> target;
  std::copy(points.begin() + 1, points.end(), target.values.begin());
  // A target that is almost zero gets equal weights.
  const bool silent = Rms(target.values) <= 1e-5f;
  for (int i = 0; i < kEnvelopePoints; ++i) {
    // Point i + 1 belongs here, because the point at 0 Hz was dropped.
    const float weight = silent ? 1 : weights[static_cast<int>((i + 1) * kEnvelopeBins / kEnvelopePoints)];
    target.weights[i] = weight * weight;
  }
  return target;
}

// Each pair's weighted product with the target and its energy follow from those of its two shapes and their
// product with each other.
void SearchEnvelope(const Target<kEnvelopePoints>& target, EnvelopeIndices& indices) {
  struct Shape {
    Envelope weighted;
    float product;
    float energy;
  };
  constexpr int kShapes = std::size(cba_lpc.shapes[0]);
  Shape books[2][kShapes];
  for (int book = 0; book < 2; ++book) {
    for (int s = 0; s < kShapes; ++s) {
      Shape& shape = books[book][s];
      std::ranges::transform(target.weights, cba_lpc.shapes[book][s], shape.weighted.begin(),
                             std::multiplies());
      shape.product = Dot(shape.weighted, target.values);
      shape.energy = Dot(shape.weighted, cba_lpc.shapes[book][s]);
    }
  }

  float best_score = -1000;
  float gain = 0;
  for (int first = 0; first < kShapes; ++first) {
    for (int second = 0; second < kShapes; ++second) {
      const Shape& a = books[0][first];
      const Shape& b = books[1][second];
      const float product = a.product + b.product;
      // The energy of a sum is both energies plus twice the cross product, so one dot product per
      // pair is enough.
      const float energy = a.energy + b.energy + 2 * Dot(a.weighted, cba_lpc.shapes[1][second]);
      // With the best gain, a larger score means a smaller error. Unlike the squared form it keeps
      // the sign, so a negative product can't beat a positive one. A product of 6 and an energy of
      // 4 score 3, with a gain of 1.5.
      const float score = product / std::sqrt(energy);
      // Written so that a NaN, as from 0 / 0, is passed over.
      if (!(score > best_score)) continue;
      best_score = score;
      gain = product / energy;
      indices[kEnvelopeShapes] = first;
      indices[kEnvelopeShapes + 1] = second;
    }
  }
  indices[kEnvelopeGain] = NearestGain(gain, cba_lpc.gains);
}

Target<kEnhancedHarmonics> Remainder(const Harmonics& harmonics, float pitch, const BinWeights& weights,
                                     const EnvelopeIndices& indices) {
  const auto envelope =
      QuantisedEnvelope(indices[kEnvelopeShapes], indices[kEnvelopeShapes + 1], indices[kEnvelopeGain]);
  // A pitch of 30 gives 14 harmonics before the cap. Those beyond the count keep a weight of zero
  // and don't sway the search.
  const int count = std::min(static_cast<int>(pitch * 0.95 * 0.5), kEnhancedHarmonics);
  std::array<float, kEnhancedHarmonics + 1> coded;
  IpAmFIR_Deci_r(envelope, kPointSpacing, std::span(coded).first(count + 1), HarmonicSpacing(pitch));

  Target<kEnhancedHarmonics> target;
  for (int k = 1; k <= count; ++k) {
    const float weight = weights[static_cast<int>(k * kWindowLength / double{pitch})];
    target.values[k - 1] = harmonics[k] - coded[k];
    target.weights[k - 1] = weight * weight;
  }
  return target;
}

void StVq(const Target<kEnhancedHarmonics>& target, EnvelopeIndices& indices) {
  // Harmonics count from 1, while the target begins with the first at index 0.
  ForEachHarmonicBook([&](int stage, int harmonic, const auto& book) {
    static const Columns columns(book);  // one for each book, as no two have the same type
    indices[kHarmonicShapes + stage] =
        columns.Nearest(&target.values[harmonic - 1], &target.weights[harmonic - 1]);
  });
}

}  // namespace

BinWeights percep_weight_alpha(const Polynomial& alpha) {
  auto response = SpectralWeightingFilter<40>(alpha);
  AllPole().Run(alpha, response);
  std::array<float, kBins> padded{};
  std::ranges::copy(response, padded.begin());
  const auto magnitudes = IPC_fcall_fft(padded);

  BinWeights weights;
  // The transform has half as many bins as the weights, so even entries are copied and odd ones
  // are the mean of their neighbours: j = 3 fills entries 6 and 7.
  for (int j = 0; j < kBins / 2; ++j) {
    weights[2 * j] = magnitudes[j];
    weights[2 * j + 1] = (magnitudes[j] + magnitudes[j + 1]) / 2;
  }
  return weights;
}

QuantisedHarmonics harm_quant(const Harmonics& harmonics, float pitch, const BinWeights& weights,
                              bool enhanced) {
  // All that follows uses the rounded pitch, which is also the one returned: 41.3 becomes 83 / 2 =
  // 41.5.
  QuantisedHarmonics result{.pitch = static_cast<float>(IPC_inint(2 * pitch)) / 2};
  result.envelope = EnvelopeTarget(harmonics, result.pitch, weights);
  SearchEnvelope(result.envelope, result.indices);
  if (enhanced) {
    result.remainder = Remainder(harmonics, result.pitch, weights, result.indices);
    StVq(result.remainder, result.indices);
  }
  return result;
}

}  // namespace hvxc
