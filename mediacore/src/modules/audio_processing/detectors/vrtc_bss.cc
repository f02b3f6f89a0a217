/*
 * Separates a talker from other sound, frequency by frequency, with two microphones. A call runs
 * the VAD on the first microphone, adds 160 samples to both histories and, unless the block is
 * nearly silent, transforms windowed blocks that overlap. The estimated direction and the VAD tell
 * whether the target speaks, which decides what the unmixers learn; their outputs go back to the
 * time domain and are overlapped and added. VrtcBss_Init must succeed before the setters and
 * VrtcBss_Process work, and it drops what was set and learned earlier.
 */
#include "modules/audio_processing/detectors/vrtc_bss.h"

#include <memory>
#include <new>
#include <numbers>
#include <optional>

#include "common_audio/fourier_plan.h"
#include "common_audio/sine_window.h"
#include "common_audio/vad/vrtc_vad.h"
#include "modules/audio_processing/detectors/direction_estimator.h"
#include "modules/audio_processing/float_math.h"

namespace VoctaRTC::bss {
namespace {

constexpr int kHop = 160;
constexpr float kInputScale = 6;
constexpr float kTiny = 1e-6f;
// Applied before the forward and again after the inverse transform, so that where two blocks
// overlap by 96 samples the squared slopes add up to 1.
constexpr auto& kBlocks160w256 = kSineWindow<kFftLength, kFftLength - kHop>;

using Samples = std::array<float, kFftLength>;

// Separates one frequency. A fixed first step cancels the target in the second channel; a matrix that learns
// then makes the two outputs independent.
class Unmixer {
 public:
  // `delay` is the target's phase at the second microphone against the first.
  void Reset(Complex delay) {
    delay_ = delay;
    // With the identity, the outputs start as the first microphone and as the difference in which
    // the target cancels.
    w_ = {{{1, 0}, {0, 1}}};
  }

  // One step along the natural gradient. While the target speaks, what learns is how to keep it out of the
  // second output; else how to keep the rest out of the first.
  void NGIteration(Complex x0, Complex x1, bool target_speaks) {
    const Complex y0 = Output(0, x0, x1);
    const Complex y1 = Output(1, x0, x1);
    power_ = 0.5f * power_ + 0.25f * (std::norm(y0) + std::norm(y1));
    // Dividing by the root of the smoothed power makes learning independent of loudness. Before
    // that the factor is 0.001 while the target speaks and 0.06 otherwise.
    const float step = (target_speaks ? 0.005f : 0.3f) * 0.2f / std::sqrt(power_ + kTiny);
    const Complex r01 = y0 / std::sqrt(std::norm(y0) + kTiny) * std::conj(y1);
    const Complex r10 = y1 / std::sqrt(std::norm(y1) + kTiny) * std::conj(y0);
    const int column = target_speaks ? 0 : 1;
    // Both rows must be updated from the old matrix, so the upper value is kept before it changes.
    const Complex upper = w_[0][column];
    w_[0][column] -= step * r01 * w_[1][column];
    w_[1][column] -= step * r10 * upper;
  }

  // The target as the first microphone hears it, and never more than that hears.
  Complex SolveScalingPermutation(Complex x0, Complex x1) {
    const Complex determinant = w_[0][0] * w_[1][1] - w_[0][1] * w_[1][0];
    // The inverse matrix's first entry undoes the scale that learning left free. Multiplying by
    // the conjugate over the squared norm is a division by the determinant that stays finite at 0.
    const Complex target =
        w_[1][1] * std::conj(determinant) / (std::norm(determinant) + kTiny) * Output(0, x0, x1);
    const float magnitude = std::sqrt(std::norm(target));
    // An infinite or NaN value would otherwise stay in the power or the weights and spoil later
    // blocks.
    if (!std::isfinite(magnitude + power_)) {
      power_ = 0;
      Reset(delay_);
      return x0;
    }
    const float limit = std::sqrt(std::norm(x0));
    return magnitude > limit ? target * (limit / (magnitude + kTiny)) : target;
  }

 private:
  Complex Output(int row, Complex x0, Complex x1) const {
    return w_[row][0] * x0 + w_[row][1] * (x1 - delay_ * x0);
  }

