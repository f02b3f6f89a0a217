#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "common_audio/resampler/resampler.h"
#include "common_audio/vad/vrtc_vad.h"
#include "modules/audio_processing/vad/vad_audio_proc.h"
#include "modules/audio_processing/vad/vad_circular_buffer.h"

namespace VoctaRTC {

// The frame detector of common_audio, over up to three chunks at a time.
class StandaloneVad {
 public:
  // Makes a detector in the most aggressive mode. Returns null on failure.
  static std::unique_ptr<StandaloneVad> Create();

  // Takes one chunk; a fourth drops the three before it. Returns 0 or -1.
  int AddAudio(const int16_t* chunk, size_t length);
  // Judges and drops the chunks: each gets 0.5 for a voice, which leaves the decision to others, or else
  // 0.01. Returns 1 or 0 likewise, or -1.
  int GetActivity(std::span<double> probabilities);
  // The mode is 0 to 3. Returns 0 or -1.
  int set_mode(int mode) { return VrtcVad_set_mode(vad_.get(), mode); }

 private:
  explicit StandaloneVad(VrtcVadInst* vad) : vad_(vad, VrtcVad_Free) {}

  const std::unique_ptr<VrtcVadInst, int (*)(VrtcVadInst*)> vad_;
  std::array<int16_t, kVadChunks* kVadChunkLength> buffer_ = {};
  size_t filled_ = 0;
};

// Tells a voice from noise by its pitch and its first formant, and by how much voice there was in the last 5
// s.
class PitchBasedVad {
 public:
  // Combines its own judgement with the given ones.
  void VoicingProbability(const AudioFeatures& features, std::span<double> probabilities);

 private:
  void UpdatePrior(double probability);

  double prior_probability_ = 0.3;
  const std::unique_ptr<VadCircularBuffer> posteriors_ = VadCircularBuffer::Create(500);
};

// How likely it is that a stream holds a voice, by both detectors together.
class VoiceActivityDetector {
 public:
  // Takes 10 ms. What can't be resampled or judged is logged, and leaves the last probability.
  void ProcessChunk(const int16_t* audio, size_t length, int sample_rate_hz);

  // After every third chunk these hold a value for each of the last three; else they are empty.
  std::span<const double> chunk_probabilities() const { return {probabilities_.data(), judged_chunks_}; }
  std::span<const double> chunk_rms() const { return {features_.rms.data(), judged_chunks_}; }
  // Returns 1 until there is one.
  double last_voice_probability() const { return last_voice_probability_; }

 private:
  bool Judge();

  Resampler resampler_;
  VadAudioProc audio_processing_;
  const std::unique_ptr<StandaloneVad> standalone_vad_ = StandaloneVad::Create();
  PitchBasedVad pitch_based_vad_;
  AudioFeatures features_;
  AudioFeatures::PerChunk probabilities_ = {};
  size_t judged_chunks_ = 0;
  double last_voice_probability_ = 1;
};

}  // namespace VoctaRTC
