/*
 * Lowers noise in overlapping windowed blocks: it scales each frequency bin of a block by a gain
 * that is lower the more noise the bin holds, and adds the blocks up again. The exported functions
 * check the instance and hand over to Suppressor, where Process runs the analysis, the gains and
 * the synthesis. The noise estimate, the gains and the last block's ratios carry over, so a
 * stream's blocks must come in order.
 */
#include "modules/audio_processing/noise_suppression/vrtc_nsx.h"

#include <new>
#include <optional>
#include <span>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"
#include "common_audio/sine_window.h"
#include "modules/audio_processing/core_status.h"
#include "modules/audio_processing/noise_suppression/nsx_noise_estimate.h"
#include "modules/audio_processing/noise_suppression/nsx_speech_model.h"

namespace VoctaRTC::nsx {
namespace {

using Samples = std::array<int16_t, kMaxAnalysisLength>;
using GainMap = std::array<int16_t, 257>;

// The ramp is the overlap of two blocks, 128 - 80 = 48 or 256 - 160 = 96 samples. The window is
// applied both before and after the transforms.
constexpr Samples WindowQ14(int length, int ramp) {
  Samples window = {};
  for (int i = 0; i < length; ++i)
    window[i] = static_cast<int16_t>(kOneQ14 * SineWindowAt(i, length, ramp) + 0.5);
  return window;
}
constexpr Samples kBlocks80w128x = WindowQ14(128, 48);
constexpr Samples kBlocks160w256x = WindowQ14(256, 96);

// Makes a table of a gain by the part of a block's amplitude that has been left.
GainMap MapOf(auto gain) {
  GainMap map;
  // The index is the energy that is left, in 256ths, so entry 64 stands for half the amplitude. A
  // gain of 1 is 8192.
  for (int i = 0; i < std::ssize(map); ++i) map[i] = static_cast<int16_t>(8192 * gain(std::sqrt(i / 256.0)));
  return map;
}
// Lowers a block that has lost more than half its amplitude: with `lowest` at 0.25, down to 1 -
// 0.3 * 0.25 = 0.925.
GainMap PauseMap(double lowest) {
  return MapOf([=](double kept) { return 1 - 0.3 * (0.5 - std::clamp(kept, lowest, 0.5)); });
}
// Gives speech back what it has lost.
const GainMap kFactor1Table =
    MapOf([](double kept) { return kept > 0.5 ? std::min(1 + 1.3 * (kept - 0.5), 1 / kept) : 1; });
const GainMap kFactor2Aggressiveness1 = PauseMap(0.25);
const GainMap kFactor2Aggressiveness2 = PauseMap(0.125);

// The overdrive is in Q8 and the lowest gain in Q14: 282 is 1.1, and 1024 is 1/16, or 24 dB down.
constexpr Policy kPolicies[] = {{256, 8192, nullptr},
                                {256, 4096, &kFactor2Aggressiveness1},
                                {282, 1024, &kFactor2Aggressiveness2},
                                {282, 800, &kFactor2Aggressiveness2}};

// The suppression of one stream, and the way of a block through it.
class Suppressor {
 public:
  explicit Suppressor(int sample_rate_hz);

  void Process(const int16_t* in, int16_t* out);
  void ProcessHighBand(const int16_t* in, int16_t* out);

  const bool has_high_band;
  Policy policy = kPolicies[0];
  NoiseSpectrum noise = {.q = 11};  // the final estimate; its highest bin has 27 bits
  float signal_to_noise = 0;
  float residual_noise = 0;

 private:
  bool DataAnalysis();
  void MeasureMagnitudes();
  void UpdateGains();
  SpeechModel::Snr EstimateSnr(const NoiseSpectrum& rough_noise) const;
  void UpdateNoise(const PerBin<int32_t>& non_speech);
  void ComputeWienerGains();
  void UpdateFigures();
  void RememberSnr();
  void DataSynthesis();
  int MappedGain(const Samples& block) const;
  int HighBandGain() const;
  void Append(Samples& buffer, const int16_t* block) const;
  int64_t Energy(const Samples& block) const;

  const int block_length_;
  const int length_;  // of the analysis
  const Samples& window_;
  VrtcSpl_RealFftHandle fft_;

  Samples input_ = {};
  Samples output_ = {};
  Samples high_band_ = {};
  bool is_silent_ = false;
  int64_t input_energy_ = 0;
  std::array<int16_t, kMaxAnalysisLength + 2> spectrum_ = {};
  Magnitudes magnitudes_;