  Complex delay_;
  std::array<std::array<Complex, 2>, 2> w_;
  float power_ = 0;
};

// Returns the sum of the magnitudes.
float ApplyWindow(Samples& samples) {
  float level = 0;
  for (int n = 0; n < kFftLength; ++n) level += std::abs(samples[n] *= kBlocks160w256[n]);
  return level;
}

Spectrum Transform(const Samples& samples) {
  Spectrum spectrum;
  FourierPlan::OfLength(kFftLength).Forward(samples.data(), reinterpret_cast<float*>(spectrum.data()), -1);
  spectrum[0].imag(0);
  return spectrum;
}

class Separator {
 public:
  Separator() { InitializeUnMixingMatrix(); }

  void Process(const int16_t* first, const int16_t* second, bool has_speech, int16_t* out);

  // Changes to the direction and spacing reach the unmixers at the next InitializeUnMixingMatrix,
  // while the direction estimate and the test against it use them at once.
  float target_degrees = 90;
  float spacing_m = 0.13f;
  bool tracks_target = false;
  float output_gain = 1;

 private:
  void InitializeUnMixingMatrix();
  Samples Append(int microphone, const int16_t* frame);
  bool FollowDirection(DirectionEstimator::Direction direction);
  Spectrum Separate(const Spectrum& first, const Spectrum& second, bool has_speech);
  void ReverseWindowedFFT(const Spectrum& spectrum, float input_level);

  std::array<Samples, 2> inputs_ = {};
  Samples output_ = {};
  DirectionEstimator direction_;
  float tracked_degrees_ = 90;
  int64_t blocks_since_aiming_ = 0;
  std::array<Unmixer, kBins> unmixers_;
};

void Separator::InitializeUnMixingMatrix() {
  constexpr double kPi = std::numbers::pi;
  // At 0 degrees and 13 cm the second microphone hears the target about 0.38 ms later, some 6
  // samples; at 90 degrees the delay is 0 and the phases are 1.
  const double delay_s = spacing_m * std::cos(target_degrees * kPi / 180) / kSpeedOfSound;
  for (int k = 0; k < kBins; ++k) {
    unmixers_[k].Reset(Complex(std::polar(1.0, -2 * kPi * delay_s * k * kSampleRateHz / kFftLength)));
  }
}

// Drops the oldest 160 samples and puts the new ones behind the 96 that stay. The caller gets a
// copy, so its window doesn't touch the history.
Samples Separator::Append(int microphone, const int16_t* frame) {
  Samples& input = inputs_[microphone];
  std::transform(frame, frame + kHop, std::shift_left(input.begin(), input.end(), kHop),
                 [](int16_t sample) { return kInputScale * sample; });
  return input;
}

void Separator::Process(const int16_t* first, const int16_t* second, bool has_speech, int16_t* out) {
  Samples first_block = Append(0, first);
  Samples second_block = Append(1, second);
  ApplyWindow(second_block);
  // A nearly silent block skips learning, direction and gain; what the last block left in the
  // output still fades out.
  if (const float level = ApplyWindow(first_block); level >= 1) {
    ReverseWindowedFFT(Separate(Transform(first_block), Transform(second_block), has_speech), level);
  }
  // The next block begins 160 samples later, so these are complete; the other 96 wait for its
  // overlap.
  std::transform(output_.begin(), output_.begin() + kHop, out, TruncateToS16);
  std::fill(std::shift_left(output_.begin(), output_.end(), kHop), output_.end(), 0.0f);
}

// Aims at the talker anew where that is due. Returns whether speech counts as the target's.
bool Separator::FollowDirection(DirectionEstimator::Direction direction) {
  constexpr int kBlocksPerAiming = 626;
  ++blocks_since_aiming_;
  const bool is_on_target = std::abs(direction.degrees - target_degrees) <= 20;
  bool aims = false;
  if (!tracks_target) {
    // Without tracking, small corrections come at most once in 626 processed blocks, 6.26 s of
    // sound.
    aims = is_on_target && blocks_since_aiming_ >= kBlocksPerAiming;
    if (aims) blocks_since_aiming_ = 0;
  } else if (direction.is_reliable) {
    aims = std::abs(direction.degrees - tracked_degrees_) > 10;
    tracked_degrees_ = direction.degrees;
  }
  if (aims) {
    target_degrees = direction.degrees;
    InitializeUnMixingMatrix();
  }
  return tracks_target || is_on_target;
}

Spectrum Separator::Separate(const Spectrum& first, const Spectrum& second, bool has_speech) {
  // FollowDirection stands first because it must count blocks and follow the talker even without
  // speech.
  const bool target_speaks =
      FollowDirection(direction_.TdoaEstimation(first, second, spacing_m)) && has_speech;
  Spectrum target = {};
  for (int k = 1; k < kBins - 1; ++k) {
    unmixers_[k].NGIteration(first[k], second[k], target_speaks);
    target[k] = unmixers_[k].SolveScalingPermutation(first[k], second[k]);
  }
  return target;
}

// A block of which little is left is mostly interference, and is lowered further.
void Separator::ReverseWindowedFFT(const Spectrum& spectrum, float input_level) {
  Samples block;
  FourierPlan::OfLength(kFftLength)
      .Inverse(reinterpret_cast<const float*>(spectrum.data()), 0, 0, -1, 2.0f / kFftLength, block.data());
  const float kept = ApplyWindow(block) / (input_level + kTiny);
  // A kept part of 0.2 moves a gain of 1 to 0.9 + 0.02 = 0.92; from 0.5 up the gain returns toward
  // 1.
  output_gain = 0.9f * output_gain + 0.1f * (kept < 0.5f ? kept : 1);
  for (int n = 0; n < kFftLength; ++n) output_[n] += output_gain * block[n];
}

}  // namespace
}  // namespace VoctaRTC::bss

