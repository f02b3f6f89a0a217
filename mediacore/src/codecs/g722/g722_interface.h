// G.722 at 16 kHz and 64 kbit/s: two samples make a byte. Results are counts or 0, and -1 for a failure.
// Initialising an instance starts a new stream.
#pragma once

#include <cstdint>

struct G722EncInst;
struct G722DecInst;

int VoctaRtcG722_CreateEncoder(G722EncInst** instance);
int VoctaRtcG722_EncoderInit(G722EncInst* instance);
int VoctaRtcG722_FreeEncoder(G722EncInst* instance);
// `count` is even.
int VoctaRtcG722_Encode(G722EncInst* instance, const int16_t* samples, int16_t count, uint8_t* codes);

int VoctaRtcG722_CreateDecoder(G722DecInst** instance);
int VoctaRtcG722_DecoderInit(G722DecInst* instance);
int VoctaRtcG722_FreeDecoder(G722DecInst* instance);
int VoctaRtcG722_Decode(G722DecInst* instance, const uint8_t* codes, int16_t length, int16_t* samples,
                        int16_t* speech_type);

int VoctaRtcG722_Version(char* version, int16_t capacity);
