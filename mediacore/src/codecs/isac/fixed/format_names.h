// The shared format under the fixed-point codec's names: views of the same functions and data.
#pragma once

#include "codecs/isac/format/fields.h"
#include "codecs/isac/format/logistic_model.h"
#include "codecs/isac/format/spectrum.h"

using IsacFixBitStream = IsacBitStream;

// A constexpr reference is bound at compile time, so nothing is copied, and a change to a shared
// table or function reaches both codecs at once. auto& keeps an array's full type, with its
// length, where plain auto would leave a pointer. A function named on the right must stay without
// overloads, since auto& can't choose among them.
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
// isac:: is spelled out on these lines because the using directive comes only further down, inside
// isacfix.
inline constexpr auto& VrtcIsacfix_EncodeRcCoef = isac::WriteReflections;
inline constexpr auto& VrtcIsacfix_DecodeRcCoef = isac::ReadReflections;
inline constexpr auto& VrtcIsacfix_EncodeGain2 = isac::WriteModelGain;
inline constexpr auto& VrtcIsacfix_DecodeGain2 = isac::ReadModelGain;

namespace isacfix {

using namespace isac;

// --- Pitch ---

inline constexpr auto& VrtcIsacfix_kPitchGainCdf = VrtcIsac_kQPitchGainCdf;
inline constexpr auto& VrtcIsacfix_kCdfTableSizeGain = kPitchGainCdfSize;
// In Q12, 4096 stands for 1, so a mean gain of 0.5 is stored as 2048.
inline constexpr auto& VrtcIsacfix_kPitchGain1 = VrtcIsac_kQMeanGain1Q12;
inline constexpr auto& VrtcIsacfix_kPitchGain2 = VrtcIsac_kQMeanGain2Q12;
inline constexpr auto& VrtcIsacfix_kPitchGain3 = VrtcIsac_kQMeanGain3Q12;
inline constexpr auto& VrtcIsacfix_kPitchGain4 = VrtcIsac_kQMeanGain4Q12;
inline constexpr auto& VrtcIsacfix_kLowerlimiGain = VrtcIsac_kIndexLowerLimitGain;
inline constexpr auto& VrtcIsacfix_kUpperlimitGain = VrtcIsac_kIndexUpperLimitGain;
inline constexpr auto& VrtcIsacfix_kMultsGain = VrtcIsac_kIndexMultsGain;
// The cdfs are a member of one object for each lag range. A constexpr reference can bind to a
// member only while that object has static storage.
inline constexpr auto& VrtcIsacfix_kPitchLagPtrLo = kLagsLo.cdfs;
inline constexpr auto& VrtcIsacfix_kMeanLag2Lo = VrtcIsac_kQMeanLag2Lo;
inline constexpr auto& VrtcIsacfix_kMeanLag4Lo = VrtcIsac_kQMeanLag4Lo;
inline constexpr auto& VrtcIsacfix_kPitchLagPtrMid = kLagsMid.cdfs;
inline constexpr auto& VrtcIsacfix_kMeanLag2Mid = VrtcIsac_kQMeanLag2Mid;
inline constexpr auto& VrtcIsacfix_kMeanLag4Mid = VrtcIsac_kQMeanLag4Mid;
inline constexpr auto& VrtcIsacfix_kPitchLagPtrHi = kLagsHi.cdfs;
inline constexpr auto& VrtcIsacfix_kMeanLag2Hi = VrtcIsac_kQMeanLag2Hi;
inline constexpr auto& VrtcIsacfix_kMeanLag4Hi = VrtcIsac_kQMeanLag4Hi;

// --- The perceptual filters. There is one model, and its coefficients are coded in their own order ---

inline constexpr auto& kWindowAutocorr = kLpcCorrWindow;
// In lpc_coding.cc the forward and the inverse transform read the same matrices, the inverse with
// rows and columns swapped. Changing an entry therefore alters both directions, and with them what
// a packet means.
inline constexpr auto& VrtcIsacfix_kT1ShapeQ15 = VrtcIsac_kKltT1Shape;
inline constexpr auto& VrtcIsacfix_kT2ShapeQ15 = VrtcIsac_kKltT2Shape;
inline constexpr auto& VrtcIsacfix_kT1GainQ15 = VrtcIsac_kKltT1Gain;
inline constexpr auto& VrtcIsacfix_kT2GainQ15 = VrtcIsac_kKltT2Gain;
// The shape means are in the Q17 of the log area ratios, the gain means in the Q8 of natural
// logarithms. The encoder subtracts them before its transform, and the decoder adds them after the
// inverse.
inline constexpr auto& VrtcIsacfix_kMeansShapeQ17 = VrtcIsac_kLpcMeansShape;
inline constexpr auto& VrtcIsacfix_kMeansGainQ8 = VrtcIsac_kLpcMeansGain;
// Shape levels are in Q10 but the transform works in Q17, so the decoder multiplies them by 128: a
// level of 1.5 is 1536 here and becomes 196608. The gain levels enter their transform as they are.
inline constexpr auto& VrtcIsacfix_kLevelsShapeQ10 = VrtcIsac_kQKltLevelsShape;
inline constexpr auto& VrtcIsacfix_kLevelsGainQ17 = VrtcIsac_kQKltLevelsGain;
inline constexpr auto& VrtcIsacfix_kModelCdfPtr = VrtcIsac_kQKltModelCdfPtr;
inline constexpr auto& VrtcIsacfix_kModelInitIndex = kKltModelInitIndex;
inline constexpr auto& VrtcIsacfix_kCdfShapePtr = VrtcIsac_kQKltCdfPtrShape;
inline constexpr auto& VrtcIsacfix_kInitIndexShape = VrtcIsac_kQKltInitIndexShape;
inline constexpr auto& VrtcIsacfix_kOffsetShape = VrtcIsac_kQKltOffsetShape;
inline constexpr auto& VrtcIsacfix_kQuantMinShape = VrtcIsac_kQKltQuantMinShape;
inline constexpr auto& VrtcIsacfix_kMaxIndShape = VrtcIsac_kQKltMaxIndShape;
inline constexpr auto& VrtcIsacfix_kCdfGainPtr = VrtcIsac_kQKltCdfPtrGain;
inline constexpr auto& VrtcIsacfix_kInitIndexGain = VrtcIsac_kQKltInitIndexGain;
inline constexpr auto& VrtcIsacfix_kOffsetGain = VrtcIsac_kQKltOffsetGain;
inline constexpr auto& VrtcIsacfix_kQuantMinGain = VrtcIsac_kQKltQuantMinGain;
inline constexpr auto& VrtcIsacfix_kMaxIndGain = VrtcIsac_kQKltMaxIndGain;

// --- The spectrum ---

inline constexpr auto& VrtcIsacfix_kRcCdfPtr = VrtcIsac_kQArRcCdfPtr;
inline constexpr auto& VrtcIsacfix_kRcLevPtr = VrtcIsac_kQArRcLevelsPtr;
inline constexpr auto& VrtcIsacfix_kRcBound = VrtcIsac_kQArBoundaryLevels;
inline constexpr auto& VrtcIsacfix_kRcInitInd = kArRcInitIndex;
inline constexpr auto& VrtcIsacfix_kGainPtr = VrtcIsac_kQGainCdf_ptr;
inline constexpr auto& VrtcIsacfix_kGain2Lev = VrtcIsac_kQGain2Levels;
inline constexpr auto& VrtcIsacfix_kGain2Bound = VrtcIsac_kQGain2BoundaryLevels;
inline constexpr auto& VrtcIsacfix_kGainInitInd = kGain2InitIndex;
inline constexpr auto& VrtcIsacfix_kCos = VrtcIsac_kCos;
// The short names drop the scale from the name but not from the values: an edge of 0.5 is still
// 16384 in Q15, and a probability of 0.5 is still 32768 in Q16.
inline constexpr auto& kHistEdges = kHistEdgesQ15;
inline constexpr auto& kCdfSlope = kCdfSlopeQ0;
inline constexpr auto& kCdfLogistic = kCdfQ16;
inline constexpr auto& GenerateDitherQ7 = GenerateDitherQ7Lb;

}  // namespace isacfix
