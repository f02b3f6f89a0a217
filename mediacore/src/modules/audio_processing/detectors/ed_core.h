// The exception detector's signal processing, in blocks of 64 samples of the lowest band.
#pragma once

#include <cstdint>

struct EdCore;

// These return 0 or -1.
int VrtcEd_CreateEd(EdCore** core);
int VrtcEd_FreeEd(EdCore* core);
// The rate is 8000, 16000 or 32000 Hz. Keeps the special configuration and whether howling control is on.
int VrtcEd_InitEd(EdCore* core, int sample_rate_hz);

// The far end is fed and aligned as the echo canceller's is. Where there is none, it counts as silence.
void VrtcEd_BufferFarendPartition(EdCore* core, const float* partition);
int VrtcEd_MoveFarReadPtr(EdCore* core, int blocks);
int VrtcEd_system_delay(const EdCore* core);
void VrtcEd_SetSystemDelay(EdCore* core, int delay);
// Takes 80 samples, which it attenuates while it howls. The high band is used only at 32 kHz.
void VrtcEd_ProcessFrameCore(EdCore* core, int16_t* near, int16_t* near_high, int known_delay,
                             float voice_probability);

// See ExceptionDetection. The setters return 0.
int VrtcEd_SetSpecialConfig(EdCore* core, int device_id, int routing);
int VrtcEd_LargeEchoProbability(const EdCore* core);
int VrtcEd_EnableHowlingControl(EdCore* core, bool enable);
int VrtcEd_GetHowlingState(EdCore* core);
bool VrtcEd_GetHowlingFrequency(EdCore* core, float* hz);
int VrtcEd_GetInstantHowlingState(const EdCore* core);
// No result depends on it so far.
int VrtcEd_SetFarendHowlingState(EdCore* core, bool howling);
