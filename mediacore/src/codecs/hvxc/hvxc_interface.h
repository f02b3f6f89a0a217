// HVXC: speech at 2 or 4 kbit/s, 20 ms frames at 8 kHz. Results are counts or 0, and -1 for a failure.
// A bit rate of 4000 gives frames of 10 bytes, any other frames of 5. Instances share nothing.
#pragma once

#include <cstdint>

struct HvxcEncInst;
struct HvxcDecInst;

int VoctaRtcHvxc_CreateEncoder(HvxcEncInst** instance);
int VoctaRtcHvxc_EncoderInit(HvxcEncInst* instance, int32_t bit_rate);
int VoctaRtcHvxc_FreeEncoder(HvxcEncInst* instance);
// Takes 160 samples and writes one frame, whatever `count` and `capacity` say.
int VoctaRtcHvxc_Encode(HvxcEncInst* instance, const int16_t* samples, int16_t count, int16_t capacity,
                        uint8_t* payload);

int VoctaRtcHvxc_CreateDecoder(HvxcDecInst** instance);
int VoctaRtcHvxc_DecoderInit(HvxcDecInst* instance, int32_t bit_rate);
int VoctaRtcHvxc_FreeDecoder(HvxcDecInst* instance);
// Decodes one frame and ignores what follows it: at 2 kbit/s it plays a stream of 4 kbit/s too.
int VoctaRtcHvxc_Decode(HvxcDecInst* instance, const uint8_t* payload, int16_t length, int16_t* samples,
                        int16_t* speech_type);

int VoctaRtcHvxc_Version(char* version, int16_t capacity);
