// Automatic gain control for one channel, in fixed point. For each captured frame: VrtcAgc_AddMic (mode 1) or
// VrtcAgc_VirtualMic (mode 2) as early as possible, and VrtcAgc_Process after echo and noise are gone.
//
// One thread at a time. The functions return 0 or -1. Frames are 10 or 20 ms of the lowest band; the high
// band is needed at 32 kHz only.
#pragma once

#include <cstdint>

struct AnalogAgcState;

struct AgcConfiguration {
  int16_t target_level_dbfs = 3;  // below full scale, 0 to 31
  int16_t compression_gain_db = 9;
  uint8_t limiter_on = 1;
};

int VrtcAgc_Create(AnalogAgcState** agc);
int VrtcAgc_Free(AnalogAgcState* agc);
// `mode` is one of AgcModes; in mode 2 the levels are 0 to 255 whatever is given. Sets the default
// configuration.
int VrtcAgc_Init(AnalogAgcState* agc, int min_level, int max_level, int mode, int sample_rate_hz);
int VrtcAgc_set_config(AnalogAgcState* agc, AgcConfiguration config);
int VrtcAgc_get_config(AnalogAgcState* agc, AgcConfiguration* config);

// Takes what is played, so that its echo doesn't count as speech.
int VrtcAgc_AddFarend(AnalogAgcState* agc, const int16_t* samples, int length);
// Measures the frame, after raising it where the device's highest level isn't enough. At 32 kHz it takes 10
// ms only.
int VrtcAgc_AddMic(AnalogAgcState* agc, int16_t* low, int16_t* high, int length);
// Does the same after scaling the frame as a microphone at `virtual_level` would, which starts at 127
// whenever the device's level changes.
int VrtcAgc_VirtualMic(AnalogAgcState* agc, int16_t* low, int16_t* high, int length, int device_level,
                       int* virtual_level);
// Compresses the low band and proposes a level; it doesn't rise while there is echo. May work in place. The
// routing, the device and the dump flag aren't used.
int VrtcAgc_Process(AnalogAgcState* agc, const int16_t* low, const int16_t* high, int length,
                    int16_t* low_out, int16_t* high_out, int level, int* level_out, int routing,
                    int device_id, int has_echo, uint8_t* saturation_warning, int dump_flag);
