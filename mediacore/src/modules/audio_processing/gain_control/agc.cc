/*
 * Turns captured audio into an answer to how many dB a voice lies from its target. The voice
 * detector splits the audio into chunks with an rms and a probability, and the histogram sums the
 * probabilities by level over a sliding window. Once enough voice is in it, the weighted mean
 * level is compared with the target, and the histogram starts again.
 */
#include "modules/audio_processing/gain_control/agc.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

namespace VoctaRTC {
namespace {

constexpr double kLoudnessPerNeper = 5.8195460575138;
constexpr double kDbPerNeper = 8.6858896380803;

constexpr int kMaxInactiveQ10 = 204;
constexpr size_t kMaxBurst = 7;

const auto kHistBinCenters = [] {
  std::array<double, 77> centers;
  // One bin is one step of loudness, and bin i has loudness i - 15. Bin 0 thus matches what
  // Linear2Loudness gives for silence, and bin 15 is an rms of 1.
  for (int i = 0; i < std::ssize(centers); ++i)
    centers[i] = std::exp(-2.57752062648587 + i / 5.81954605750359);
  return centers;
}();

// Returns the bin whose centre is nearest.
int BinOf(double rms) {
  // The search leaves out both ends, so above[-1] and above[0] exist for any level, and what lies
  // outside falls into the first or last bin. Between the centres 1 and 1.19, an rms of 1.05 gives
  // bin 15 and 1.1 gives bin 16.
  const auto above = std::upper_bound(kHistBinCenters.begin() + 1, kHistBinCenters.end() - 1, rms);
  return static_cast<int>(above - kHistBinCenters.begin()) - (rms > (above[-1] + above[0]) / 2 ? 0 : 1);
}

}  // namespace

double Linear2Loudness(double rms) { return rms == 0 ? -15 : std::log(rms) * kLoudnessPerNeper; }

double Loudness2Db(double loudness) { return loudness * kDbPerNeper / kLoudnessPerNeper; }

double Db2Loudness(double db) { return db * kLoudnessPerNeper / kDbPerNeper; }

double Dbfs2Loudness(double dbfs) { return Db2Loudness(dbfs + 90); }

std::unique_ptr<Histogram> Histogram::Create(int window) {
  return std::unique_ptr<Histogram>(window < 0 ? nullptr : new Histogram(window));
}

void Histogram::Update(double rms, double activity_probability) {
  Entry entry = {BinOf(rms), static_cast<int>(std::floor(activity_probability * 1024))};
  if (!window_.empty()) {
    // The slot at next_ holds the oldest chunk, which must leave the sums before it is
    // overwritten.
    Remove(window_[next_]);
    if (entry.probability_q10 <= kMaxInactiveQ10) {
      EndActiveRun();
      entry.probability_q10 = 0;
    } else if (active_run_ <= kMaxBurst) {
      // Stops at 8, which is enough to tell that the run is no burst.
      ++active_run_;
    }
    window_[next_] = entry;
    next_ = (next_ + 1) % window_.size();
  }
  Count(entry.bin, entry.probability_q10);
  if (updates_ < INT32_MAX) ++updates_;
}

void Histogram::Count(int bin, int probability_q10) {
  bins_q10_[bin] += probability_q10;
  content_q10_ += probability_q10;
}

// Zeroing the entry keeps it from being subtracted again when it later leaves the window.
void Histogram::Remove(Entry& entry) { Count(entry.bin, -std::exchange(entry.probability_q10, 0)); }

void Histogram::EndActiveRun() {
  const size_t run = std::exchange(active_run_, 0);
  if (run > kMaxBurst) return;
  for (size_t age = 1; age <= std::min(run, window_.size()); ++age) {
    Remove(window_[(next_ + window_.size() - age) % window_.size()]);
  }
}

void Histogram::Reset() {
  bins_q10_ = {};
  content_q10_ = updates_ = 0;
  // Old entries would otherwise be subtracted from the emptied bins.
  std::ranges::fill(window_, Entry{});
  next_ = active_run_ = 0;
}

double Histogram::CurrentRms() const {
  if (content_q10_ <= 0) return kHistBinCenters[0];
  return std::inner_product(bins_q10_.begin(), bins_q10_.end(), kHistBinCenters.begin(), 0.0) /
         static_cast<double>(content_q10_);
}

float Agc::AnalyzePreproc(std::span<const int16_t> audio) {
  const auto clipped = std::ranges::count_if(audio, [](int16_t x) { return x == 32767 || x == -32768; });
  return static_cast<float>(clipped) / static_cast<float>(audio.size());
}

int Agc::Process(std::span<const int16_t> audio, int sample_rate_hz) {
  vad_.ProcessChunk(audio.data(), audio.size(), sample_rate_hz);
  for (size_t i = 0; i < vad_.chunk_rms().size(); ++i) {
    histogram_->Update(vad_.chunk_rms()[i], vad_.chunk_probabilities()[i]);
  }
  return 0;
}

bool Agc::GetRmsErrorDb(int* error) {
  constexpr double kMinContent = 30;
  if (error == nullptr || histogram_->num_updates() < kChunksPerAnswer ||
      histogram_->AudioContent() < kMinContent) {
    return false;
  }
  // With a target of -18 and an rms of 1000, or 60 dB, the error is 90 - 18 - 60 = 12 dB; a voice
  // that is too loud gives a negative one.
  const double missing = Dbfs2Loudness(target_level_dbfs_) - Linear2Loudness(histogram_->CurrentRms());
  *error = static_cast<int>(std::floor(Loudness2Db(missing) + 0.5));
  histogram_->Reset();
  return true;
}

int Agc::set_target_level_dbfs(int level) {
  if (level <= -100 || level >= 0) return -1;
  target_level_dbfs_ = level;
  return 0;
}

}  // namespace VoctaRTC
