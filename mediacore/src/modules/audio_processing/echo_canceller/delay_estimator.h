// Estimates by how many blocks a near signal follows a far one, from their magnitude spectra. Each of the
// bins 12 to 43 becomes one bit: whether it lies above its own average. Add a far spectrum, then process a
// near one.
//
// Functions with an int result return -1 for a null or bad argument, else 0 or what they are asked for.
#pragma once

#include <cstdint>
#include <memory>

struct DelayEstimatorFarend;
struct DelayEstimator;

// Returns null for fewer than 43 bins or a history of fewer than 2 blocks.
DelayEstimatorFarend* Vrtc_CreateDelayEstimatorFarend(int spectrum_size, int history_size);
void Vrtc_FreeDelayEstimatorFarend(DelayEstimatorFarend* farend);
int Vrtc_InitDelayEstimatorFarend(DelayEstimatorFarend* farend);
// Makes the history older by `shift` blocks, or younger.
int Vrtc_SoftResetDelayEstimatorFarend(DelayEstimatorFarend* farend, int shift);
// The spectrum is in Q(far_q), up to Q15.
int Vrtc_AddFarSpectrumFix(DelayEstimatorFarend* farend, const uint16_t* spectrum, int spectrum_size,
                           int far_q);
int Vrtc_AddFarSpectrumFloat(DelayEstimatorFarend* farend, const float* spectrum, int spectrum_size);

// With a look-ahead, the near signal may also lead: all delays are that much larger. The far end must outlive
// the estimator.
DelayEstimator* Vrtc_CreateDelayEstimator(DelayEstimatorFarend* farend, int max_lookahead);
void Vrtc_FreeDelayEstimator(DelayEstimator* estimator);
int Vrtc_InitDelayEstimator(DelayEstimator* estimator);
// Lowers the look-ahead by `shift`. Returns how far it got.
int Vrtc_SoftResetDelayEstimator(DelayEstimator* estimator, int shift);

// Returns the delay, or -2 while none is known.
int Vrtc_DelayEstimatorProcessFix(DelayEstimator* estimator, const uint16_t* spectrum, int spectrum_size,
                                  int near_q);
int Vrtc_DelayEstimatorProcessFloat(DelayEstimator* estimator, const float* spectrum, int spectrum_size);
int Vrtc_last_delay(const DelayEstimator* estimator);
// Returns 0 to 1 in Q14.
int Vrtc_last_delay_quality(const DelayEstimator* estimator);
// Returns how well the last delay fits now, 0 to 1; the quality is that of the best match, and ages slowly.
float Vrtc_last_delay_match(const DelayEstimator* estimator);

// With robust validation, a new delay must have been the best for a while; for less long if it is more than
// the allowed offset later than the old one, or earlier.
int Vrtc_enable_robust_validation(DelayEstimator* estimator, int enable);
int Vrtc_is_robust_validation_enabled(const DelayEstimator* estimator);
int Vrtc_set_allowed_offset(DelayEstimator* estimator, int offset);
int Vrtc_get_allowed_offset(const DelayEstimator* estimator);
// The size is that of the far end's history too. Both return it.
int Vrtc_set_history_size(DelayEstimator* estimator, int size);
int Vrtc_history_size(const DelayEstimator* estimator);
// The look-ahead is at most that of the creation. Both return it.
int Vrtc_set_lookahead(DelayEstimator* estimator, int lookahead);
int Vrtc_lookahead(const DelayEstimator* estimator);

struct DelayEstimatorDeleter {
  void operator()(DelayEstimatorFarend* farend) const { Vrtc_FreeDelayEstimatorFarend(farend); }
  void operator()(DelayEstimator* estimator) const { Vrtc_FreeDelayEstimator(estimator); }
};
using DelayEstimatorFarendPtr = std::unique_ptr<DelayEstimatorFarend, DelayEstimatorDeleter>;
using DelayEstimatorPtr = std::unique_ptr<DelayEstimator, DelayEstimatorDeleter>;
