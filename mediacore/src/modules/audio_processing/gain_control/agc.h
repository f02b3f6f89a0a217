#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "modules/audio_processing/vad/voice_activity_detector.h"

namespace VoctaRTC {

// Loudness counts in steps of about 1.5 dB, from an rms of 1.
double Linear2Loudness(double rms);
double Loudness2Db(double loudness);
double Db2Loudness(double db);
double Dbfs2Loudness(double dbfs);

// How loud a voice is: the rms of chunks, each weighted by the probability that it is voice.
class Histogram {
 public:
  static std::unique_ptr<Histogram> Create() { return Create(0); }
  // Covers the last `window` chunks without bursts of up to seven, or with 0 all chunks. Returns null if
  // `window` is negative.
  static std::unique_ptr<Histogram> Create(int window);

  void Update(double rms, double activity_probability);
  void Reset();
  // The sum of the probabilities.
  double AudioContent() const { return static_cast<double>(content_q10_) / 1024; }
  double CurrentRms() const;
  int num_updates() const { return updates_; }

 private:
  static constexpr int kBins = 77;
  struct Entry {
    int bin = 0;
    int probability_q10 = 0;
  };

  explicit Histogram(int window) : window_(window) {}
  void Count(int bin, int probability_q10);
  void Remove(Entry& entry);
  void EndActiveRun();

  std::array<int64_t, kBins> bins_q10_ = {};
  int64_t content_q10_ = 0;
  int updates_ = 0;
  std::vector<Entry> window_;
  size_t next_ = 0;
  size_t active_run_ = 0;
};

// Measures how far a voice is from the target level.
class Agc {
 public:
  virtual ~Agc() = default;

  // Returns the part of the samples that clip.
  virtual float AnalyzePreproc(std::span<const int16_t> audio);
  // Takes 10 ms. Returns 0.
  virtual int Process(std::span<const int16_t> audio, int sample_rate_hz);
  // Gives by how much the voice is too quiet. Returns false until a second with enough of it has passed since
  // the last answer.
  virtual bool GetRmsErrorDb(int* error);
  virtual void Reset() { histogram_->Reset(); }
  // The level is -99 to -1. Returns 0 or -1.
  virtual int set_target_level_dbfs(int level);
  virtual int target_level_dbfs() const { return target_level_dbfs_; }
  virtual float voice_probability() const { return static_cast<float>(vad_.last_voice_probability()); }

 private:
  static constexpr int kChunksPerAnswer = 100;

  int target_level_dbfs_ = -18;
  const std::unique_ptr<Histogram> histogram_ = Histogram::Create(kChunksPerAnswer);
  VoiceActivityDetector vad_;
};

}  // namespace VoctaRTC