  int block_index_ = -1;  // stops soon after the start
  QuantileNoise quantiles_;
  StartupModel startup_model_;
  SpeechModel speech_model_;
  PerBin<uint32_t> previous_snr_;  // of the last block's output, Q11
  PerBin<int32_t> gains_;          // Q14
};

Suppressor::Suppressor(int sample_rate_hz)
    : has_high_band(sample_rate_hz == 32000),
      block_length_(80 * RateFactor(sample_rate_hz)),
      length_(128 * RateFactor(sample_rate_hz)),
      window_(sample_rate_hz == 8000 ? kBlocks80w128x : kBlocks160w256x),
      fft_{.order = std::countr_zero<unsigned>(length_)},
      magnitudes_{.stages = fft_.order},
      speech_model_(fft_.order) {
  previous_snr_.fill(kMaxSnr);
  gains_.fill(kOneQ14);
}

void Suppressor::Process(const int16_t* in, int16_t* out) {
  Append(input_, in);
  is_silent_ = !DataAnalysis();
  // A silent block leaves the noise, the gains and the models as they were. What earlier blocks
  // have added to the output still goes out.
  if (!is_silent_) {
    UpdateGains();
    DataSynthesis();
  }
  // The next block starts after these samples, so they are complete. The end must be zero again,
  // as DataSynthesis adds to it.
  std::copy_n(output_.begin(), block_length_, out);
  constexpr int16_t kZeros[kMaxBlockLength] = {};
  Append(output_, kZeros);
}

void Suppressor::Append(Samples& buffer, const int16_t* block) const {
  std::copy_n(block, block_length_, std::shift_left(buffer.begin(), buffer.begin() + length_, block_length_));
}

int64_t Suppressor::Energy(const Samples& block) const {
  int scale = 0;
  const int64_t energy = VrtcSpl_Energy(block.data(), length_, &scale);
  return energy << scale;
}

// Returns false for a block of zeros.
bool Suppressor::DataAnalysis() {
  Samples block;
  for (int i = 0; i < length_; ++i)
    block[i] = static_cast<int16_t>((window_[i] * input_[i] + kOneQ14 / 2) >> 14);
  const int peak = VoctaRtcSpl_MaxAbsValueW16(block.data(), length_);
  if (peak == 0) return false;
  input_energy_ = Energy(block);
  // Uses as many of the 16 bits as it can: a peak of 1000 has 10 bits, so the block moves up by 5,
  // to 32000. DataSynthesis undoes this.
  magnitudes_.norm_shift = 15 - spl::BitSize(peak);
  for (int i = 0; i < length_; ++i) block[i] = static_cast<int16_t>(block[i] * (1 << magnitudes_.norm_shift));
  VoctaRtcSpl_RealForwardFFT(&fft_, block.data(), spectrum_.data());
  spectrum_[1] = spectrum_[length_ + 1] = 0;
  MeasureMagnitudes();
  return true;
}

// The block's normalisation is still in the magnitudes, so a comparison with the noise needs
// magnitudes_.q().
void Suppressor::MeasureMagnitudes() {
  Vectorized([this, bins = magnitudes_.bins()] {
    uint32_t sum = 0;
    uint32_t energy = 0;
    for (int k = 0; k < bins; ++k) {
      // Of a real signal, no bin is longer than a sample.
      const int32_t square =
          spl::WrapAdd(spectrum_[2 * k] * spectrum_[2 * k], spectrum_[2 * k + 1] * spectrum_[2 * k + 1]);
      sum += magnitudes_.values[k] = static_cast<uint16_t>(static_cast<int32_t>(std::sqrt(double(square))));
      energy += square;
    }
    magnitudes_.sum = sum;
    magnitudes_.energy = energy;
    for (int k = 0; k < bins; ++k) magnitudes_.log2[k] = static_cast<int16_t>(Log2Q8(magnitudes_.values[k]));
  });
}

// The order matters: the Wiener gains need the updated noise, and the figures need the final
// gains. RememberSnr comes last, because EstimateSnr and ComputeWienerGains still read the ratios
// of the block before.
void Suppressor::UpdateGains() {
  if (block_index_ < kModelBlocks) startup_model_.Add(magnitudes_, policy);
  block_index_ = std::min(block_index_, kSettledBlocks) + 1;
  NoiseSpectrum rough_noise = quantiles_.NoiseEstimationC(magnitudes_, block_index_);
  std::optional<PerBin<uint16_t>> model_gains;
  if (block_index_ < kModelBlocks)
    model_gains = startup_model_.Blend(magnitudes_, policy, block_index_, rough_noise);

  UpdateNoise(speech_model_.SpeechNoiseProb(magnitudes_, EstimateSnr(rough_noise), block_index_));
  ComputeWienerGains();
  for (int k = 0; model_gains && k < magnitudes_.bins(); ++k) {
    // Hands over from the start-up model step by step: block 0 takes the model's gains alone, and
    // halfway to kModelBlocks both count the same.
    gains_[k] = (gains_[k] * block_index_ + (*model_gains)[k] * (kModelBlocks - block_index_)) / kModelBlocks;
  }
  UpdateFigures();
  RememberSnr();
}

SpeechModel::Snr Suppressor::EstimateSnr(const NoiseSpectrum& rough_noise) const {
  const double scale = std::ldexp(1, 11 + rough_noise.q - magnitudes_.q());
  return Vectorized([&, bins = magnitudes_.bins()] {
    SpeechModel::Snr snr;
    for (int k = 0; k < bins; ++k) {
      const uint32_t ratio =
          LimitedQuotient(scale * magnitudes_.values[k], static_cast<int32_t>(rough_noise.values[k]));
      snr.posterior[k] = magnitudes_.values[k] == 0 ? kOneQ11 : std::max<uint32_t>(ratio, kOneQ11);
      // The last block's ratio weighs 2007 / 2048 = 0.98 and this one's excess 0.02; a shift by 10
      // instead of 11 doubles the sum. A previous ratio of 1 (2048) and a posterior one of 3
      // (6144) give 4178 + 2048 = 6226, or 3.04.
      snr.prior[k] = ((2007 * previous_snr_[k] + 41 * (snr.posterior[k] - kOneQ11) + 512) >> 10) + kOneQ11;
    }
    return snr;
  });
}

// Moves each bin towards its magnitude as far as that is noise; far more slowly upwards in and next to
// speech.
void Suppressor::UpdateNoise(const PerBin<int32_t>& non_speech) {
  constexpr int kMaxQ = 31;
  const int bins = magnitudes_.bins();
  const auto speed = [&](int k) { return k >= 0 && non_speech[k] < 205 ? 3 : 26; };  // Q8
  PerBin<int64_t> updated;
  uint64_t all_bits = 0;
  for (int k = 0; k < bins; ++k) {
    const int64_t excess =
        Shifted(magnitudes_.values[k], noise.q - 11 - magnitudes_.q()) - (noise.values[k] >> 11);
    // Only the bin below counts as a neighbour. A rise takes the slower of the two speeds, a fall
    // the faster.
    const auto [slower, faster] = std::minmax({speed(k - 1), speed(k)});
    const int64_t pull = std::abs(excess) * non_speech[k];
    // Two factors in Q8 less a shift by 5 give back the 11 bits that `excess` lacks. At speed 26,
    // an excess of 100 with `non_speech` at 256 gives 20800 / 2048, or about 10.
    const int64_t step = ((pull >= 1 << 26 ? pull & ~31 : pull) * (excess > 0 ? slower : faster)) >> 5;
    all_bits |= updated[k] = noise.values[k] + (excess > 0 ? step : -step);
  }
  // The OR of the values is as wide as the widest one. At 24 bits they move up by 3, and so does
  // q. Faint noise can stay narrower than 27 bits, as q ends at 31.
  const int shift =
      all_bits == 0 ? 0 : std::min(27 - static_cast<int>(std::bit_width(all_bits)), kMaxQ - noise.q);
  for (int k = 0; k < bins; ++k) noise.values[k] = static_cast<uint32_t>(Shifted(updated[k], shift));
  noise.q += shift;
}

// The gain is the smoothed ratio divided by itself plus the overdrive. Q22 over Q8 is Q14: a ratio
// of 1 is 4194304, so an overdrive of 256 gives 4194304 / 512 = 8192, or 0.5.
void Suppressor::ComputeWienerGains() {
  const double scale = std::ldexp(1, 11 + noise.q - magnitudes_.q());
  Vectorized([&, bins = magnitudes_.bins(), overdrive = policy.overdrive, floor = policy.gain_floor] {
    for (int k = 0; k < bins; ++k) {
      const double bin_noise = static_cast<int32_t>(noise.values[k]);
      const double speech = scale * magnitudes_.values[k] - kOneQ11 * bin_noise;
      const uint32_t snr = LimitedQuotient(std::max(speech, 0.0), speech > 0 ? bin_noise : 1);
      const uint32_t smoothed = 2007 * previous_snr_[k] + 41 * snr;  // Q22
      const auto divisor = static_cast<int32_t>(overdrive + ((smoothed + 8192) >> 14));
      const int32_t gain = LimitedQuotient(double(static_cast<int32_t>(smoothed)) + (divisor >> 1), divisor);
      gains_[k] = std::clamp(gain, floor, kOneQ14);
    }
  });
}

// The figures cover 500 Hz to 6 kHz.
void Suppressor::UpdateFigures() {
  const float noise_scale = std::ldexp(1.0f, -noise.q);
  const float magnitude_scale = std::ldexp(1.0f, -magnitudes_.q());
  Vectorized([&] {
#pragma clang fp reassociate(on)
    float noise_power = 0, residual_power = 0, output_power = 0;
    for (int k = 8; k < 96; ++k) {
      const float bin_noise = static_cast<float>(static_cast<int32_t>(noise.values[k])) * noise_scale;
      const float residual = bin_noise * static_cast<float>(gains_[k]) / kOneQ14;
      // The magnitude after the gain, but counted as at most 8 times the noise. The small constant
      // guards against a division by zero.
      const float output =
          residual * std::min(magnitudes_.values[k] * magnitude_scale / (bin_noise + 0.0001f), 8.0f);
      noise_power += bin_noise * bin_noise;
      residual_power += residual * residual;
      output_power += output * output;
    }
    signal_to_noise = 0.99f * signal_to_noise + 0.00999999f * output_power / (noise_power + 0.0001f);
    // Stands still while the averaged ratio is 1 or more, which keeps loud speech out of it.
    if (signal_to_noise < 1) residual_noise = 0.99f * residual_noise + 0.00999999f * residual_power;
  });
}

// Takes the ratio after the gain, so a bin that was held down starts low in the next block.
void Suppressor::RememberSnr() {
  const double scale = std::ldexp(1, 11 + noise.q - magnitudes_.q() - 14);
  Vectorized([&, bins = magnitudes_.bins()] {
    for (int k = 0; k < bins; ++k) {
      previous_snr_[k] =
          LimitedQuotient(scale * magnitudes_.values[k] * gains_[k], static_cast<int32_t>(noise.values[k]));
    }
  });
}

void Suppressor::DataSynthesis() {
  Vectorized([this, bins = magnitudes_.bins(), length = length_] {
    for (int k = 0; k < bins; ++k) {
      spectrum_[2 * k] = static_cast<int16_t>((spectrum_[2 * k] * gains_[k]) >> 14);
      spectrum_[2 * k + 1] = static_cast<int16_t>((spectrum_[2 * k + 1] * gains_[k]) >> 14);
    }
    Samples block;
    const int shift =
        magnitudes_.norm_shift - VoctaRtcSpl_RealInverseFFT(&fft_, spectrum_.data(), block.data());
    for (int i = 0; i < length; ++i) block[i] = spl::Sat16(spl::ShiftRight(block[i], shift));
    // Comes before the second window, as input_energy_ was measured after only one.
    const int gain = MappedGain(block);
    for (int i = 0; i < length; ++i) {
      const int windowed = (window_[i] * block[i] + kOneQ14 / 2) >> 14;
      output_[i] = spl::AddSat16(output_[i], spl::Sat16((windowed * gain + 4096) >> 13));
    }
  });
}

// Returns the gain for the whole block, Q13: more for speech, less for a pause.
int Suppressor::MappedGain(const Samples& block) const {
  // The gain stays 1 under policy 0 and until enough blocks have passed; the last test guards the
  // division.
  if (policy.pause_gains == nullptr || block_index_ <= kSettledBlocks || input_energy_ == 0) return 8192;
  const int64_t kept = std::min<int64_t>((256 * Energy(block) + input_energy_ / 2) / input_energy_, 256);
  const int pause = speech_model_.prior_non_speech();
  // Mixes the gains for speech and pause by the likelihood of a pause. With a sixteenth of the
  // energy kept under policy 1 they are 1 and 0.925, so a likelihood of one half gives about 0.96.
  return ((kFactor1Table[kept] * (kOneQ14 - pause)) >> 14) + (((*policy.pause_gains)[kept] * pause) >> 14);
}

// Returns about the mean of the gains.
int Suppressor::HighBandGain() const {
  // Each term is about gain / 128.5, rounded down. For a gain of 16384 it is 127, and 129 bins
  // make 16383.
  int sum = 0;
  for (const int gain : gains_) sum += gain - ((gain * 32513 + 32767) >> 15);
  return std::clamp(sum, policy.gain_floor, kOneQ14);
}

// Needs Process to have run for the same block. The samples leave from the front of the buffer, as
// late as the low band's. In silence they pass unscaled, since the gains are then an older
// block's.
void Suppressor::ProcessHighBand(const int16_t* in, int16_t* out) {
  Append(high_band_, in);
  const int gain = is_silent_ ? kOneQ14 : HighBandGain();
  for (int i = 0; i < block_length_; ++i) out[i] = static_cast<int16_t>((gain * high_band_[i]) >> 14);
}

int VrtcNsx_InitCore(std::optional<Suppressor>& suppressor, int sample_rate_hz) {
  if (CoreSampleRate(sample_rate_hz) == 0) return -1;
  // Replaces the whole state. A rate that is refused leaves the old one in use.
  suppressor.emplace(sample_rate_hz);
  return 0;
}

int VrtcNsx_set_policy_core(Suppressor& suppressor, int policy) {
  if (policy < 0 || policy >= std::ssize(kPolicies)) return -1;
  suppressor.policy = kPolicies[policy];
  return 0;
}

int VrtcNsx_ProcessCore(Suppressor& suppressor, const int16_t* speech, const int16_t* speech_high,
                        int16_t* out, int16_t* out_high, int mode) {
  if (suppressor.has_high_band && speech_high == nullptr) return -1;
  if (mode == 0) VrtcNsx_set_policy_core(suppressor, 1);
  suppressor.Process(speech, out);
  if (suppressor.has_high_band) suppressor.ProcessHighBand(speech_high, out_high);
  return 0;
}

}  // namespace
}  // namespace VoctaRTC::nsx

