// SILK at 8 or 16 kHz, 20 ms frames. An instance is used by one thread at a time. Results are counts or 0,
// and -1 for a failure.
#pragma once

#include <cstdint>

struct SilkEncInst;
struct SilkDecInst;

int VoctaRtcSilk_CreateEncoder(SilkEncInst** instance, int32_t sample_rate, int32_t bit_rate);
int VoctaRtcSilk_EncoderInit(SilkEncInst* instance);
int VoctaRtcSilk_FreeEncoder(SilkEncInst* instance);
// Returns the payload's bytes. Those after `primary_length` repeat earlier sound.
int VoctaRtcSilk_Encode(SilkEncInst* instance, const int16_t* samples, int16_t count, int16_t capacity,
                        int16_t* primary_length, uint8_t* payload);

int VoctaRtcSilk_CreateDecoder(SilkDecInst** instance, int32_t sample_rate);
int VoctaRtcSilk_DecoderInit(SilkDecInst* instance);
int VoctaRtcSilk_FreeDecoder(SilkDecInst* instance);
int VoctaRtcSilk_Decode(SilkDecInst* instance, const uint8_t* payload, int16_t length, int16_t* samples,
                        int16_t* speech_type);
// Conceals one frame, whatever `frames` says.
int VoctaRtcSilk_DecodePLC(SilkDecInst* instance, int16_t* samples, int16_t frames);

int VoctaRtcSilk_Version(char* version, int16_t capacity);
