// iLBC: speech at 8 kHz in frames that don't depend on each other, of 20 ms (160 samples, 38 bytes) or 30 ms
// (240 samples, 50 bytes). Results are counts or 0, and -1 for a failure, which changes nothing. An instance
// is initialised before it is used, and again for a new stream.
#pragma once

#include <cstdint>

namespace ilbc {
struct IlbcEncoderRecord;
struct IlbcDecoderRecord;
}  // namespace ilbc
using ilbc::IlbcDecoderRecord;
using ilbc::IlbcEncoderRecord;

int16_t VrtcIlbcfix_EncoderCreate(IlbcEncoderRecord** instance);
int16_t VrtcIlbcfix_DecoderCreate(IlbcDecoderRecord** instance);
int16_t VrtcIlbcfix_EncoderFree(IlbcEncoderRecord* instance);
int16_t VrtcIlbcfix_DecoderFree(IlbcDecoderRecord* instance);

// An instance in the caller's memory, which is aligned for 32-bit values and isn't touched before Init.
// `words` takes how many 16-bit words it must have. Such an instance isn't freed.
int16_t VrtcIlbcfix_EncoderAssign(IlbcEncoderRecord** instance, void* memory, int16_t* words);
int16_t VrtcIlbcfix_DecoderAssign(IlbcDecoderRecord** instance, void* memory, int16_t* words);

int16_t VrtcIlbcfix_EncoderInit(IlbcEncoderRecord* instance, int16_t frame_ms);
// Takes one, two or three frames. Returns the bytes written.
int16_t VrtcIlbcfix_Encode(IlbcEncoderRecord* instance, const int16_t* samples, int16_t count,
                           uint8_t* payload);

// The decoded sound lags by 40 samples, at 30 ms by 80.
int16_t VrtcIlbcfix_DecoderInit(IlbcDecoderRecord* instance, int16_t frame_ms);
int16_t VrtcIlbcfix_DecoderInit20Ms(IlbcDecoderRecord* instance);
int16_t VrtcIlbcfix_Decoderinit30Ms(IlbcDecoderRecord* instance);

// Takes one, two or three frames; those of the other length start a new stream. Damaged frames are concealed.
// Returns the samples written.
int16_t VrtcIlbcfix_Decode(IlbcDecoderRecord* instance, const uint8_t* payload, int16_t length,
                           int16_t* samples, int16_t* speech_type);
// Both take only frames of the length that the instance has.
int16_t VrtcIlbcfix_Decode20Ms(IlbcDecoderRecord* instance, const uint8_t* payload, int16_t length,
                               int16_t* samples, int16_t* speech_type);
int16_t VrtcIlbcfix_Decode30Ms(IlbcDecoderRecord* instance, const uint8_t* payload, int16_t length,
                               int16_t* samples, int16_t* speech_type);

// Conceals so many lost frames. Returns the samples written.
int16_t VrtcIlbcfix_DecodePlc(IlbcDecoderRecord* instance, int16_t* samples, int16_t frames);
// Tells the decoder that a jitter buffer has concealed a gap itself. Writes nothing.
int16_t VrtcIlbcfix_NetEqPlc(IlbcDecoderRecord* instance, int16_t* samples, int16_t frames);

// `version` has room for 6 characters.
void VrtcIlbcfix_version(char* version);
