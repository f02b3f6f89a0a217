#include "modules/audio_processing/vad/voice_activity_detector.h"

#include <algorithm>
#include <utility>

#include "modules/audio_processing/vad/gmm.h"
#include "system_wrappers/logging/log_message.h"

namespace VoctaRTC {
namespace {

constexpr double kLowProbability = 0.01;
constexpr double kNeutralProbability = 0.5;

double Limited(double probability) { return std::clamp(probability, kLowProbability, 1 - kLowProbability); }

// Bayes' rule.
double Posterior(double prior, double if_voice, double if_noise) {
  const double evidence = prior * if_voice + (1 - prior) * if_noise;
  return evidence > 0 ? prior * if_voice / evidence : 0;
}

bool Holds(bool condition, const char* text) {
  if (!condition) VRTC_LOG(kLogError) << "Check failed: " << text;
  return condition;
}

}  // namespace

std::unique_ptr<StandaloneVad> StandaloneVad::Create() {
  VrtcVadInst* vad = nullptr;
  if (VrtcVad_Create(&vad) != 0) return nullptr;
  std::unique_ptr<StandaloneVad> created(new StandaloneVad(vad));
  return VrtcVad_Init(vad) == 0 && created->set_mode(3) == 0 ? std::move(created) : nullptr;
}

int StandaloneVad::AddAudio(const int16_t* chunk, size_t length) {
  if (length != kVadChunkLength) return -1;
  if (filled_ == buffer_.size()) filled_ = 0;
  std::copy_n(chunk, length, &buffer_[filled_]);
  filled_ += length;
  return 0;
}

int StandaloneVad::GetActivity(std::span<double> probabilities) {
  const size_t chunks = filled_ / kVadChunkLength;
  if (chunks == 0 || probabilities.size() < chunks) return -1;
  const int decision =
      VrtcVad_Process(vad_.get(), kVadSampleRateHz, buffer_.data(), static_cast<int>(filled_));
  if (decision < 0) return -1;
  std::ranges::fill(probabilities.first(chunks), decision == 0 ? kLowProbability : kNeutralProbability);
  filled_ = 0;
  return decision;
}

void PitchBasedVad::VoicingProbability(const AudioFeatures& features, std::span<double> probabilities) {
  constexpr double kRuledOut = 1e-12;
  for (size_t n = 0; n < features.num_frames; ++n) {
    const double gain_log = features.pitch_gain_log[n];
    const double formant_hz = features.peak_frequency[n];
    const VoiceFeatures x = {gain_log, formant_hz, features.pitch_lag_freq[n]};
    double if_voice = EvaluateGmm(x, kVoiceGmm);
    double if_noise = EvaluateGmm(x, kNoiseGmm);
    if (formant_hz < 200 || formant_hz > 2000 || gain_log < -2) {
      if_voice = kRuledOut * if_noise;
    } else if (gain_log > -0.9) {
      if_noise = kRuledOut * if_voice;
    }
    const double own = Limited(Posterior(prior_probability_, if_voice, if_noise));
    probabilities[n] = Posterior(own, probabilities[n], 1 - probabilities[n]);
    UpdatePrior(probabilities[n]);
  }
}

void PitchBasedVad::UpdatePrior(double probability) {
  posteriors_->Insert(probability);
  posteriors_->RemoveTransient(7, 0.2);
  prior_probability_ = Limited(posteriors_->Mean());
}

void VoiceActivityDetector::ProcessChunk(const int16_t* audio, size_t length, int sample_rate_hz) {
  judged_chunks_ = 0;
  int16_t resampled[kVadChunkLength];
  if (sample_rate_hz != kVadSampleRateHz) {
    if (!Holds(resampler_.ResetIfNeeded(sample_rate_hz, kVadSampleRateHz, kResamplerSynchronous) == 0,
               "resampler_.ResetIfNeeded(sample_rate_hz, kSampleRateHz, kResamplerSynchronous) == 0")) {
      return;
    }
    int written = 0;
    const int result = resampler_.Push(audio, static_cast<int>(length), resampled, kVadChunkLength, written);
    audio = resampled;
    length = result == 0 ? written : 0;
  }
  if (!Holds(standalone_vad_ != nullptr && standalone_vad_->AddAudio(audio, length) == 0,
             "standalone_vad_->AddAudio(resampled_ptr, length) == 0")) {
    return;
  }
  audio_processing_.ExtractFeatures(audio, length, &features_);
  if (features_.num_frames == 0 || !Judge()) return;
  judged_chunks_ = features_.num_frames;
  last_voice_probability_ = probabilities_.back();
}

bool VoiceActivityDetector::Judge() {
  probabilities_.fill(features_.silence ? kLowProbability : kNeutralProbability);
  if (features_.silence) return true;
  if (!Holds(standalone_vad_->GetActivity(probabilities_) >= 0,
             "standalone_vad_->GetActivity(&chunkwise_voice_probabilities_[0], "
             "chunkwise_voice_probabilities_.size()) >= 0")) {
    return false;
  }
  pitch_based_vad_.VoicingProbability(features_, probabilities_);
  return true;
}

}  // namespace VoctaRTC
