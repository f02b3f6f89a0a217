// iSAC in fixed point: speech at 16 kHz and 10 to 32 kbit/s in packets of 30 or 60 ms, with concealment. It
// reads the floating-point codec's packets, without their upper band, and that codec reads these.
//
// Results are counts or 0; -1 is a failure, whose reason VrtcIsacfix_GetErrorCode tells (isac::Error). Rates
// are in bit/s. An instance is one encoder and one decoder, for one thread at a time.
#pragma once

#include <cstdint>

struct IsacFixInstance;

// --- Life ---

int16_t VrtcIsacfix_Create(IsacFixInstance** instance);
int16_t VrtcIsacfix_Free(IsacFixInstance* instance);
// These put an instance into the caller's memory, which is aligned as for a pointer. Such an instance isn't
// freed, but what VrtcIsacfix_CreateInternal made for it is.
int16_t VrtcIsacfix_AssignSize(int* size);
int16_t VrtcIsacfix_Assign(IsacFixInstance** instance, void* memory);
// Makes room to keep the last packet in, which VrtcIsacfix_GetNewBitStream needs.
int16_t VrtcIsacfix_CreateInternal(IsacFixInstance* instance);
int16_t VrtcIsacfix_FreeInternal(IsacFixInstance* instance);

// `coding_mode` 0 is channel-adaptive; 1 is instantaneous, where the caller sets rate and frame size.
int16_t VrtcIsacfix_EncoderInit(IsacFixInstance* instance, int16_t coding_mode);
int16_t VrtcIsacfix_DecoderInit(IsacFixInstance* instance);

int16_t VrtcIsacfix_GetErrorCode(const IsacFixInstance* instance);
// Writes six bytes.
void VrtcIsacfix_version(char* text);

// --- Sending. A payload has at most 401 bytes ---

// Takes 160 samples. Returns 0 until a packet is complete.
int16_t VrtcIsacfix_Encode(IsacFixInstance* instance, const int16_t* samples, uint8_t* payload);
// Writes the last packet again with another bandwidth index; coarser and shorter for a scale between 0 and 1.
// It fails during the second half of a 60 ms packet.
int16_t VrtcIsacfix_GetNewBitStream(IsacFixInstance* instance, int16_t bandwidth_index, float scale,
                                    uint8_t* payload);

// Only for the instantaneous mode.
int16_t VrtcIsacfix_Control(IsacFixInstance* instance, int16_t rate, int16_t frame_ms);
// Only for the channel-adaptive mode: tells where to begin. A rate of 0 leaves the present one. An enforced
// frame size doesn't adapt.
int16_t VrtcIsacfix_ControlBwe(IsacFixInstance* instance, int16_t rate, int16_t frame_ms,
                               int16_t enforce_frame_size);
// Limits for every packet: 100 to 400 bytes, 32000 to 53400 bit/s. Others are refused without an error code.
int16_t VrtcIsacfix_SetMaxPayloadSize(IsacFixInstance* instance, int16_t bytes);
int16_t VrtcIsacfix_SetMaxRate(IsacFixInstance* instance, int32_t rate);
// Returns the length of the next packet's frame in samples.
int16_t VrtcIsacfix_GetNewFrameLen(const IsacFixInstance* instance);

// --- Receiving. `samples` needs room for 960, whatever the payload ---

int16_t VrtcIsacfix_Decode(IsacFixInstance* instance, const uint8_t* payload, int16_t length,
                           int16_t* samples, int16_t* speech_type);
// Conceals at most two frames of 30 ms.
int16_t VrtcIsacfix_DecodePlc(IsacFixInstance* instance, int16_t* samples, int16_t lost_frames);
// Returns 0 or the negated error.
int16_t VrtcIsacfix_ReadFrameLen(const uint8_t* payload, int16_t length, int16_t* frame_samples);

// --- The rate of the link ---

// One of these two is to be called for every packet as it arrives. Times are in samples; the first function
// does without the time of sending.
int16_t VrtcIsacfix_UpdateBwEstimate1(IsacFixInstance* instance, const uint8_t* payload, int32_t length,
                                      uint16_t sequence_number, uint32_t arrival_time);
int16_t VrtcIsacfix_UpdateBwEstimate(IsacFixInstance* instance, const uint8_t* payload, int32_t length,
                                     uint16_t sequence_number, uint32_t send_time, uint32_t arrival_time);
int32_t VrtcIsacfix_GetUplinkBw(const IsacFixInstance* instance);

// These are for reports that travel outside the packets. The first returns 0 or the negated error.
int16_t VrtcIsacfix_ReadBwIndex(const uint8_t* payload, int16_t length, int16_t* bandwidth_index);
int16_t VrtcIsacfix_GetDownLinkBwIndex(IsacFixInstance* instance, int16_t* bandwidth_index);
int16_t VrtcIsacfix_UpdateUplinkBw(IsacFixInstance* instance, int16_t bandwidth_index);
