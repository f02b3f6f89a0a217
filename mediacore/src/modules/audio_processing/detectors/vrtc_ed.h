// An exception detector for one captured and one played channel: keeps the two in step, and runs the core on
// them.
//
// One thread at a time. The functions return 0 or what they are asked for, or -1 and leave a CoreError for
// VrtcEd_get_error_code. Frames have 80 or 160 samples of the lowest band.
#pragma once

#include <cstdint>

struct EdCore;
struct EdInstance;

int VrtcEd_Create(EdInstance** ed);
int VrtcEd_Free(EdInstance* ed);
int VrtcEd_Init(EdInstance* ed, int sample_rate_hz, int device_sample_rate_hz);

int VrtcEd_BufferFarend(EdInstance* ed, const int16_t* far, int length);
// Attenuates the frame while it howls. With kCoreParameterWarning, it was processed all the same. The dump
// flag isn't used.
int VrtcEd_Process(EdInstance* ed, int16_t* near, int16_t* near_high, int length, int delay_ms, int dump_flag,
                   float voice_probability);

// The detector estimates no delay: the settings are only checked, there are no estimates, and the metrics
// fail with kCoreUnsupported.
int VrtcEd_set_config(EdInstance* ed, int auto_delay_mode, int delay_logging);
int VrtcEd_get_valid_delay_num(EdInstance* ed);
int VrtcEd_GetDelayMetrics(EdInstance* ed, int* median, int* deviation, int* quality);
int VrtcEd_get_delay_and_quality(EdInstance* ed, int* delay_ms, int* quality);

// See ExceptionDetection.
int VrtcEd_set_special_config(EdInstance* ed, int device_id, int routing);
int VrtcEd_large_echo_probability(EdInstance* ed);
int VrtcEd_set_howling_control(EdInstance* ed, bool enable);
int VrtcEd_howling_state(EdInstance* ed);
int VrtcEd_instant_howling_state(EdInstance* ed);
// These two return 0 for null.
bool VrtcEd_howling_frequency(EdInstance* ed, float* hz);
int VrtcEd_set_farend_howling(EdInstance* ed, bool howling);

int VrtcEd_get_error_code(EdInstance* ed);
EdCore* VrtcEd_ed_core(EdInstance* ed);
