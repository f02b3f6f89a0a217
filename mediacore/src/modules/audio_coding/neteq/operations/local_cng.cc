/*
 * Learns the background noise from decoded sound and plays noise of the same spectrum. Update cuts
 * the sound, or its lower band at 32 kHz, into blocks of 64 samples, smooths the power of 65 bins
 * and tracks a slow minimum of each. GenerateCN and AddCN draw on those minima through Generate,
 * which gives the bins random phases and overlaps the inverse transforms. Both paths share the
 * spectra and the block counts, so the noise is all zeros until Update has seen enough blocks,
 * some of them not marked as sound.
 */
#include "modules/audio_coding/neteq/operations/local_cng.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "common_audio/real_dft.h"
#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"
#include "common_audio/sine_window.h"
#include "modules/audio_coding/neteq/operations/dsp_helper.h"

namespace VoctaRTC {
namespace {

constexpr int kFftLength = 128;
constexpr int kBandLength = 160;  // of 10 ms at 32 kHz, split in two
constexpr size_t kPiece = 80;

// Works in place on a packed layout: slots 2k and 2k + 1 hold the real and imaginary parts of bin
// k, but slot 0 holds the first bin and slot 1 the last, which are both real. Direction 1 goes to
// the spectrum and -1 back to samples.
void Transform(std::array<float, kFftLength>& data, int direction) {
  Vrtc_rdft(kFftLength, direction, data.data(), nullptr, nullptr);
}

}  // namespace

// How fast the estimate follows a block.
struct LocalCng::Adaptation {
  float old_power;    // weight of the power so far
  float rise;         // of the minimum, where the power is higher
  float old_minimum;  // weight of the minimum so far, where it's lower
};

// The minimum starts high so that real power pulls it down, and the initial one starts low so that
// early noise is quiet.
LocalCng::LocalCng() {
  minimum_.fill(100000);
  initial_minimum_.fill(100);
}

void LocalCng::Reset() {
  first_call_ = true;
  fade_gain_ = DspHelper::kUnity;
}

int LocalCng::Update(std::span<const int16_t> audio, int sample_rate_hz) {
  // Stored ahead of the checks because IsReady reads it: above 32 kHz nothing is learnt, though 0
  // is returned, and the noise stays silent.
  sample_rate_hz_ = sample_rate_hz;
  fs_mult_ = sample_rate_hz / 8000;
  if (sample_rate_hz == 32000) {
    if (audio.size() < 2 * kBandLength) return -1;
    int16_t low[kBandLength];
    int16_t high[kBandLength];
    VrtcSpl_AnalysisQMF(audio.data(), low, high, analysis_state_[0].data(), analysis_state_[1].data());
    UpdateBand(low);
  } else if (sample_rate_hz < 32000) {
    // What exceeds a multiple of 80 is dropped: of 170 samples, 160 are learnt from.
    UpdateBand(audio.first(audio.size() - audio.size() % kPiece));
  }
  return 0;
}

void LocalCng::UpdateBand(std::span<const int16_t> samples) {
  input_.PushBack(samples);
  for (; input_.Size() >= kBlock; input_.PopFront(kBlock)) UpdateBlock(input_.Samples().first(kBlock));
}

void LocalCng::UpdateBlock(std::span<const int16_t> block) {
  // The transform spans the previous block and this one, so neighbouring spectra share half their
  // samples.
  std::array<float, kFftLength> spectrum;
  std::ranges::copy(previous_block_, spectrum.begin());
  std::ranges::copy(block, spectrum.begin() + kBlock);
  std::ranges::copy(block, previous_block_.begin());
  Transform(spectrum, 1);

  const Adaptation adaptation = NextAdaptation();
  const auto follow = [&](int bin, float power) {
    power_[bin] = adaptation.old_power * power_[bin] + (1 - adaptation.old_power) * power;
  };
  follow(0, spectrum[0] * spectrum[0]);
  follow(kBlock, spectrum[1] * spectrum[1]);
  for (int k = 1; k < kBlock; ++k) {
    follow(k, spectrum[2 * k] * spectrum[2 * k] + spectrum[2 * k + 1] * spectrum[2 * k + 1]);
  }
  TrackMinimum(adaptation);
}

// Sound moves the estimate slowly. The first 100 blocks not marked as sound move it fastest, and
// IsReady needs some of these as well.
LocalCng::Adaptation LocalCng::NextAdaptation() {
  constexpr int kFastAdaptations = 100;
  if (silence_mode_ == PostDecodeVad::kSound) return {0.9F, 1.0002F, 0.1F};
  if (fast_adaptations_ == kFastAdaptations) return {0.76F, 1.002F, 0.1F};
  ++fast_adaptations_;
  return {0.4F, 1.05F, 0.05F};
}

void LocalCng::TrackMinimum(const Adaptation& adaptation) {
  constexpr int kFirstBlocks = 50;
  constexpr int kMaxCount = 2000;
  if (block_count_ > kFirstBlocks) {
    const float old_weight = adaptation.old_minimum;
    const float rise = adaptation.rise;
    for (int k = 0; k < kBins; ++k) {
      const float minimum = minimum_[k];
      // With an old weight of 0.1, a minimum of 1000 over a power of 200 falls to about 280 in one
      // block. A rise of 1.0002 lifts 1000 to just 1000.2, so short speech hardly raises the
      // floor.
      const float fallen = (old_weight * minimum + (1 - old_weight) * power_[k]) * 1.0002F;
      const float risen = minimum * rise;
      minimum_[k] = minimum > power_[k] ? fallen : risen;
    }
  }
  // This lasts 4 s at 8, 16 and 32 kHz: 500 blocks at 8 kHz, 1000 at the others. The blocks at 32
  // kHz come from the 16 kHz lower band, so scaling by fs_mult_ would double the time there.
  initial_phase_ = block_count_ < (sample_rate_hz_ == 32000 ? 1000 : 500 * fs_mult_);
  if (initial_phase_) {
    for (int k = 0; k < kBins; ++k) {
      float& initial = initial_minimum_[k];
      initial = minimum_[k] > initial ? 0.999F * initial + 0.001F * minimum_[k] : minimum_[k];
    }
  }
  if (block_count_ < kMaxCount) ++block_count_;
}

void LocalCng::GenerateCN(size_t length, size_t overlap, AudioMultiVector* output, SyncBuffer* sync_buffer) {
  const Noise noise = Generate(length, overlap);
  const std::span<int16_t> tail = (*sync_buffer)[0].Samples().last(noise.start.size());
  DspHelper::BlendOverlap(tail, noise.start.data());
  output->AssertSize(length);
  std::ranges::copy(noise.rest, (*output)[0].Samples().begin());
}

void LocalCng::AddCN(size_t length, size_t overlap, AudioMultiVector* output, SyncBuffer* sync_buffer) {
  const Noise noise = Generate(length, overlap);
  const std::span<int16_t> tail = (*sync_buffer)[0].Samples().last(noise.start.size());
  // With the tail added to the noise first, the blend leads from the sound to the sound plus
  // noise. Blending towards the bare noise would fade the sound out.
  std::ranges::transform(tail, noise.start, noise.start.begin(), spl::AddSat16);
  DspHelper::BlendOverlap(tail, noise.start.data());
  output->AssertSize(length);
  int16_t* const samples = (*output)[0].Samples().data();
  std::ranges::transform(std::span(samples, noise.rest.size()), noise.rest, samples, spl::AddSat16);
}

// The spans returned point into noise_, so they hold until the next call. The overlap must fit in
// the 640 samples there.
LocalCng::Noise LocalCng::Generate(size_t length, size_t overlap) {
  if (!first_call_) overlap = 0;
  first_call_ = false;
  const std::span<int16_t> noise = std::span(noise_).first(std::min(length + overlap, kMaxSamples));
  if (IsReady()) {
    Synthesize(noise);
  } else {
    std::ranges::fill(noise, 0);
  }
  if (fading_) Fade(noise);
  return {.start = noise.first(overlap), .rest = noise.subspan(overlap)};
}

bool LocalCng::IsReady() const {
  // At 8 kHz this takes 25 blocks, or 200 ms, with at least 5 of them adapted fast.
  return enabled_ && sample_rate_hz_ <= 32000 && block_count_ >= 25 * fs_mult_ &&
         fast_adaptations_ >= 5 * fs_mult_;
}

void LocalCng::Synthesize(std::span<int16_t> noise) {
  // Whole pieces of 10 ms are made; what is left waits for the next call.
  const bool two_bands = sample_rate_hz_ == 32000;
  const size_t samples_10ms = sample_rate_hz_ / 100;
  // The joining filter takes 160 band samples at a time. At 32 kHz, 330 samples round up to 640,
  // which need 320 of the lower band, or five blocks.
  const size_t rounded = (noise.size() + samples_10ms - 1) / samples_10ms * samples_10ms;
  while (band_noise_.Size() < (two_bands ? rounded / 2 : rounded)) SynthesizeBlock();

  if (!two_bands) {
    std::ranges::copy(band_noise_.Samples().first(noise.size()), noise.begin());
    band_noise_.PopFront(noise.size());
    return;
  }
  while (!noise.empty()) {
    constexpr int16_t kNoHighBand[kBandLength] = {};
    int16_t joined[2 * kBandLength];
    VrtcSpl_SynthesisQMF(band_noise_.Samples().data(), kNoHighBand, joined, synthesis_state_[0].data(),
                         synthesis_state_[1].data());
    band_noise_.PopFront(kBandLength);
    const size_t length = std::min(noise.size(), std::size(joined));
    std::copy_n(joined, length, noise.begin());
    noise = noise.subspan(length);
  }
}

void LocalCng::SynthesizeBlock() {
  const Spectrum& power = initial_phase_ ? initial_minimum_ : minimum_;
  int16_t random[kBlock];
  VrtcSpl_RandUArray(random, kBlock, &seed_);
  std::array<float, kFftLength> samples;
  for (int k = 1; k <= kBlock; ++k) {
    const float phase = 2 * std::numbers::pi_v<float> * static_cast<float>(random[k - 1]) / 32768;
    const float magnitude = std::sqrt(power[k]);
    // The last bin is real, and stands in the place of the first one's imaginary part.
    samples[k < kBlock ? 2 * k : 1] = magnitude * std::cos(phase);
    if (k < kBlock) samples[2 * k + 1] = magnitude * std::sin(phase);
  }
  samples[0] = 0;
  Transform(samples, -1);

  int16_t block[kBlock];
  for (int i = 0; i < kBlock; ++i) {
    // Dividing by 64, half the transform length, undoes the gain of going there and back. The
    // rising half window meets the falling half kept from the last block; their squares add up to
    // one, so blocks with unrelated phases join at an even power.
    const float sample = samples[i] / kBlock * kSqrtHanning[i] + overlap_[i];
    block[i] = static_cast<int16_t>(std::clamp(sample, -32768.0F, 32767.0F));
    overlap_[i] = samples[kBlock + i] / kBlock * kSqrtHanning[kBlock - i];
  }
  band_noise_.PushBack(block);
}

void LocalCng::Fade(std::span<int16_t> noise) {
  // The gain drops by 4 a sample at 8 kHz, 3 at 16 kHz and 1 at 32 kHz, so 16384 reaches zero
  // after about 512, 341 and 512 ms. It then stays there until Reset.
  const int step = std::max(5 - fs_mult_, 1);
  for (int16_t& sample : noise) {
    sample = static_cast<int16_t>((sample * fade_gain_ + DspHelper::kUnity / 2) >> 14);
    fade_gain_ = std::max(fade_gain_ - step, 0);
  }
}

}  // namespace VoctaRTC
