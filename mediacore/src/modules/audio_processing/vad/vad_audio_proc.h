#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "common_audio/speech_analysis/speech_analysis.h"
#include "modules/audio_processing/vad/pole_zero_filter.h"

namespace VoctaRTC {

// The voice detector works on chunks of 10 ms at 16 kHz, and judges three of them at a time.
inline constexpr int kVadSampleRateHz = 16000;
inline constexpr size_t kVadChunkLength = 160;
inline constexpr size_t kVadChunks = 3;

struct AudioFeatures {
  using PerChunk = std::array<double, kVadChunks>;

  PerChunk pitch_gain_log = {};
  PerChunk pitch_lag_freq = {};  // Hz
  PerChunk peak_frequency = {};  // of the first formant, Hz
  PerChunk rms = {};
  size_t num_frames = 0;  // 0 until three chunks are together
  bool silence = false;   // then there is only the rms
};

class VadAudioProc {
 public:
  VadAudioProc();

  // Returns 0, or -1 for another length than a chunk's.
  int ExtractFeatures(const int16_t* chunk, size_t length, AudioFeatures* features);

 private:
  static constexpr size_t kPast = kVadChunkLength / 2;

  void AnalyzePitch(AudioFeatures& features);

  std::array<float, kPast + kVadChunks* kVadChunkLength> buffer_ = {};
  size_t filled_ = kPast;
  double previous_gain_log_ = -2;
  double previous_lag_ = 50;
  PreFilterbankState filterbank_;
  PitchAnalysisState pitch_;
  const std::unique_ptr<PoleZeroFilter> high_pass_;
};

}  // namespace VoctaRTC
