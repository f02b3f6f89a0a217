#pragma once

#include <array>
#include <cstdint>

namespace VoctaRTC {

// A cautious round-trip time: the largest sample, until the samples have clearly jumped or drifted away.
class VCMRttFilter {
 public:
  explicit VCMRttFilter(int32_t trace_id) : trace_id_(trace_id) {}

  void Reset() { *this = VCMRttFilter(trace_id_); }
  void Update(uint32_t rtt_ms);
  uint32_t RttMs() const { return max_; }

 private:
  static constexpr int kDetectionSamples = 5;

  // Samples in a row that speak against the statistics.
  struct Evidence {
    std::array<uint32_t, kDetectionSamples> samples = {};
    int count = 0;
  };

  // Returns true when `sample` completed the evidence; the statistics then start again from it.
  bool Collect(Evidence& evidence, uint32_t sample);

  int32_t trace_id_;
  bool got_non_zero_ = false;
  double average_ = 0;
  double variance_ = 0;
  uint32_t max_ = 0;
  int filter_length_ = 1;
  Evidence jump_;
  bool jump_is_up_ = false;
  Evidence drift_;
};

}  // namespace VoctaRTC
