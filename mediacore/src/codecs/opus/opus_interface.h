// Opus. An instance is used by one thread at a time. Results are counts or 0, and -1 for a failure or a null
// instance. Counts of samples are for each channel.
#pragma once

#include <cstdint>

struct OpusEncInst;
struct OpusDecInst;

inline constexpr int VoctaRtcOpus_kMaxSamples = 5760;  // in a payload: 120 ms at 48 kHz

enum VoctaRtcOpus_Application : int32_t { kOpusVoice = 0, kOpusAudio = 1 };

int VoctaRtcOpus_EncoderCreate(OpusEncInst** instance, int32_t sample_rate, int32_t channels,
                               int32_t application);
int VoctaRtcOpus_EncoderFree(OpusEncInst* instance);
// Returns the payload's bytes. Of the one-byte payloads that a silent encoder makes only the first counts:
// the others return 0, nothing to send.
int VoctaRtcOpus_Encode(OpusEncInst* instance, const int16_t* samples, int16_t count, int16_t capacity,
                        uint8_t* payload);

int VoctaRtcOpus_SetBitRate(OpusEncInst* instance, int32_t rate);
int VoctaRtcOpus_SetPacketLossRate(OpusEncInst* instance, int32_t percent);
// Spends no bits on what a receiver can't play.
int VoctaRtcOpus_SetMaxPlaybackRate(OpusEncInst* instance, int32_t hz);
int VoctaRtcOpus_SetComplexity(OpusEncInst* instance, int32_t complexity);
int VoctaRtcOpus_EnableFec(OpusEncInst* instance);
int VoctaRtcOpus_DisableFec(OpusEncInst* instance);
int VoctaRtcOpus_EnableDtx(OpusEncInst* instance);
int VoctaRtcOpus_DisableDtx(OpusEncInst* instance);

int VoctaRtcOpus_DecoderCreate(OpusDecInst** instance, int32_t sample_rate, int32_t channels);
int VoctaRtcOpus_DecoderFree(OpusDecInst* instance);
int VoctaRtcOpus_DecoderChannels(const OpusDecInst* instance);
// Starts a new stream.
int VoctaRtcOpus_DecoderInit(OpusDecInst* instance);
// Return the samples written. The audio type is 2 for comfort noise, else 0. Without a payload one frame is
// concealed.
int VoctaRtcOpus_Decode(OpusDecInst* instance, const uint8_t* payload, int16_t length, int16_t* samples,
                        int16_t* audio_type);
int VoctaRtcOpus_DecodePlc(OpusDecInst* instance, int32_t frames, int16_t* samples);
// Decodes the copy of the previous frame, if the payload has one.
int VoctaRtcOpus_DecodeFec(OpusDecInst* instance, const uint8_t* payload, int16_t length, int16_t* samples,
                           int16_t* audio_type);

// Returns 1 when the payload holds a copy of the frame before it.
int VoctaRtcOpus_PacketHasFec(const uint8_t* payload, int32_t length);
// The samples that a payload, or the copy in it, stands for at 48 kHz, whatever the decoder's rate; 0 when it
// is damaged.
int VoctaRtcOpus_DurationEst(const OpusDecInst* instance, const uint8_t* payload, int32_t length);
int VoctaRtcOpus_FecDurationEst(const uint8_t* payload, int32_t length);
