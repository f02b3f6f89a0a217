// Finds the delay between two streams of binary spectra, of one bit for each of 32 bands: it is the age of
// the far spectrum that on average differs in the fewest bits from the near one.
#pragma once

#include <cstdint>
#include <vector>

// The far stream's history, newest first. Several estimators can share it.
struct BinaryDelayEstimatorFarend {
  std::vector<uint32_t> spectra;
  std::vector<int32_t> bit_counts;
};

struct BinaryDelayEstimator {
  static constexpr int kNoDelay = -2;

  int history_size() const { return static_cast<int>(histogram.size()) - 1; }

  BinaryDelayEstimatorFarend* farend = nullptr;
  // The near stream is held back by so many blocks, so that it may also lead.
  int lookahead = 0;
  std::vector<uint32_t> near_history;

  // One for each delay, and one more that stands for "none yet". Bit counts are in Q9; fewer is better.
  std::vector<int32_t> mean_bit_counts;
  int32_t minimum_probability = 0;
  int32_t last_delay_probability = 0;
  int last_delay = kNoDelay;

  // A second opinion, from how long and how clearly a delay has been the best.
  bool robust_validation = false;
  int allowed_offset = 0;  // a delay that grows by more needs less proof
  std::vector<float> histogram;
  float last_delay_histogram = 0;
  int last_candidate = kNoDelay;
  int candidate_hits = 0;
  int compare_delay = 0;
};

// Returns null for a history of fewer than 2.
BinaryDelayEstimatorFarend* Vrtc_CreateBinaryDelayEstimatorFarend(int history_size);
void Vrtc_FreeBinaryDelayEstimatorFarend(BinaryDelayEstimatorFarend* farend);
// Returns the new size.
int Vrtc_AllocateFarendBufferMemory(BinaryDelayEstimatorFarend* farend, int history_size);
void Vrtc_InitBinaryDelayEstimatorFarend(BinaryDelayEstimatorFarend* farend);
// Makes the history older by `shift`, or younger. Returns its magnitude.
int Vrtc_SoftResetBinaryDelayEstimatorFarend(BinaryDelayEstimatorFarend* farend, int shift);
void Vrtc_AddBinaryFarSpectrum(BinaryDelayEstimatorFarend* farend, uint32_t spectrum);

// The far end must outlive the estimator. Returns null without a far end, or for a negative look-ahead.
BinaryDelayEstimator* Vrtc_CreateBinaryDelayEstimator(BinaryDelayEstimatorFarend* farend, int max_lookahead);
void Vrtc_FreeBinaryDelayEstimator(BinaryDelayEstimator* estimator);
// Resizes the far end's history too. Returns the new size.
int Vrtc_AllocateHistoryBufferMemory(BinaryDelayEstimator* estimator, int history_size);
void Vrtc_InitBinaryDelayEstimator(BinaryDelayEstimator* estimator);
// Lowers the look-ahead by `shift`. Returns how far it got.
int Vrtc_SoftResetBinaryDelayEstimator(BinaryDelayEstimator* estimator, int shift);
// Returns the delay in blocks, look-ahead included; -2 while none is known, -1 if the far history has another
// size.
int Vrtc_ProcessBinarySpectrum(BinaryDelayEstimator* estimator, uint32_t near_spectrum);
int Vrtc_binary_last_delay(const BinaryDelayEstimator* estimator);
// Returns 0 to 1.
float Vrtc_binary_last_delay_quality(const BinaryDelayEstimator* estimator);
// Returns how well the last delay fits now, 0 to 1. The quality is that of the best match, and ages slowly.
float Vrtc_binary_last_delay_match(const BinaryDelayEstimator* estimator);

// Moves the mean towards the value by their difference >> shift, rounded toward zero.
inline void Vrtc_MeanEstimatorFix(int32_t new_value, int shift, int32_t* mean) {
  const int32_t difference = new_value - *mean;
  *mean += difference < 0 ? -(-difference >> shift) : difference >> shift;
}
