#pragma once

#include <cstdint>

// The codec as objects, one for each direction of a stream: 20 ms frames at 16 or 32 kHz. Parameters are set
// by number.
namespace oqta {

struct OQTA_EncoderCreation {
  int32_t mode = 0;      // 0 to 3: from the least work to the best sound
  int32_t bit_rate = 0;  // of the whole frame
  int32_t sample_rate = 0;
  int32_t dtx = 0;
};

struct OQTA_DecoderCreation {
  int32_t ignored = 0;
  int32_t sample_rate = 0;
};

enum class EncoderParameter {
  kApiSampleRate = 1,
  kMaxInternalSampleRate = 2,  // 0: as much as the API's rate allows
  kPacketMs = 3,
  kPacketLossPercentage = 4,
  kInbandFec = 5,
  kDtx = 6,
  kComplexity = 7,
  kBitRate = 8,
  kLowComplexityWarping = 9,
  kFirstFrame = 10,  // taken, but the first frame is coded like any other
  kHighBandOrder = 11,
  kFrameLength = 12,
  kBandLength = 13,
  kSubframeLength = 14,
};

enum class DecoderParameter {
  kApiSampleRate = 1,
  kFramesPerPacket = 2,
  kFirstFrame = 3,  // taken, without effect
  kHighBandOrder = 4,
  kFrameLength = 5,
  kBandLength = 6,
  kSubframeLength = 7,
};

class OQTA_Encoder;
class OQTA_Decoder;

// Returns null when the record makes no sense or memory is short.
OQTA_Encoder* OQTA_Encoder_Init(const OQTA_EncoderCreation& creation);
int OQTA_Encoder_SetPar(OQTA_Encoder* encoder, int type, int32_t value);
int OQTA_Encoder_GetPar(OQTA_Encoder* encoder, int type, int32_t* value);
// Returns the bytes written, at most max_bytes; 0 when nothing is to be sent.
int OQTA_Encoder_Encode(OQTA_Encoder* encoder, const int16_t* samples, uint8_t* output, int max_bytes,
                        int16_t* dtx_refresh);
int OQTA_Encoder_Uninit(OQTA_Encoder* encoder);

OQTA_Decoder* OQTA_Decoder_Init(const OQTA_DecoderCreation& creation);
int OQTA_Decoder_SetPar(OQTA_Decoder* decoder, int type, int32_t value);
int OQTA_Decoder_GetPar(OQTA_Decoder* decoder, int type, int32_t* value);
// Returns -1, and changes nothing, for an empty payload or one that is longer than any frame.
int OQTA_Decoder_Decode(OQTA_Decoder* decoder, int16_t* output, int16_t* sample_count, const uint8_t* payload,
                        int length, int lost);
int OQTA_Decoder_Uninit(OQTA_Decoder* decoder);

}  // namespace oqta
