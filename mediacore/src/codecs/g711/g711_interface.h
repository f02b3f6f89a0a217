// G.711, one byte for each sample. There is no state: `state` is ignored.
#pragma once

#include <cstdint>

// Return the bytes written, or -1 for a negative count. After an odd count one zero byte more is written.
int VoctaRtcG711_EncodeA(void* state, const int16_t* samples, int16_t count, uint8_t* codes);
int VoctaRtcG711_EncodeU(void* state, const int16_t* samples, int16_t count, uint8_t* codes);
// Return the samples written, or -1 for a negative count.
int VoctaRtcG711_DecodeA(void* state, const uint8_t* codes, int16_t count, int16_t* samples,
                         int16_t* speech_type);
int VoctaRtcG711_DecodeU(void* state, const uint8_t* codes, int16_t count, int16_t* samples,
                         int16_t* speech_type);
// The samples in a payload.
int VoctaRtcG711_DurationEst(void* state, const uint8_t* payload, int length);
// Fills `capacity` characters, with the end of the text cut off if it must be. Returns 0.
int VoctaRtcG711_Version(char* version, int16_t capacity);
