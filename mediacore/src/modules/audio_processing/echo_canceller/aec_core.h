// The echo canceller's signal processing, in blocks of 64 samples of the lowest band: an adaptive filter
// takes the echo away, and a suppressor what is left of it. The band above 8 kHz only gets a gain. The output
// is 112 samples late.
#pragma once

#include <cstdint>

#include "modules/audio_processing/echo_canceller/echo_metrics.h"

struct AecCoreState;

// These return 0 or -1.
int VrtcAec_CreateAec(AecCoreState** core);
int VrtcAec_FreeAec(AecCoreState* core);
// The rate is 8000, 16000 or 32000 Hz. Forgets all but the special configuration.
int VrtcAec_InitAec(AecCoreState* core, int sample_rate_hz);

// The NLP level is 0 to 2; -1 is taken as 0. Metrics and delay logging that are given as on start anew.
void VrtcAec_SetConfigCore(AecCoreState* core, int nlp_level, int metrics, int delay_logging);
// A device that processes the sound itself needs no careful start. Returns 0.
int VrtcAec_SetSpecialConfig(AecCoreState* core, int device_id, int routing, int hardware_flag);
// The extended filter has 32 partitions in place of 12. It is on after VrtcAec_InitAec.
void VrtcAec_enable_extended_filter(AecCoreState* core, int enable);
int VrtcAec_extended_filter_enabled(const AecCoreState* core);
// The refined filter adapts by the true power of all partitions in place of an average. It is on after
// VrtcAec_InitAec.
void VrtcAec_enable_refined_adaptive_filter(AecCoreState* core, int enable);
int VrtcAec_refined_adaptive_filter_enabled(const AecCoreState* core);

// Takes 128 played samples, of which the first half was the second of the last call.
void VrtcAec_BufferFarendPartition(AecCoreState* core, const float* partition);
// Takes 80 samples, and those of the high band only at 32 kHz. May work in place.
void VrtcAec_ProcessFrame(AecCoreState* core, const int16_t* near, const int16_t* near_high, int known_delay,
                          int16_t* out, int16_t* out_high, float voice_probability);

// Skips played blocks, or goes back. Returns how far it got.
int VrtcAec_MoveFarReadPtr(AecCoreState* core, int blocks);
// How many played samples wait for their captured frame.
int VrtcAec_system_delay(const AecCoreState* core);
void VrtcAec_SetSystemDelay(AecCoreState* core, int delay);

// These return 0 or 1 for the last block.
int VrtcAec_echo_state(const AecCoreState* core);
int VrtcAec_far_signal_state(const AecCoreState* core);
int VrtcAec_near_signal_state(const AecCoreState* core);
// Returns 0 when nothing had been played for that block.
int VrtcAec_GetFarReadStatus(const AecCoreState* core);

void VrtcAec_GetEchoStats(const AecCoreState* core, VoctaRTC::aec::EchoStatistic* erl,
                          VoctaRTC::aec::EchoStatistic* erle, VoctaRTC::aec::EchoStatistic* a_nlp);
// Gives the suppressor's mean gain, not in dB, and how often the filter was cleared. Returns -1 for a null
// core.
int VrtcAec_GetDbSuppressed(const AecCoreState* core, float* gain, int* filter_resets);
// Returns -1 while delay logging is off.
int VrtcAec_GetDelayMetricsCore(AecCoreState* core, int* median_ms, int* deviation_ms, float* poor_fraction);
// Gives the last estimate and its quality in Q14. Returns 0.
int VrtcAec_GetDelayAndQuality(const AecCoreState* core, int* delay_ms, int* quality, int* in_range);
// Gives the last estimate, and returns how well it fits now, 0 to 1. The quality is that of the best match.
float VrtcAec_GetDelayAndMatch(const AecCoreState* core, int* delay_ms);
// To be called when the known delay is corrected, so that the estimates count from the new one.
void VrtcAec_ShiftDelayEstimate(AecCoreState* core, int added_ms);
// Returns the number of estimates since they were last summed up.
int VrtcAec_GetValidDelayNum(const AecCoreState* core);
// Gives the far and the near level in dB. Returns 2, their number.
int VrtcAec_GetInternalValue(const AecCoreState* core, float* values);
// Returns the partition of the filter in which the direct sound lies.
int VrtcAec_peak_partition(const AecCoreState* core);
// Returns how far the filter's error lies below the microphone's sound at present.
float VrtcAec_filter_attenuation_db(const AecCoreState* core);
