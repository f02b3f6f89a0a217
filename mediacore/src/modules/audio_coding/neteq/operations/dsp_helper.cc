/*
 * Does the fixed-point arithmetic behind gain ramps, crossfades, pitch search and decimation. The
 * ramps and CrossFade return the factor that follows the last sample, so a caller can go on from
 * there with its next block. For pitch, a signal is brought down to 4 kHz, PeakDetection picks the
 * tops of a correlation and ParabolicFit places them between the coarse values, while
 * MinDistortion compares a signal directly with its own past. No state is kept between calls, and
 * the tables are constant.
 */
#include "modules/audio_coding/neteq/operations/dsp_helper.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <limits>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"

namespace VoctaRTC {
namespace {

constexpr int kRound = DspHelper::kUnity / 2;

// A Q14 factor that changes in steps of Q20.
class Ramp {
 public:
  // The 32 added is half a Q14 step, so that the shift by 6 rounds to nearest. With increment -32,
  // a factor of 16384 starts as 1048608, is still 16384 after one sample and is 16383 after two.
  Ramp(int factor, int increment) : value_(factor * 64 + 32), increment_(increment), factor_(factor) {}

  int factor() const { return factor_; }
  void Advance() {
    // The sum stops at 0 but may climb past 1.0; at that end it is the factor taken from it that
    // is capped.
    value_ = std::max(value_ + increment_, 0);
    factor_ = std::min(value_ >> 6, DspHelper::kUnity);
  }

