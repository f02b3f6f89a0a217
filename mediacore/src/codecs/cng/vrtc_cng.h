// Comfort noise: a few bytes (a silence descriptor, SID) tell the level and colour of the background noise
// during silence, from which the receiver makes similar noise. Results are 0 or a length, and -1 for a
// failure, whose cause the error code tells. An instance is used by one thread at a time.
#pragma once

#include <cstdint>

struct CngEncoderInst;
struct CngDecoderInst;

inline constexpr int VrtcCng_kMaxOrder = 12;     // of the linear prediction
inline constexpr int VrtcCng_kMaxSamples = 640;  // in one call

enum VrtcCng_Error : int16_t {
  kCngEncoderNotReady = 6120,
  kCngOrderNotAllowed = 6130,
  kCngTooManySamples = 6140,
  kCngDecoderNotReady = 6220,
};

int VrtcCng_CreateEnc(CngEncoderInst** instance);
int VrtcCng_CreateDec(CngDecoderInst** instance);
// The encoder will make at most one SID in `sid_interval` ms. The higher the order, 1 to 12, the better the
// noise.
int VrtcCng_InitEnc(CngEncoderInst* instance, uint16_t sample_rate, int16_t sid_interval, int16_t order);
int VrtcCng_InitDec(CngDecoderInst* instance);
int VrtcCng_FreeEnc(CngEncoderInst* instance);
int VrtcCng_FreeDec(CngDecoderInst* instance);

// Learns from one block of noise. Returns the SID's length, order + 1 bytes, or 0 when none is due;
// `force_sid` makes one due.
int VrtcCng_Encode(CngEncoderInst* instance, const int16_t* samples, int16_t count, uint8_t* sid,
                   int16_t* sid_length, int16_t force_sid);
// Takes over what a SID tells. A level below the faintest is corrected in `sid` too.
int VrtcCng_UpdateSid(CngDecoderInst* instance, uint8_t* sid, int16_t length);
// Makes noise. The first block of a silent period takes up the last SID faster.
int VrtcCng_Generate(CngDecoderInst* instance, int16_t* samples, int16_t count, int16_t new_period);

int16_t VrtcCng_GetErrorCodeEnc(const CngEncoderInst* instance);
int16_t VrtcCng_GetErrorCodeDec(const CngDecoderInst* instance);

// Converts reflection coefficients (Q15) to the polynomial of the same filter (Q12, order + 1 values).
void VrtcCng_K2a16(const int16_t* reflection, int order, int16_t* polynomial);
