#pragma once

#include <array>

// What G.722's encoder and decoder share: a quadrature mirror filter makes two bands of 8 kHz, and in each of
// them a predictor leaves a difference to be coded, whose step size follows the signal.
namespace g722 {

constexpr int Saturate(int value) {
  if (value > 32767) return 32767;
  return value < -32768 ? -32768 : value;
}

// The predictor and step size of a band. Both sides run it on the coded difference alone, and so stay alike.
class SubBand {
 public:
  explicit SubBand(int least_step) : step_(least_step) {}

  int prediction() const { return prediction_; }
  int step() const { return step_; }

  // Takes in a difference that was coded as `value`, in steps (Q15).
  void Update(int value, int step_change, int most_log_step, int log_of_one);

 private:
  void AdaptPoles(int partial);
  void AdaptZeros(int difference);

  int prediction_ = 0;
  int zero_part_ = 0;
  int log_step_ = 0;
  int step_;
  // Each of these has its newest value first.
  std::array<int, 2> reconstructed_ = {}, partial_ = {}, poles_ = {};
  std::array<int, 6> differences_ = {}, zeros_ = {};
};

struct LowBand : SubBand {
  LowBand() : SubBand(32) {}
  int Difference(int code, int bits) const;  // `code` has 4 to 6 bits
  void Update(int code);                     // `code` has 4 bits: no prediction builds on further ones
};

struct HighBand : SubBand {
  HighBand() : SubBand(8) {}
  int Difference(int code) const;
  void Update(int code);
};

// The filter's last 24 values, and the sums over its even and odd taps.
class MirrorFilter {
 public:
  struct Sums {
    int first, second;
  };
  Sums Filter(int first, int second);

 private:
  std::array<int, 24> delay_ = {};
};

}  // namespace g722