using namespace VoctaRTC::bss;

struct BssCore {
  ~BssCore() { VrtcVad_Free(vad); }

  VrtcVadInst* vad = nullptr;
  std::optional<Separator> separator;
};

static int VrtcBss_InitCore(BssCore& bss) {
  // Emptied first, so that a failure below leaves the handle not ready. The VAD is created once
  // and kept for later calls.
  bss.separator.reset();
  if (bss.vad == nullptr && VrtcVad_Create(&bss.vad) != 0) return -1;
  if (VrtcVad_Init(bss.vad) != 0) return -2;
  if (VrtcVad_set_mode(bss.vad, 2) != 0) return -3;
  bss.separator.emplace();
  return 0;
}

static void VrtcBss_ProcessCore(BssCore& bss, const int16_t* first, const int16_t* second, int16_t* out) {
  const bool has_speech = VrtcVad_Process(bss.vad, kSampleRateHz, first, kHop) == 1;
  bss.separator->Process(first, second, has_speech, out);
}

static bool IsReady(const BssCore* bss) { return bss != nullptr && bss->separator; }

int VrtcBss_Create(BssCore** bss) {
  *bss = new (std::nothrow) BssCore;
  return *bss == nullptr ? -1 : 0;
}

int VrtcBss_Free(BssCore* bss) {
  delete bss;
  return 0;
}

int VrtcBss_Init(BssCore* bss, int sample_rate_hz) { return bss == nullptr ? -1 : VrtcBss_InitCore(*bss); }

int VrtcBss_Set_TargetDirection(BssCore* bss, float degrees) {
  // Written as a negation so that NaN is refused as well.
  if (!IsReady(bss) || !(degrees >= 0 && degrees <= 180)) return -1;
  bss->separator->target_degrees = degrees;
  return 0;
}

int VrtcBss_Set_MicSpacing(BssCore* bss, float cm) {
  if (!IsReady(bss) || !(cm > 3 && cm <= 30)) return -1;
  bss->separator->spacing_m = cm / 100;
  return 0;
}

int VrtcBss_Set_DoaTracking(BssCore* bss, bool enable) {
  if (!IsReady(bss)) return -1;
  bss->separator->tracks_target = enable;
  return 0;
}

int VrtcBss_Process(BssCore* bss, const int16_t* mic0_low, const int16_t* mic0_high, const int16_t* mic1_low,
                    const int16_t* mic1_high, int16_t* out_low, int16_t* out_high) {
  if (!IsReady(bss)) return -1;
  VrtcBss_ProcessCore(*bss, mic0_low, mic1_low, out_low);
  return 0;
}

float VrtcBss_GetTargetSignalProb(const BssCore* bss) {
  return IsReady(bss) ? bss->separator->output_gain : 1;
}
