#pragma once

#include <cstdint>

// The core coder: 20 ms frames of one band at 8 to 24 kHz. States are plain memory of the size asked for,
// owned by the caller; one thread at a time uses a state. Results are 0 or a negative error.
namespace oqta {

struct OQTA_SDK_EncControlStruct {
  int32_t API_sampleRate = 0;         // Hz: 8000, 12000, 16000, 24000, 32000, 44100 or 48000
  int32_t maxInternalSampleRate = 0;  // Hz: 8000, 12000, 16000 or 24000
  int32_t packetSize = 0;             // samples at the API's rate, for 20, 40, 60, 80 or 100 ms
  int32_t bitRate = 0;                // bit/s
  int32_t packetLossPercentage = 0;
  int32_t complexity = 0;            // 0, 1 or 2
  int32_t lowComplexityWarping = 0;  // shapes the noise on a warped scale at complexity 0 too
  int32_t useInBandFEC = 0;
  int32_t useDTX = 0;
};

struct OQTA_SDK_DecControlStruct {
  int32_t API_sampleRate = 0;  // Hz, set by the caller
  int32_t frameSize = 0;       // the rest is written by OQTA_SDK_Decode
  int32_t framesPerPacket = 0;
  int32_t moreInternalDecoderFrames = 0;
  int32_t inBandFECOffset = 0;
};

struct OQTA_SDK_TOC_struct {
  int32_t framesInPacket = 0;
  int32_t fs_kHz = 0;
  int32_t inbandLBRR = 0;
  int32_t corrupt = 0;
  int32_t vadFlags[5] = {};
  int32_t sigtypeFlags[5] = {};
};

int OQTA_SDK_Get_Encoder_Size(int32_t* size);
int OQTA_SDK_InitEncoder(void* state, OQTA_SDK_EncControlStruct* control);
int OQTA_SDK_QueryEncoder(const void* state, OQTA_SDK_EncControlStruct* control);
// `bytes` is the room at `output` and becomes the packet's size: 0 while it isn't complete, and in silence
// with DTX. The refresh flag tells the frame that is sent now and then during silence.
int OQTA_SDK_Encode(void* state, const OQTA_SDK_EncControlStruct* control, const int16_t* samples,
                    int sample_count, uint8_t* output, int16_t* bytes, int16_t* dtx_refresh);
// Bytes of the last packet before the redundant copy of an earlier one.
int OQTA_SDK_PrimaryLength(const void* state);
// Keeps the internal rate at `khz`, whatever the bit rate. 0 lets the encoder choose again.
void OQTA_SDK_FixInternalRate(void* state, int khz);

int OQTA_SDK_Get_Decoder_Size(int32_t* size);
int OQTA_SDK_InitDecoder(void* state);
// Decodes the next frame of the payload, or conceals a lost one.
int OQTA_SDK_Decode(void* state, OQTA_SDK_DecControlStruct* control, int lost, const uint8_t* payload,
                    int bytes, int16_t* output, int16_t* sample_count);

// Finds the copy of the packet that came `offset` (1 or 2) packets before this one.
void OQTA_SDK_search_for_LBRR(const uint8_t* payload, int bytes, int offset, uint8_t* lbrr,
                              int16_t* lbrr_bytes);
void OQTA_SDK_get_TOC(const uint8_t* payload, int bytes, OQTA_SDK_TOC_struct* toc);
const char* OQTA_SDK_get_version();

}  // namespace oqta
