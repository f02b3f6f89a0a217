#pragma once

#include <cstdint>
#include <memory>
#include <vector>

namespace VoctaRTC {

class PushSincResampler;

// Resamples 10 ms blocks of mono or interleaved stereo audio between any two rates, with a constant delay of
// 16 input samples. Equal rates are copied without delay.
class PushResampler {
 public:
  PushResampler();
  virtual ~PushResampler();

  // Restarts the resampler when a value has changed. Returns 0, or -1 for values that it can't serve: source
  // rates start at 3200 Hz.
  int InitializeIfNeeded(int src_hz, int dst_hz, int channels);

  // `src_length` counts the samples of all channels and must be exactly 10 ms. Returns the number of samples
  // written, or -1.
  int Resample(const int16_t* src, int src_length, int16_t* dst, int dst_capacity);

 private:
  int ResampleStereo(const int16_t* src, int16_t* dst, int dst_capacity);

  std::unique_ptr<PushSincResampler> left_;
  std::unique_ptr<PushSincResampler> right_;
  int src_hz_ = 0;
  int dst_hz_ = 0;
  int channels_ = 0;
  std::vector<int16_t> src_left_;
  std::vector<int16_t> src_right_;
  std::vector<int16_t> dst_left_;
  std::vector<int16_t> dst_right_;
};

}  // namespace VoctaRTC
