#pragma once

#include <cstdint>

// The system's speech codec, 20 ms frames: "OQTA" at 16 kHz and "RYXA" at 32 kHz. An instance is used by one
// thread at a time; instances share nothing. Results are counts or 0, and -1 for a failure.
struct OqtaEncoderInst;
struct OqtaDecoderInst;

// `low_power` trades sound for processor time.
int VoctaRtcOqta_CreateEncoder(OqtaEncoderInst** instance, int16_t sample_rate, int32_t bit_rate,
                               int16_t low_power);
int VoctaRtcOqta_EncoderInit(OqtaEncoderInst* instance, int16_t dtx);
int VoctaRtcOqta_FreeEncoder(OqtaEncoderInst* instance);
// Encodes one frame and returns its bytes; 0: nothing to send. `output` has room for 2 * sample_count bytes.
// The refresh flag tells the frame that is sent after 20 silent ones.
int VoctaRtcOqta_Encode(OqtaEncoderInst* instance, const int16_t* samples, int16_t sample_count,
                        int16_t buffer_size, uint8_t* output, int16_t* dtx_refresh);

int VoctaRtcOqta_CreateDecoder(OqtaDecoderInst** instance, int16_t sample_rate);
int VoctaRtcOqta_DecoderInit(OqtaDecoderInst* instance);
int VoctaRtcOqta_FreeDecoder(OqtaDecoderInst* instance);
// Returns the samples written: one frame, or 0 for a payload that is no frame.
int VoctaRtcOqta_Decode(OqtaDecoderInst* instance, const uint8_t* payload, int16_t length, int16_t* samples,
                        int16_t* speech_type);

int VoctaRtcOqta_Version(char* version, int16_t length);
