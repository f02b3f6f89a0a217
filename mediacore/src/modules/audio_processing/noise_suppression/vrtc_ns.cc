/*
 * Lowers the noise in speech, one block of 16-bit samples per call. Each block joins the end of a
 * longer windowed frame, whose spectrum is scaled bin by bin and transformed back, and the
 * overlapping frames are added up. A rough noise estimate feeds the speech model, whose verdict
 * steers the lasting estimate from which the gains come. The high band of 32 kHz audio just gets
 * the mean of these gains, so the low band goes first. An instance has to be created and
 * initialised before it takes a policy or samples.
 */
#include "modules/audio_processing/noise_suppression/vrtc_ns.h"

#include <algorithm>
#include <new>
#include <optional>

#include "common_audio/real_dft.h"
#include "common_audio/sine_window.h"
#include "modules/audio_processing/core_status.h"
#include "modules/audio_processing/float_math.h"
#include "modules/audio_processing/noise_suppression/ns_estimates.h"

namespace VoctaRTC::ns {
namespace {

using Samples = std::array<float, kMaxAnalysisLength>;

// A prior ratio r gives a bin the gain r / (overdrive + r), but at least gain_floor. For r = 1
// that is 0.5 with an overdrive of 1, and 0.44 with 1.25.
struct Policy {
  float overdrive;
  float gain_floor;
  bool has_gain_map;
};
constexpr Policy kPolicies[] = {
    {1, 0.5f, false}, {1, 0.25f, true}, {1.1f, 0.125f, true}, {1.25f, 0.09f, true}};

float Energy(const Samples& block) {
  float energy = 0;
  for (const float sample : block) energy += sample * sample;
  return energy;
}

// The rise above the noise, in units of the noise: 30 over 10 gives 2, and less than the noise
// gives 0.
float Excess(float magnitude, float noise) { return std::max(magnitude / (noise + kTiny) - 1, 0.0f); }

class Suppressor {
 public:
  explicit Suppressor(int sample_rate_hz)
      : has_high_band(sample_rate_hz == 32000),
        block_length_(80 * RateFactor(sample_rate_hz)),
        window_(sample_rate_hz == 8000 ? std::span<const float>(kSineWindow<128, 48>) : kSineWindow<256, 96>),
        bins_(window_.size() / 2 + 1) {
    gains_.fill(1);
  }

  void Process(const int16_t* in, int16_t* out);
  void ProcessHighBand(const int16_t* in, int16_t* out);

  const bool has_high_band;
  Policy policy = kPolicies[0];
  PerBin<float> noise = {};
  SpeechModel speech_model;

 private:
  void Suppress(Samples& block, float input_energy);
  void UpdateGains(Magnitudes magnitudes, float energy);
  void UpdateNoise(Magnitudes magnitudes, const PerBin<float>& speech);
  // Leaning on the previous block steadies the gains: after a ratio of 2, an excess of 10 gives
  // just 1.96 + 0.2 = 2.16.
  float PriorSnr(size_t bin, float excess) const { return 0.98f * previous_snr_[bin] + 0.02f * excess; }
  float MappedGain(float kept) const;
  // shift_left returns the end of the samples it kept, which is where the new block goes.
  void Append(Samples& buffer, const int16_t* block) const {
    std::copy_n(block, block_length_,
                std::shift_left(buffer.begin(), buffer.begin() + window_.size(), block_length_));
  }

