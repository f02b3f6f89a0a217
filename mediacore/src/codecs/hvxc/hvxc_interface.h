// HVXC: speech at 2 or 4 kbit/s, 20 ms frames at 8 kHz. Results are counts or 0, and -1 for a failure.
#pragma once

#include <cstdint>

struct HvxcEncInst;
struct HvxcDecInst;

int VoctaRtcHvxc_CreateEncoder(HvxcEncInst** instance);
int VoctaRtcHvxc_EncoderInit(HvxcEncInst* instance, int32_t bit_rate);
int VoctaRtcHvxc_FreeEncoder(HvxcEncInst* instance);
int VoctaRtcHvxc_Encode(HvxcEncInst* instance, const int16_t* samples, int16_t count, int16_t capacity,
                        uint8_t* payload);

int VoctaRtcHvxc_CreateDecoder(HvxcDecInst** instance);
int VoctaRtcHvxc_DecoderInit(HvxcDecInst* instance, int32_t bit_rate);
int VoctaRtcHvxc_FreeDecoder(HvxcDecInst* instance);
int VoctaRtcHvxc_Decode(HvxcDecInst* instance, const uint8_t* payload, int16_t length, int16_t* samples,
                        int16_t* speech_type);
