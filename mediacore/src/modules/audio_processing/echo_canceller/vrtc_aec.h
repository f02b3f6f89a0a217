// An echo canceller for one captured and one played channel: keeps the two in step, and runs the core on
// them.
//
// One thread at a time. Unless they say otherwise, the functions return 0, or -1 and leave a CoreError for
// VrtcAec_get_error_code. Frames have 80 or 160 samples of the lowest band.
#pragma once

#include <cstddef>
#include <cstdint>

#include "modules/audio_processing/audio_processing_stages.h"

struct AecInstance;

// The output's delay in samples, of both bands.
inline constexpr size_t VrtcAec_kDelay = 112;

struct AecSettings {
  int16_t nlp_on = 1;           // 0: the lowest level, whatever nlp_level says
  int16_t auto_delay_mode = 0;  // not 0: on until the next VrtcAec_Init
  int16_t nlp_level = 1;        // 0 to 2
  int16_t skew_mode = 0;
  int16_t metrics_mode = 0;
  int32_t delay_logging = 0;
};

int VrtcAec_Create(AecInstance** aec);
int VrtcAec_Free(AecInstance* aec);
// Starts anew with the default settings. For a bad rate it returns the CoreError itself.
int VrtcAec_Init(AecInstance* aec, int sample_rate_hz, int device_sample_rate_hz);
int VrtcAec_set_config(AecInstance* aec, const AecSettings& settings);
// This setting outlives VrtcAec_Init. The offset isn't used.
int VrtcAec_set_special_config(AecInstance* aec, int device_id, int routing, int hardware_flag,
                               int delay_offset_ms);

int VrtcAec_BufferFarend(AecInstance* aec, const int16_t* farend, int length);
// May work in place. The high band is used only at 32 kHz. `skew` is the frame's drift in samples of the
// device. With kCoreParameterWarning, the frame was processed all the same.
int VrtcAec_Process(AecInstance* aec, const int16_t* nearend, const int16_t* nearend_high, int16_t* out,
                    int16_t* out_high, int length, int stream_delay_ms, int skew, float voice_probability);

int VrtcAec_GetMetrics(AecInstance* aec, VoctaRTC::EchoCancellation::Metrics* metrics);
int VrtcAec_GetDelayMetrics(AecInstance* aec, int* median_ms, int* deviation_ms, float* poor_fraction);
int VrtcAec_get_echo_status(AecInstance* aec, int* status);
int VrtcAec_get_far_signal_status(AecInstance* aec, int* status);
int VrtcAec_get_near_signal_status(AecInstance* aec, int* status);
int VrtcAec_get_db_suppressed(AecInstance* aec, float* gain, int* filter_resets);
int VrtcAec_get_delay_and_quality(AecInstance* aec, int* delay_ms, int* quality, int* in_range);

// These return the value itself; see aec_core.h.
int VrtcAec_get_valid_delay_num(AecInstance* aec);
int VrtcAec_get_far_read_status(AecInstance* aec);
// Returns the automatic correction so far, in ms.
int VrtcAec_get_report_delay(AecInstance* aec);
int VrtcAec_get_error_code(AecInstance* aec);
AecCoreState* VrtcAec_aec_core(AecInstance* aec);
