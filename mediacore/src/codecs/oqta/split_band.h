#pragma once

#include <speex/speex_bits.h>

#include <array>
#include <cstdint>
#include <memory>

#include "codecs/oqta/decoder/decoder.h"
#include "codecs/oqta/encoder/encoder.h"
#include "codecs/oqta/sdk.h"
#include "codecs/oqta/signal/qmf.h"

// One frame of the codec: the lower half band as the core codes it, then 32 bits for the upper one, which the
// decoder rebuilds from the core's excitation: a spectrum (index of 4 bits, index of 8 bits) and four gains
// of 5 bits.
namespace oqta {

inline constexpr int kHighBandOrder = 8;
inline constexpr int kMaxCoreBytes = 1250;
inline constexpr int kSideBytes = 4;

struct SplitBandEncoderParameters {
  std::array<int16_t, kHighBandMaxOrder> lpc_Q12{};
  QmfAnalysisMemory analysis;
  int32_t lpc_order = kHighBandOrder;
  int32_t frame_length = 0;     // at the interface's rate
  int32_t band_length = 0;      // half of it
  int32_t subframe_length = 0;  // a quarter of that
};

struct SplitBandDecoderParameters {
  QmfSynthesisMemory low_synthesis;
  QmfSynthesisMemory high_synthesis;
  int32_t lpc_order = kHighBandOrder;
  int32_t frame_length = 0;
  int16_t band_length = 0;  // after a frame: what the core gave
  int32_t subframe_length = 0;
};

std::unique_ptr<EncoderState> spsk_encoder_init(OQTA_SDK_EncControlStruct* control);
// Replaces the writer's contents by the frame: nothing when the core has nothing to send.
int spsk_encode_process(EncoderState& state, const int16_t* samples, SpeexBits& bits,
                        const OQTA_SDK_EncControlStruct& control, SplitBandEncoderParameters& parameters,
                        int16_t* dtx_refresh);

std::unique_ptr<DecoderState> spsk_decoder_init();
// Writes frame_length samples; conceals the frame when there is no reader, too little in it, or `lost` is
// set.
int spsk_decode_process(DecoderState& state, SpeexBits* bits, int16_t* output,
                        OQTA_SDK_DecControlStruct& control, SplitBandDecoderParameters& parameters,
                        bool lost);

}  // namespace oqta
