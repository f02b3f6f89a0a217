// G.722 itself, at each of its rates. Init clears a state, or makes one when it gets none: null tells that
// there was no memory.
#pragma once

#include <cstdint>

struct G722EncInst;
struct G722DecInst;

enum VoctaRtc_g722_Option : int {
  kG722At8kHz = 1,  // the low band alone, of sound at 8 kHz
  kG722Packed = 2,  // codes of fewer than 8 bits follow each other without gaps
};

// `rate` is 64000, 56000 or 48000 bit/s, which makes codes of 8, 7 or 6 bits.
G722EncInst* VoctaRtc_g722_encode_init(G722EncInst* state, int rate, int options);
int VoctaRtc_g722_encode_release(G722EncInst* state);
// Two samples make a code; at 8 kHz each sample makes one. Returns the bytes written.
int VoctaRtc_g722_encode(G722EncInst* state, uint8_t* codes, const int16_t* samples, int count);

G722DecInst* VoctaRtc_g722_decode_init(G722DecInst* state, int rate, int options);
int VoctaRtc_g722_decode_release(G722DecInst* state);
// Returns the samples written.
int VoctaRtc_g722_decode(G722DecInst* state, int16_t* samples, const uint8_t* codes, int length);
