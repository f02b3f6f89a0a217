#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "modules/audio_coding/neteq/buffers/audio_multi_vector.h"
#include "modules/audio_coding/neteq/buffers/sync_buffer.h"
#include "modules/audio_coding/neteq/control/post_decode_vad.h"

namespace VoctaRTC {

// Comfort noise that needs nothing from the sender: it learns the spectrum of the background noise below 8
// kHz from the decoded sound. Silent until it has heard enough, and at 48 kHz.
class LocalCng {
 public:
  LocalCng();

  // The next noise starts a new period. What was learnt stays.
  void Reset();
  void Enable(bool enable) { enabled_ = enable; }
  // Noise fades away within half a second of a period.
  void EnableFading(bool enable) { fading_ = enable; }
  // What the next decoded samples are.
  void SetSilenceMode(PostDecodeVad::SilenceMode mode) { silence_mode_ = mode; }

  // Learns from one channel's worth of decoded samples. Returns 0, or -1 for less than 10 ms at 32 kHz.
  int Update(std::span<const int16_t> audio, int sample_rate_hz);

  // Writes `length` samples of noise into an empty output. The first block of a period also blends into the
  // last `overlap` samples of the sync buffer.
  void GenerateCN(size_t length, size_t overlap, AudioMultiVector* output, SyncBuffer* sync_buffer);
  // Does the same, but adds the noise to what the output holds.
  void AddCN(size_t length, size_t overlap, AudioMultiVector* output, SyncBuffer* sync_buffer);

 private:
  static constexpr int kBlock = 64;
  static constexpr int kBins = kBlock + 1;
  static constexpr size_t kMaxSamples = 640;  // in one call
  using Spectrum = std::array<float, kBins>;

  struct Adaptation;
  Adaptation NextAdaptation();
  void UpdateBand(std::span<const int16_t> samples);
  void UpdateBlock(std::span<const int16_t> block);
  void TrackMinimum(const Adaptation& adaptation);

  struct Noise {
    std::span<int16_t> start;  // goes into the sync buffer's end; empty but for a period's first block
    std::span<const int16_t> rest;
  };
  Noise Generate(size_t length, size_t overlap);
  bool IsReady() const;
  void Synthesize(std::span<int16_t> noise);
  void SynthesizeBlock();
  void Fade(std::span<int16_t> noise);

  int sample_rate_hz_ = 32000;
  int fs_mult_ = 4;
  bool enabled_ = true;
  bool fading_ = false;
  PostDecodeVad::SilenceMode silence_mode_ = PostDecodeVad::kSound;

  // What the estimate of the noise is made of.
  AudioVector input_;  // of the analysed band, less than a block between calls
  std::array<float, kBlock> previous_block_{};
  Spectrum power_{};
  Spectrum minimum_;
  Spectrum initial_minimum_;  // used until the minimum has settled
  bool initial_phase_ = true;
  int block_count_ = 0;
  int fast_adaptations_ = 0;

  // What the played noise is made of.
  uint32_t seed_ = 777;
  std::array<float, kBlock> overlap_{};
  AudioVector band_noise_;  // made but not yet used
  std::array<int16_t, kMaxSamples> noise_;
  bool first_call_ = true;
  int fade_gain_ = 16384;  // Q14

  // The states of the filters that split 32 kHz into two bands and join them.
  std::array<std::array<int32_t, 6>, 2> analysis_state_{};
  std::array<std::array<int32_t, 6>, 2> synthesis_state_{};
};

}  // namespace VoctaRTC
