// G.722.1 Annex C: sound up to 14 kHz at 24, 32 or 48 kbit/s. A frame is 20 ms at 32 kHz, 640 samples, and
// 60, 80 or 120 bytes: 16-bit words, the low byte first. Results are counts or 0, and -1 for a failure.
// Initialising an instance starts a new stream; any other bit rate is refused.
#pragma once

#include <cstdint>

struct G7221CEncInst;
struct G7221CDecInst;

int VoctaRtcG7221C_CreateEncoder(G7221CEncInst** instance);
int VoctaRtcG7221C_EncoderInit(G7221CEncInst* instance, int32_t bit_rate);
// Gathers samples. Returns the bytes written when they complete a frame, else 0; refuses more samples than
// the frame still lacks.
int VoctaRtcG7221C_Encode(G7221CEncInst* instance, const int16_t* samples, int16_t count, uint8_t* payload);
int VoctaRtcG7221C_FreeEncoder(G7221CEncInst* instance);

int VoctaRtcG7221C_CreateDecoder(G7221CDecInst** instance);
// These return the words of a frame.
int VoctaRtcG7221C_DecoderInit(G7221CDecInst* instance, int32_t bit_rate);
int VoctaRtcG7221C_DecoderInit24(G7221CDecInst* instance);
int VoctaRtcG7221C_DecoderInit32(G7221CDecInst* instance);
int VoctaRtcG7221C_DecoderInit48(G7221CDecInst* instance);
// Takes one whole frame, whatever `length` says, and returns 640. A damaged frame is concealed.
int VoctaRtcG7221C_Decode(G7221CDecInst* instance, const uint8_t* payload, int16_t length, int16_t* samples);
int VoctaRtcG7221C_FreeDecoder(G7221CDecInst* instance);