  const int block_length_;
  const std::span<const float> window_;
  // Has to stay below window_, since members are initialised in this order.
  const size_t bins_;
  Samples input_ = {};
  Samples output_ = {};
  Samples high_band_ = {};
  bool is_silent_ = false;
  int block_index_ = -1;  // stops soon after the start
  QuantileNoise quantiles_;
  StartupModel startup_model_;
  PerBin<float> previous_snr_ = {};
  PerBin<float> gains_;
};

void Suppressor::Process(const int16_t* in, int16_t* out) {
  Append(input_, in);
  Samples block = {};
  for (size_t i = 0; i < window_.size(); ++i) block[i] = window_[i] * input_[i];
  const float energy = Energy(block);
  is_silent_ = energy == 0;
  // A silent frame changes no estimates or gains and doesn't count in block_index_.
  if (!is_silent_) Suppress(block, energy);
  // No later frame reaches these first samples, so they are complete. Silence comes here too,
  // which lets the tail of earlier frames out.
  std::transform(output_.begin(), output_.begin() + block_length_, out, TruncateToS16);
  std::fill(std::shift_left(output_.begin(), output_.end(), block_length_), output_.end(), 0.0f);
}

void Suppressor::Suppress(Samples& block, float input_energy) {
  const size_t last = bins_ - 1;
  // The transform packs the last bin's real value into index 1; the other bins are pairs, so 2 and
  // 3 belong to bin 1.
  const auto bin_of = [last](size_t i) { return i == 1 ? last : i / 2; };
  Vrtc_rdft(window_.size(), 1, block.data(), nullptr, nullptr);
  PerBin<float> magnitudes = {};
  for (size_t i = 0; i < window_.size(); ++i) magnitudes[bin_of(i)] += block[i] * block[i];
  // Has to precede the next loop, which adds 1 even to the unused bins.
  const float energy = Sum(magnitudes) / static_cast<float>(bins_);
  for (float& magnitude : magnitudes) magnitude = std::sqrt(magnitude) + 1;

  UpdateGains(std::span(magnitudes).first(bins_), energy);
  // Dividing by half the window's size undoes the scale of the two transforms.
  for (size_t i = 0; i < window_.size(); ++i) block[i] *= gains_[bin_of(i)] / static_cast<float>(last);
  Vrtc_rdft(window_.size(), -1, block.data(), nullptr, nullptr);
  const float gain = MappedGain(std::sqrt(Energy(block) / (input_energy + 1)));
  for (size_t i = 0; i < window_.size(); ++i) output_[i] += gain * window_[i] * block[i];
}

void Suppressor::UpdateGains(Magnitudes magnitudes, float energy) {
  // Runs from 0 to kSettledBlocks + 1 and stays there, just far enough for MappedGain to set in.
  block_index_ = std::min(block_index_, kSettledBlocks) + 1;
  PerBin<float> rough_noise = quantiles_.Estimate(magnitudes, block_index_);
  if (block_index_ < StartupModel::kBlocks)
    startup_model_.Blend(magnitudes, policy.overdrive, block_index_, rough_noise);
  SpeechModel::Snr snr;
  for (size_t k = 0; k < bins_; ++k) {
    snr.posterior[k] = Excess(magnitudes[k], rough_noise[k]);
    snr.prior[k] = PriorSnr(k, snr.posterior[k]);
  }
  UpdateNoise(magnitudes, speech_model.Judge(magnitudes, energy, snr, block_index_));

  // At block 0 this is 1, so the startup model alone sets the gains; it falls evenly to 0 at
  // kModelBlocks.
  const float model_share = static_cast<float>(std::max(kModelBlocks - block_index_, 0)) / kModelBlocks;
  const auto limited = [this](float gain) { return std::clamp(gain, policy.gain_floor, 1.0f); };
  for (size_t k = 0; k < bins_; ++k) {
    const float prior = PriorSnr(k, Excess(magnitudes[k], noise[k]));
    gains_[k] = std::lerp(limited(prior / (policy.overdrive + prior)), limited(startup_model_.gains()[k]),
                          model_share);
    // Both calls of PriorSnr for this bin need the old value, so it is replaced last.
    previous_snr_[k] = magnitudes[k] * gains_[k] / (noise[k] + kTiny);
  }
}

// Of the speeds for this bin and for the one below, the one counts that gives less noise.
void Suppressor::UpdateNoise(Magnitudes magnitudes, const PerBin<float>& speech) {
  float speed_below = 0.1f;
  for (size_t k = 0; k < bins_; ++k) {
    const float speed = speech[k] < kPauseProbability ? 0.1f : 0.01f;
    const float pull = (1 - speech[k]) * (magnitudes[k] - noise[k]);
    // With speeds of 0.1 and 0.01, a pull of 10 raises the noise by 0.1, but a pull of -10 lowers
    // it by 1.
    noise[k] += std::min(speed * pull, speed_below * pull);
    speed_below = speed;
  }
}

// `kept` is the part of the block's amplitude that the gains have left.
float Suppressor::MappedGain(float kept) const {
  if (!policy.has_gain_map || block_index_ <= kSettledBlocks) return 1;
  // The limit of 1 / kept stops the block from getting louder than it came in: 0.8 would give
  // 1.39, but gets 1.25.
  const float for_speech = kept > 0.5f ? std::min(1 + 1.3f * (kept - 0.5f), 1 / kept) : 1;
  const float for_pause = kept < 0.5f ? 1 - 0.3f * (0.5f - std::max(kept, policy.gain_floor)) : 1;
  return std::lerp(for_pause, for_speech, speech_model.prior_speech());
}

void Suppressor::ProcessHighBand(const int16_t* in, int16_t* out) {
  Append(high_band_, in);
  // After a silent low band the gains are those of an earlier block, so they aren't used.
  const float gain = is_silent_ ? 1 : std::clamp(Mean(gains_), policy.gain_floor, 1.0f);
  for (int i = 0; i < block_length_; ++i) out[i] = TruncateToS16(gain * high_band_[i]);
}

}  // namespace
}  // namespace VoctaRTC::ns