 private:
  int value_;
  const int increment_;
  int factor_;
};

constexpr int16_t kDownsample8kHz[] = {1229, 1638, 1229};
constexpr int16_t kDownsample16kHz[] = {614, 819, 1229, 819, 614};
constexpr int16_t kDownsample32kHz[] = {584, 512, 625, 667, 625, 512, 584};
constexpr int16_t kDownsample48kHz[] = {1019, 390, 427, 440, 427, 390, 1019};
constexpr DspHelper::Decimator kDecimators[] = {
    {8000, 2, 2, kDownsample8kHz},
    {16000, 4, 3, kDownsample16kHz},
    {32000, 8, 4, kDownsample32kHz},
    {48000, 12, 4, kDownsample48kHz},
};

// Where the vertex of a parabola lies, in 1 / 240 of the way from the first of three points to the second,
// and the weights of its curvature and slope in the value there (Q8).
struct VertexPosition {
  int position;
  int curvature_weight;
  int slope_weight;
};
constexpr VertexPosition kParabola[] = {
    {120, 32, 64},   {140, 44, 75},   {150, 50, 80},   {160, 57, 85},   {180, 72, 96},   {200, 89, 107},
    {210, 98, 112},  {220, 108, 117}, {240, 128, 128}, {260, 150, 139}, {270, 162, 144}, {280, 174, 149},
    {300, 200, 160}, {320, 228, 171}, {330, 242, 176}, {340, 257, 181}, {360, 288, 192},
};

// The positions that are whole samples at the full rate, with the middle point at entry fs_mult.
const VertexPosition& PositionAt(int fs_mult, int entry) {
  // Entries run from 0 to 2 * fs_mult, one full-rate sample apart. At 48 kHz they need a list
  // because 8 / 6 isn't whole, while 1, 2 and 4 divide 8.
  constexpr int kAt48kHz[] = {0, 1, 3, 4, 5, 7, 8, 9, 11, 12, 13, 15, 16};
  return kParabola[fs_mult == 6 ? kAt48kHz[entry] : entry * 8 / fs_mult];
}

}  // namespace

int DspHelper::RampSignal(const int16_t* in, size_t length, int factor, int increment, int16_t* out) {
  Ramp ramp(factor, increment);
  for (size_t i = 0; i < length; ++i, ramp.Advance()) {
    out[i] = static_cast<int16_t>((ramp.factor() * in[i] + kRound) >> 14);
  }
  return ramp.factor();
}

int DspHelper::RampSignal(AudioMultiVector& signal, size_t start, size_t length, int factor, int increment) {
  if (start + length > signal.Size()) return factor;
  int final_factor = factor;
  for (size_t c = 0; c < signal.Channels(); ++c) {
    final_factor = RampSignal(signal[c].Samples().subspan(start, length), factor, increment);
  }
  return final_factor;
}

void DspHelper::MuteSignal(std::span<int16_t> signal, int slope) { RampSignal(signal, kUnity, -slope); }

void DspHelper::ScaleSignal(std::span<int16_t> signal, int factor) {
  for (int16_t& sample : signal) sample = static_cast<int16_t>((factor * sample + kRound) >> 14);
}

int DspHelper::CrossFade(const int16_t* in1, const int16_t* in2, size_t length, int factor, int decrement,
                         int16_t* out) {
  for (size_t i = 0; i < length; ++i, factor -= decrement) {
    // The factor isn't clamped here, so length * decrement must not exceed the factor passed in,
    // or in2 would get a weight above 1.
    out[i] = static_cast<int16_t>((factor * in1[i] + (kUnity - factor) * in2[i] + kRound) >> 14);
  }
  return factor;
}

void DspHelper::BlendOverlap(std::span<int16_t> tail, const int16_t* fresh) {
  constexpr int kOne = 1 << 15;
  const int steps = static_cast<int>(tail.size()) + 1;
  const int step = (kOne + steps / 2) / steps;  // 5461, 2979, 1560 and 1057 for each rate's overlap length
  // The first weight is one step and the last is 5 * 5461 = 27305 of 32768 for five samples, so
  // both signals count in each sample and neither end repeats one of them alone.
  int weight = step;
  for (int16_t& sample : tail) {
    sample = static_cast<int16_t>((sample * (kOne - weight) + *fresh++ * weight + kOne / 2) >> 15);
    weight += step;
  }
}

void DspHelper::PeakDetection(int16_t* data, int length, int fs_mult, std::span<Peak> peaks) {
  // ParabolicFit reads the value after the peak, so a search for several peaks stops one short of
  // the end.
  const int searched = peaks.size() == 1 ? length : length - 1;
  for (Peak& peak : peaks) {
    const int index = VrtcSpl_MaxIndexW16(data, searched);
    if (index <= 0) {
      peak = {.index = 0, .value = data[0]};
    } else if (index < searched - 1 || data[index] > data[index + 1]) {
      peak = ParabolicFit(&data[index - 1], fs_mult, index);
    } else {
      // On the last searched value, with the next one as high or higher, there is no top to fit.
      // The peak is put halfway between the two.
      peak = {.index = (2 * index + 1) * fs_mult,
              .value = static_cast<int16_t>((data[index] + data[index + 1]) >> 1)};
    }
    if (&peak != &peaks.back()) {
      // Without clearing two values to either side, the next round would find the same bump again.
      // After the last peak no search follows, so its values stay.
      std::fill(data + std::max(0, index - 2), data + std::min(searched, index + 2) + 1, 0);
    }
  }
}

DspHelper::Peak DspHelper::ParabolicFit(const int16_t* points, int fs_mult, int index) {
  // With the points at x = 0, 1 and 2, the parabola is points[0] + slope / 2 * x + curvature / 2 *
  // x * x. Its vertex is at 120 * slope / -curvature on the table's scale; the comparisons
  // multiply this out, so a curvature of 0 divides nothing.
  const int slope = 4 * points[1] - 3 * points[0] - points[2];
  const int curvature = points[0] - 2 * points[1] + points[2];
  const auto position = [=](int entry) { return PositionAt(fs_mult, entry).position; };
  // True when the vertex lies beyond the position.
  const auto is_beyond = [=](int place) { return 120 * slope > -curvature * place; };
  const auto is_before = [=](int place) { return 120 * slope < -curvature * place; };

  // The border between two entries is halfway; further ones are counted on from it in equal steps.
  const int step = position(fs_mult) - position(fs_mult - 1);
  const int border = (position(fs_mult) + position(fs_mult - 1)) / 2;
  int shift = 0;
  if (is_before(border)) {
    shift = -1;
    while (shift > -fs_mult && !is_beyond(border + shift * step)) --shift;
  } else if (is_beyond(border + step)) {
    shift = 1;
    while (shift < fs_mult && !is_before(border + (shift + 1) * step)) ++shift;
  }

  // Points 100, 200, 160 at index 10 with fs_mult 2 give slope 340, curvature -140 and a vertex at
  // 291. That is beyond 270 but before 330, so shift is 1, the index 41 and the value 203.
  const int refined = 2 * fs_mult * index + shift;
  if (shift == 0) return {.index = refined, .value = points[1]};
  const VertexPosition& vertex = PositionAt(fs_mult, fs_mult + shift);
  const int value = curvature * vertex.curvature_weight + slope * vertex.slope_weight + 256 * points[0];
  return {.index = refined, .value = static_cast<int16_t>(value / 256)};
}

int DspHelper::NormalizedCorrelation(int32_t cross, int32_t energy1, int32_t energy2) {
  if (energy1 <= 0 || energy2 <= 0) return 0;
  // Each energy is brought below 2^15, so that the product under the root fits in 32 bits.
  int shift1 = std::max(0, 16 - spl::NormShift32(energy1));
  const int shift2 = std::max(0, 16 - spl::NormShift32(energy2));
  // An even total lets the root carry half of it as a whole shift.
  if ((shift1 + shift2) % 2 != 0) ++shift1;
  const int32_t root = VrtcSpl_SqrtFloor((energy1 >> shift1) * (energy2 >> shift2));
  // The numerator gets the root's shift and 14 bits for Q14. Energies of 1000000 are shifted by 5
  // and give the root 31250; a cross of 500000 becomes 256000000, and the quotient is 8192, or
  // 0.5.
  const int32_t numerator = std::max(0, spl::ShiftRight(cross, (shift1 + shift2) / 2 - 14));
  return std::min(kUnity, VrtcSpl_DivW32W16(numerator, static_cast<int16_t>(root)));
}

DspHelper::Distortion DspHelper::MinDistortion(const int16_t* signal, int min_lag, int max_lag, int length) {
  Distortion best = {.lag = -1, .value = std::numeric_limits<int32_t>::max()};
  for (int lag = min_lag; lag <= max_lag; ++lag) {
    int32_t difference = 0;
    // This reads up to max_lag samples before `signal`, which the caller must have there.
    for (int i = 0; i < length; ++i) difference += std::abs(signal[i] - signal[i - lag]);
    if (difference < best.value) best = {.lag = lag, .value = difference};
  }
  return best;
}

const DspHelper::Decimator* DspHelper::DecimatorTo4kHz(int sample_rate_hz) {
  const auto decimator = std::ranges::find(kDecimators, sample_rate_hz, &Decimator::sample_rate_hz);
  return decimator == std::end(kDecimators) ? nullptr : decimator;
}

int DspHelper::DownsampleTo4kHz(std::span<const int16_t> in, std::span<int16_t> out, int sample_rate_hz,
                                bool compensate_delay) {
  const Decimator* decimator = DecimatorTo4kHz(sample_rate_hz);
  if (decimator == nullptr || in.size() < decimator->filter.size()) return -1;
  const std::span<const int16_t> filter = decimator->filter;
  // The filter reaches back filter.size() - 1 samples from where it starts, so the input handed on
  // begins that much later.
  const std::span<const int16_t> rest = in.subspan(filter.size() - 1);
  return VoctaRtcSpl_DownsampleFast(
      rest.data(), static_cast<int>(rest.size()), out.data(), static_cast<int>(out.size()), filter.data(),
      static_cast<int>(filter.size()), decimator->factor, compensate_delay ? decimator->delay : 0);
}

}  // namespace VoctaRTC
