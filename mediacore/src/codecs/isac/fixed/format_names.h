// The shared format under the fixed-point codec's names: views of the same functions and data.
#pragma once

#include "codecs/isac/format/fields.h"
#include "codecs/isac/format/spectrum.h"

using IsacFixBitStream = IsacBitStream;

inline constexpr auto& VrtcIsacfix_EncHistMulti = VrtcIsac_EncHistMulti;
inline constexpr auto& VrtcIsacfix_DecHistBisectMulti = VrtcIsac_DecHistBisectMulti;
inline constexpr auto& VrtcIsacfix_DecHistOneStepMulti = VrtcIsac_DecHistOneStepMulti;
inline constexpr auto& VrtcIsacfix_EncLogisticMulti2 = VrtcIsac_EncLogisticMulti2;
inline constexpr auto& VrtcIsacfix_DecLogisticMulti2 = VrtcIsac_DecLogisticMulti2;
inline constexpr auto& VrtcIsacfix_EncTerminate = VrtcIsac_EncTerminate;
inline constexpr auto& VrtcIsacfix_EncodeFrameLen = VrtcIsac_EncodeFrameLen;
inline constexpr auto& VrtcIsacfix_DecodeFrameLen = VrtcIsac_DecodeFrameLen;
inline constexpr auto& VrtcIsacfix_EncodeReceiveBandwidth = VrtcIsac_EncodeReceiveBw;
inline constexpr auto& VrtcIsacfix_DecodeSendBandwidth = VrtcIsac_DecodeSendBW;

namespace isacfix {

using namespace isac;

inline constexpr auto& kWindowAutocorr = kLpcCorrWindow;
inline constexpr auto& VrtcIsacfix_kT1ShapeQ15 = VrtcIsac_kKltT1Shape;
inline constexpr auto& VrtcIsacfix_kT2ShapeQ15 = VrtcIsac_kKltT2Shape;
inline constexpr auto& VrtcIsacfix_kT1GainQ15 = VrtcIsac_kKltT1Gain;
inline constexpr auto& VrtcIsacfix_kT2GainQ15 = VrtcIsac_kKltT2Gain;
inline constexpr auto& VrtcIsacfix_kMeansShapeQ17 = VrtcIsac_kLpcMeansShape;
inline constexpr auto& VrtcIsacfix_kMeansGainQ8 = VrtcIsac_kLpcMeansGain;
inline constexpr auto& VrtcIsacfix_kLevelsShapeQ10 = VrtcIsac_kQKltLevelsShape;
inline constexpr auto& VrtcIsacfix_kLevelsGainQ17 = VrtcIsac_kQKltLevelsGain;

}  // namespace isacfix
