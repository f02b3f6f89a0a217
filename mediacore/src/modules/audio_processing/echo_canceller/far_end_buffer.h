// Keeps what was played until its echo is captured. For the echo canceller and the exception detector.
//
// The delays, in samples of the lowest band, back from the newest played one:
//
//   newest played      next for a captured frame      read for it      heard in it as echo
//         |<------ system_delay ------>|<-- known delay -->|<------ lead ------>|
//         |                            |<----------- current delay ------------>|
//         |<--------- the device's reported delay, 10 ms, the correction ------>|
//
// The known delay follows the current one in steps, and leaves a lead: the filter finds echoes only of what
// is read and of what was played before it.
#pragma once

#include <cstdint>
#include <span>

#include "modules/audio_processing/echo_canceller/block_spectrum.h"
#include "modules/audio_processing/ring.h"

namespace VoctaRTC::aec {

// Cuts the played samples into partitions of 128 that overlap by half. The first begins with 64 zeros.
class Partitioner {
 public:
  void Add(std::span<const int16_t> samples, auto on_partition) {
    while (!samples.empty()) {
      const size_t count = std::min(samples.size(), partition_.size() - filled_);
      std::copy_n(samples.begin(), count, partition_.begin() + filled_);
      samples = samples.subspan(count);
      filled_ += count;
      if (filled_ < partition_.size()) return;
      on_partition(partition_.data());
      std::copy(partition_.begin() + kBlockLength, partition_.end(), partition_.begin());
      filled_ = kBlockLength;
    }
  }

 private:
  BlockPair partition_ = {};
  size_t filled_ = kBlockLength;
};

// The spectra of the last 250 partitions, and the place among them that belongs to the next captured block.
class FarEndBuffer {
 public:
  struct Spectra {
    PackedSpectrum plain;
    PackedSpectrum windowed;
  };

  // Returns false if there was no memory for it.
  bool Clear();
  // Takes 128 samples. A full buffer loses its oldest.
  void Add(const float* partition, float gain);
  // To be called before a captured frame. Goes back if too little has been played, and follows the known
  // delay.
  void Align(int known_delay, int rate_factor);
  // Skips partitions, or with a negative count goes back. Returns how far it got.
  int Move(int partitions);
  // Returns false when the buffer is empty.
  bool Read(Spectra& spectra);
  // For an empty buffer. It goes back by two partitions, and reads the first of them.
  void ReadAgain(Spectra& spectra);

  // Played samples that no captured frame has used up yet. The owner counts what comes in and what goes out.
  int system_delay = 0;

 private:
  Ring<Spectra> ring_{250};
  int known_delay_ = 0;
};

// Whether to skip a partition, since what is read would be older than what is heard as echo. A frame of 10 ms
// must remain: else `Align` goes back for it, and so to and fro for the whole call.
constexpr bool IsBlockToSpare(int current_delay, int system_delay, int rate_factor) {
  return current_delay < kBlockLength && system_delay >= kFrameLength * rate_factor + kBlockLength;
}

// Follows the delay that the device reports, in samples, and passes a change on only when it lasts.
class KnownDelay {
 public:
  struct Rules {
    double smoothing;  // the weight of a new report
    // The filtered delay may lead the known one by this much.
    int min_lead;
    int max_lead;
    int patience;  // frames
    int new_lead;
  };

  explicit KnownDelay(const Rules& rules) : rules_(rules) {}

  void Update(int current_delay);
  void Add(int samples);
  // Begins at 0 again.
  void Forget();
  int samples() const { return known_; }

 private:
  Rules rules_;
  int filtered_ = 0;
  int known_ = 0;
  int last_lead_ = 0;
  int frames_astray_ = 0;
};

}  // namespace VoctaRTC::aec
