// 16-bit samples as bytes, the most significant first.
#pragma once

#include <cstdint>

// Return the bytes written.
int VoctaRtcPcm16b_Encode(const int16_t* samples, int16_t count, uint8_t* bytes);
int VoctaRtcPcm16b_EncodeW16(const int16_t* samples, int16_t count, int16_t* words);
// Return the samples written. An odd byte at the end is ignored, and so is `state`.
int VoctaRtcPcm16b_Decode(const uint8_t* bytes, int16_t length, int16_t* samples);
int VoctaRtcPcm16b_DecodeW16(void* state, const uint8_t* payload, int16_t length, int16_t* samples,
                             int16_t* speech_type);