using namespace VoctaRTC::nsx;

// Empty from VrtcNsx_Create until VrtcNsx_Init succeeds; IsReady turns away calls made before
// that.
struct NsxInstance : std::optional<Suppressor> {};

static bool IsReady(const NsxInstance* nsx) { return nsx != nullptr && nsx->has_value(); }

int VrtcNsx_Create(NsxInstance** nsx) {
  VrtcSpl_Init();
  *nsx = new (std::nothrow) NsxInstance;
  return *nsx == nullptr ? -1 : 0;
}

int VrtcNsx_Free(NsxInstance* nsx) {
  delete nsx;
  return 0;
}

int VrtcNsx_Init(NsxInstance* nsx, int sample_rate_hz) {
  return nsx == nullptr ? -1 : VrtcNsx_InitCore(*nsx, sample_rate_hz);
}

int VrtcNsx_set_policy(NsxInstance* nsx, int policy) {
  return IsReady(nsx) ? VrtcNsx_set_policy_core(**nsx, policy) : -1;
}

int VrtcNsx_Process(NsxInstance* nsx, const int16_t* speech, const int16_t* speech_high, int16_t* out,
                    int16_t* out_high, int band_flag, int dump_flag, int mode) {
  return IsReady(nsx) ? VrtcNsx_ProcessCore(**nsx, speech, speech_high, out, out_high, mode) : -1;
}

const uint32_t* VrtcNsx_noise_estimate(const NsxInstance* nsx, int* q) {
  *q = IsReady(nsx) ? (*nsx)->noise.q : 11;
  // Points into the instance, so the next VrtcNsx_Process can change the values and their Q.
  return IsReady(nsx) ? (*nsx)->noise.values.data() : nullptr;
}

size_t VrtcNsx_num_freq() { return kMaxBins; }

float VrtcNsx_signal2noise_ratio(const NsxInstance* nsx) {
  return IsReady(nsx) ? (*nsx)->signal_to_noise : 31;
}

float VrtcNsx_background_noise(const NsxInstance* nsx) { return IsReady(nsx) ? (*nsx)->residual_noise : 1; }