using namespace VoctaRTC::ns;

// Empty until VrtcNs_Init fills it.
struct NsInstance : std::optional<Suppressor> {};

static bool IsReady(const NsInstance* ns) { return ns != nullptr && ns->has_value(); }

int VrtcNs_Create(NsInstance** ns) {
  *ns = new (std::nothrow) NsInstance;
  return *ns == nullptr ? -1 : 0;
}

int VrtcNs_Free(NsInstance* ns) {
  delete ns;
  return 0;
}

int VrtcNs_Init(NsInstance* ns, int sample_rate_hz) {
  if (ns == nullptr || VoctaRTC::CoreSampleRate(sample_rate_hz) == 0) return -1;
  // Another call starts afresh, with policy 0 again, so a policy has to be set afterwards.
  ns->emplace(sample_rate_hz);
  return 0;
}

int VrtcNs_set_policy(NsInstance* ns, int policy) {
  if (!IsReady(ns) || policy < 0 || policy >= std::ssize(kPolicies)) return -1;
  (*ns)->policy = kPolicies[policy];
  return 0;
}

int VrtcNs_Process(NsInstance* ns, const int16_t* speech, const int16_t* speech_high, int16_t* out,
                   int16_t* out_high, int band_flag, int dump_flag, int mode) {
  if (!IsReady(ns) || ((*ns)->has_high_band && speech_high == nullptr)) return -1;
  // This policy also stays for later calls, whatever their mode.
  if (mode == 0) VrtcNs_set_policy(ns, 1);
  (*ns)->Process(speech, out);
  if ((*ns)->has_high_band) (*ns)->ProcessHighBand(speech_high, out_high);
  return 0;
}

float VrtcNs_prior_speech_probability(const NsInstance* ns) {
  return IsReady(ns) ? (*ns)->speech_model.prior_speech() : -1;
}

// Points into the instance, so the values change as blocks are processed. At 8 kHz those after the
// first 65 stay 0.
const float* VrtcNs_noise_estimate(const NsInstance* ns) {
  return IsReady(ns) ? (*ns)->noise.data() : nullptr;
}

size_t VrtcNs_num_freq() { return kMaxBins; }
