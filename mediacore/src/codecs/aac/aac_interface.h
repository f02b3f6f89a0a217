// AAC. An instance is used by one thread at a time. Results are counts or 0, and -1 for a failure.
#pragma once

#include <cstdint>

struct AacEncInst;
struct AacDecInst;

enum VoctaRtcFDKAAC_ObjectType : int32_t { kAacLowComplexity = 2, kAacHighEfficiency = 5 };

// In ADTS a frame begins with a header, whose first two bytes are 0xFF 0xF1. Without one it's raw.
inline constexpr int VoctaRtcFDKAAC_kHeaderBytes = 7;
// Samples of each channel in a frame; with high efficiency they are twice as many.
inline constexpr int VoctaRtcFDKAAC_kFrameSamples = 1024;

// The library has no text for its version, so this writes nothing.
inline int VoctaRtcFDKAAC_Version(char* text, int16_t size) { return 0; }

int VoctaRtcFDKAAC_CreateEncoder(AacEncInst** instance, int32_t bit_rate);
int VoctaRtcFDKAAC_EncoderInit(AacEncInst* instance, int32_t object_type, int32_t sample_rate,
                               int16_t channels, bool adts);
int VoctaRtcFDKAAC_FreeEncoder(AacEncInst* instance);
// `count` is how many samples one frame has, those of all channels together. Returns the payload's bytes, 0
// while the encoder still gathers samples.
int VoctaRtcFDKAAC_Encode(AacEncInst* instance, const int16_t* samples, int16_t count, int16_t capacity,
                          uint8_t* payload);

int VoctaRtcFDKAAC_CreateDecoder(AacDecInst** instance, bool adts);
// All streams are played with this many channels.
int VoctaRtcFDKAAC_DecoderInit(AacDecInst* instance, int16_t channels);
int VoctaRtcFDKAAC_FreeDecoder(AacDecInst* instance);
// Returns the samples of each channel; `capacity` is the room for all. What can't be decoded is concealed.
int VoctaRtcFDKAAC_Decode(AacDecInst* instance, const uint8_t* payload, int32_t length, int32_t capacity,
                          int16_t* samples, int16_t* speech_type);
// Returns the sampling rate of what was decoded last.
int VoctaRtcFDKAAC_SampleRate(const AacDecInst* instance);
// Returns by how many samples the decoder delays the sound.
int VoctaRtcFDKAAC_DecoderDelay(const AacDecInst* instance);
