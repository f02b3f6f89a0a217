/*
 * Watches the played speech and the captured noise, and derives from their power how hard a
 * compressor should work. Noise magnitudes wait in a queue until ProcessRenderAudio drains them
 * into the noise's average. It then detects voice before it feeds the transform, because the
 * transform calls back ProcessAudioBlock, which reads the detector's result to decide whether a
 * block counts as speech. The samples themselves are compressed by a separate call, with the ratio
 * set here.
 */
#include "modules/audio_processing/intelligibility/intelligibility_enhancer.h"

#include <algorithm>
#include <bit>
#include <limits>

#include "common_audio/audio_util.h"
#include "common_audio/window_generator.h"
#include "modules/audio_processing/float_math.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr int kBlockMs = 16;
constexpr size_t kQueuedNoiseEstimates = 5;
constexpr double kVoiceProbability = 0.6;
constexpr float kLoudRoomPower = 1e9f;
constexpr float kMaxRatio = 8;

std::vector<float> Window(size_t length) {
  std::vector<float> window(length);
  WindowGenerator::KaiserBesselDerived(1.5f, length, window.data());
  return window;
}

}  // namespace

// block_length_ is 16 ms rounded up to a power of two: 256 samples at 16 kHz, but 1024 instead of
// 768 at 48 kHz. It must stay declared before the members that are built from it.
IntelligibilityEnhancer::IntelligibilityEnhancer(int sample_rate_hz, size_t num_render_channels,
                                                 size_t num_noise_bins)
    : sample_rate_hz_(sample_rate_hz),
      num_render_channels_(num_render_channels),
      block_length_(std::bit_ceil<size_t>(sample_rate_hz * kBlockMs / 1000)),
      clear_power_(block_length_ / 2 + 1, 0.995f),
      noise_power_(num_noise_bins, 0.95f),
      noise_buffer_(num_noise_bins),
      noise_queue_(kQueuedNoiseEstimates, noise_buffer_),
      render_mangler_(1, 1, sample_rate_hz / 100, Window(block_length_).data(), block_length_,
                      block_length_ / 2, this),
      chunk_(sample_rate_hz / 100) {}

void IntelligibilityEnhancer::SetCaptureNoiseEstimate(std::span<const float> noise) {
  if (!active_ || noise.size() != noise_buffer_.size()) return;
  std::ranges::copy(noise, noise_buffer_.begin());
  noise_queue_.Insert(&noise_buffer_);
}

void IntelligibilityEnhancer::ProcessRenderAudio(float* const* audio, int sample_rate_hz,
                                                 size_t num_channels) {
  if (!active_) return;
  if (!has_reported_mismatch_) ReportMismatch(sample_rate_hz, num_channels);
  // DetectSpeech reads chunk_.size() samples whatever the caller brings: built for 16 kHz it takes
  // 160, and 10 ms at 8 kHz has 80.
  if (sample_rate_hz < sample_rate_hz_) return;  // there are too few samples
  while (noise_queue_.Remove(&noise_buffer_)) noise_power_.Step(noise_buffer_.data());
  DetectSpeech(audio[0]);
  render_mangler_.ProcessChunk(audio, audio);
}

void IntelligibilityEnhancer::ReportMismatch(int sample_rate_hz, size_t num_channels) {
  if (sample_rate_hz != sample_rate_hz_) {
    has_reported_mismatch_ = true;
    Trace::Add(kTraceError, kTraceAudioProcessing, -1,
               "Error in Intelligibility Enhancement, sample_rate_hz_(%d) != sample_rate_hz(%d)",
               sample_rate_hz_, sample_rate_hz);
  }
  if (num_channels != num_render_channels_) {
    has_reported_mismatch_ = true;
    Trace::Add(kTraceError, kTraceAudioProcessing, -1,
               "Error in Intelligibility Enhancement, num_render_channels_(%d) != num_channels(%d)",
               static_cast<int>(num_render_channels_), static_cast<int>(num_channels));
  }
}

void IntelligibilityEnhancer::DetectSpeech(const float* audio) {
  FloatS16ToS16(audio, chunk_.size(), chunk_.data());
  vad_.ProcessChunk(chunk_.data(), chunk_.size(), sample_rate_hz_);
  // The count stops at the limit, where it also begins, so nothing is learnt before the first
  // voice. After a voiced chunk, nine more still count as speech.
  chunks_since_voice_ = vad_.last_voice_probability() > kVoiceProbability
                            ? 0
                            : std::min(chunks_since_voice_ + 1, kSpeechHangChunks);
}

void IntelligibilityEnhancer::ProcessAudioBlock(const std::complex<float>* const* in, size_t num_in_channels,
                                                size_t frames, size_t num_out_channels,
                                                std::complex<float>* const* out) {
  if (chunks_since_voice_ < kSpeechHangChunks) clear_power_.Step(in[0]);
  SnrBasedEffectActivation();
}

void IntelligibilityEnhancer::SnrBasedEffectActivation() {
  const std::span<const float> speech_bins = clear_power_.power();
  const std::span<const float> noise_bins = noise_power_.power();
  // The two spectra may differ in length; the noise is summed over no more bins than the speech
  // has.
  const float noise = Sum(noise_bins.first(std::min(noise_bins.size(), speech_bins.size())));
  const float snr = Sum(speech_bins) / (noise + std::numeric_limits<float>::epsilon());
  snr_ = std::min(0.08f * snr + 0.92f * snr_, 1000.0f);

  // An snr_ of 16 gives 16 / 4 - 0.4 = 3.6. Above about 131 the target is 1, and below about 3.6
  // it is the highest ratio.
  const float target = noise > kLoudRoomPower ? std::clamp(16 / std::sqrt(snr_) - 0.4f, 1.0f, kMaxRatio) : 1;
  // Moves 0.8% of the way per block, so that the ratio changes gradually.
  compression_ratio_ = std::clamp(0.992f * compression_ratio_ + 0.008f * target, 1.0f, kMaxRatio);
  compressor_.SetCompressionRatio(compression_ratio_);
}

}  // namespace VoctaRTC
