// Voice activity detection on 16-bit audio: says for each 10, 20 or 30 ms whether it holds speech, and adapts
// to the noise. One instance serves one stream, on one thread at a time.
#pragma once

#include <cstdint>

struct VrtcVadInst;

// Makes an instance, which VrtcVad_Init must still make ready. Returns 0, or -1 if `handle` is null or memory
// is short.
int VrtcVad_Create(VrtcVadInst** handle);
// Returns 0, or -1 for null.
int VrtcVad_Free(VrtcVadInst* handle);
// Starts anew, in mode 0. Returns 0, or -1 for null.
int VrtcVad_Init(VrtcVadInst* handle);
// Sets how sure it must be to call something speech: 0 (quality), 1 (low bit rate), 2 (aggressive) or 3 (very
// aggressive). What was learnt stays. Returns 0, or -1 for another mode or an instance that isn't ready.
int VrtcVad_set_mode(VrtcVadInst* handle, int mode);
// Returns 1 for speech, 0 for none, -1 for a rate or length that isn't supported or an instance that isn't
// ready.
int VrtcVad_Process(VrtcVadInst* handle, int fs, const int16_t* frame, int frame_length);
// Returns 0 for 10, 20 or 30 ms at 8000, 16000, 32000 or 48000 Hz, else -1.
int VrtcVad_ValidRateAndFrameLength(int rate, int frame_length);
