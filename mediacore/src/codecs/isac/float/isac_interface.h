// iSAC in floating point: speech at 16 kHz and 10 to 32 kbit/s in packets of 30 or 60 ms, or at 32 or 48 kHz
// and up to 56 kbit/s. In the channel-adaptive mode two ends find the rate of their link themselves.
//
// Results are counts or 0; -1 is a failure, whose reason VrtcIsac_GetErrorCode tells (isac::Error). Rates are
// in bit/s. An instance is one encoder and one decoder, for one thread at a time.
#pragma once

#include <cstdint>

struct IsacInstance;

// --- Life ---

int16_t VrtcIsac_Create(IsacInstance** instance);
int16_t VrtcIsac_Free(IsacInstance* instance);
// These put an instance into the caller's memory, which is aligned as for a double. Such an instance isn't
// freed.
int16_t VrtcIsac_AssignSize(int* size);
int16_t VrtcIsac_Assign(IsacInstance** instance, void* memory);

// `coding_mode` 0 is channel-adaptive; 1 is instantaneous, where the caller sets rate and frame size.
int16_t VrtcIsac_EncoderInit(IsacInstance* instance, int16_t coding_mode);
int16_t VrtcIsac_DecoderInit(IsacInstance* instance);

// `hz` is 16000, as at first, or 32000, and for the encoder also 48000.
int16_t VrtcIsac_SetEncSampRate(IsacInstance* instance, uint16_t hz);
int16_t VrtcIsac_SetDecSampRate(IsacInstance* instance, uint16_t hz);
uint16_t VrtcIsac_EncSampRate(const IsacInstance* instance);
uint16_t VrtcIsac_DecSampRate(const IsacInstance* instance);

int16_t VrtcIsac_GetErrorCode(const IsacInstance* instance);
// Writes six bytes.
void VrtcIsac_version(char* text);

// --- Sending. A packet has at most 600 bytes ---

// Takes 10 ms. Returns 0 until a packet is complete.
int16_t VrtcIsac_Encode(IsacInstance* instance, const int16_t* samples, uint8_t* packet);
// Writes the last packet again, coarser, to travel with a later one; VrtcIsac_DecodeRcu plays it. Like the
// next call, it fails during the second half of a 60 ms packet.
int16_t VrtcIsac_GetRedPayload(IsacInstance* instance, uint8_t* packet);
// Writes the last packet again at a lower rate, with other reports in it. Stores no error code.
int16_t VrtcIsac_GetNewBitStream(IsacInstance* instance, int16_t bandwidth_index, int16_t jitter_bit,
                                 int32_t rate, uint8_t* packet, int16_t redundant);

// Only for the instantaneous mode. From 38000 on the sound reaches 12 kHz and from 50000 on 16 kHz, with
// frames of 30 ms only.
int16_t VrtcIsac_Control(IsacInstance* instance, int32_t bottleneck, int16_t frame_ms);
// Only for the channel-adaptive mode: tells where to begin. 0 leaves a value as it is. An enforced frame size
// doesn't adapt.
int16_t VrtcIsac_ControlBwe(IsacInstance* instance, int32_t bottleneck, int16_t frame_ms,
                            int16_t enforce_frame_size);
// Limits for every packet. A value out of range is brought into it, and the result is -1. At 16 kHz: 120 to
// 400 bytes, 32000 to 53400 bit/s; above: 120 to 600 bytes, also for 30 ms.
int16_t VrtcIsac_SetMaxPayloadSize(IsacInstance* instance, int16_t bytes);
int16_t VrtcIsac_SetMaxRate(IsacInstance* instance, int32_t rate);
// Returns the length of the next packet's frame in samples of the input.
int16_t VrtcIsac_GetNewFrameLen(const IsacInstance* instance);

// --- Receiving. A packet gives at most 60 ms ---

int16_t VrtcIsac_Decode(IsacInstance* instance, const uint8_t* packet, int16_t length, int16_t* samples,
                        int16_t* speech_type);
int16_t VrtcIsac_DecodeRcu(IsacInstance* instance, const uint8_t* packet, int16_t length, int16_t* samples,
                           int16_t* speech_type);
// Writes silence for at most two frames of 30 ms.
int16_t VrtcIsac_DecodePlc(IsacInstance* instance, int16_t* samples, int16_t lost_frames);
// The length is in samples of the output.
int16_t VrtcIsac_ReadFrameLen(IsacInstance* instance, const uint8_t* packet, int16_t length,
                              int16_t* frame_samples);

// --- The rate of the link ---

// To be called for every packet as it arrives. Times are in samples of the output.
int16_t VrtcIsac_UpdateBwEstimate(IsacInstance* instance, const uint8_t* packet, int32_t length,
                                  uint16_t sequence_number, uint32_t send_time, uint32_t arrival_time);
int16_t VrtcIsac_GetUplinkBw(const IsacInstance* instance, int32_t* bottleneck);

// These are for reports that travel outside the packets. The first returns 0 or the negated error.
int16_t VrtcIsac_ReadBwIndex(const uint8_t* packet, int16_t length, int16_t* bandwidth_index);
int16_t VrtcIsac_GetDownLinkBwIndex(IsacInstance* instance, int16_t* bandwidth_index, int16_t* jitter_bit);
int16_t VrtcIsac_UpdateUplinkBw(IsacInstance* instance, int16_t bandwidth_index);
