// The tables of both codecs, all in integers; the floating-point codec divides them. `make tables` writes
// those that are only declared here. Other tables are another format.
#pragma once

#include <cstdint>

#include "codecs/isac/format/constants.h"

namespace isac {

// --- The head of a stream ---

inline constexpr uint16_t kFrameLenCdf[] = {0, 21845, 43690, 65535};
inline constexpr uint16_t kFrameLenInitIndex = 1;
extern const uint16_t kBwCdf[kBandwidthIndices + 1];
inline constexpr uint16_t kBwInitIndex = 7;
inline constexpr uint16_t kOneBitCdf[] = {0, 32768, 65535};

// --- Pitch ---

// The transform of the four gains and of the four lags, in Q12.
inline constexpr int16_t VrtcIsacfix_kTransform[4][4] = {{-2048, -2048, -2048, -2048},
                                                         {2748, 916, -916, -2748},
                                                         {2048, -2048, -2048, 2048},
                                                         {916, -2748, 2748, -916}};

inline constexpr int VrtcIsac_kIndexLowerLimitGain[] = {-7, -2, -1};
inline constexpr int VrtcIsac_kIndexUpperLimitGain[] = {0, 3, 1};
inline constexpr int VrtcIsac_kIndexMultsGain[] = {18, 3, 1};
inline constexpr int kPitchGainSymbols = 144;
inline constexpr uint16_t kPitchGainCdfSize = 256;
extern const uint16_t VrtcIsac_kQPitchGainCdf[kPitchGainCdfSize];
extern const int16_t VrtcIsac_kQMeanGain1Q12[kPitchGainSymbols], VrtcIsac_kQMeanGain2Q12[kPitchGainSymbols],
    VrtcIsac_kQMeanGain3Q12[kPitchGainSymbols], VrtcIsac_kQMeanGain4Q12[kPitchGainSymbols];

// The names end in Lo, Mid and Hi for weak, middling and strong pitch. The means are in Q10.
extern const uint16_t VrtcIsac_kQPitchLagCdf1Lo[128], VrtcIsac_kQPitchLagCdf2Lo[20],
    VrtcIsac_kQPitchLagCdf3Lo[2], VrtcIsac_kQPitchLagCdf4Lo[10];
extern const uint16_t VrtcIsac_kQPitchLagCdf1Mid[256], VrtcIsac_kQPitchLagCdf2Mid[36],
    VrtcIsac_kQPitchLagCdf3Mid[2], VrtcIsac_kQPitchLagCdf4Mid[20];
extern const uint16_t VrtcIsac_kQPitchLagCdf1Hi[512], VrtcIsac_kQPitchLagCdf2Hi[68],
    VrtcIsac_kQPitchLagCdf3Hi[2], VrtcIsac_kQPitchLagCdf4Hi[35];
extern const int16_t VrtcIsac_kQMeanLag2Lo[19], VrtcIsac_kQMeanLag3Lo[1], VrtcIsac_kQMeanLag4Lo[9];
extern const int16_t VrtcIsac_kQMeanLag2Mid[35], VrtcIsac_kQMeanLag3Mid[1], VrtcIsac_kQMeanLag4Mid[19];
extern const int16_t VrtcIsac_kQMeanLag2Hi[67], VrtcIsac_kQMeanLag3Hi[1], VrtcIsac_kQMeanLag4Hi[34];

// --- The perceptual filters of the lower band ---

extern const int16_t kLpcCorrWindow[kWindowLength];  // Q21; its height sets the bit rate

extern const uint16_t* const VrtcIsac_kQKltModelCdfPtr[1];
inline constexpr uint16_t kKltModelInitIndex = 1;

// These are in Q15. T1 has its eigenvectors in columns and works within a subframe; T2 has them in rows and
// works across.
extern const int16_t VrtcIsac_kKltT1Shape[kShapeOrder * kShapeOrder],
    VrtcIsac_kKltT2Shape[kSubframes * kSubframes];
extern const int16_t VrtcIsac_kKltT1Gain[2 * 2], VrtcIsac_kKltT2Gain[kSubframes * kSubframes];
extern const int32_t VrtcIsac_kLpcMeansShape[kShapeCount];  // Q17
extern const int16_t VrtcIsac_kLpcMeansGain[kGainCount];    // Q8

// A coefficient's symbol is its rounded value plus QuantMin, at most MaxInd. Its levels and code lengths
// begin at its Offset.
inline constexpr int kShapeLevels = 578;
inline constexpr int kGainLevels = 392;
extern const uint16_t VrtcIsac_kQKltQuantMinShape[kShapeCount], VrtcIsac_kQKltMaxIndShape[kShapeCount],
    VrtcIsac_kQKltOffsetShape[kShapeCount], VrtcIsac_kQKltInitIndexShape[kShapeCount];
extern const uint16_t VrtcIsac_kQKltQuantMinGain[kGainCount], VrtcIsac_kQKltMaxIndGain[kGainCount],
    VrtcIsac_kQKltOffsetGain[kGainCount], VrtcIsac_kQKltInitIndexGain[kGainCount];
extern const uint16_t* const VrtcIsac_kQKltCdfPtrShape[kShapeCount];
extern const uint16_t* const VrtcIsac_kQKltCdfPtrGain[kGainCount];
extern const int16_t VrtcIsac_kQKltLevelsShape[kShapeLevels];  // Q10
extern const int32_t VrtcIsac_kQKltLevelsGain[kGainLevels];    // Q17
extern const uint16_t VrtcIsacfix_kCodeLenShapeQ11[kShapeLevels], VrtcIsacfix_kCodeLenGainQ11[kGainLevels];

// --- The model of a spectrum ---

inline constexpr int32_t VrtcIsac_kQArBoundaryLevels[] = {-32768, -31441, -27566, -21458, -13612, -4663,
                                                          4663,   13612,  21458,  27566,  31441,  32767};
inline constexpr uint16_t kArRcInitIndex[kArOrder] = {5, 5, 5, 5, 5, 5};
extern const uint16_t* const VrtcIsac_kQArRcCdfPtr[kArOrder];
extern const int16_t* const VrtcIsac_kQArRcLevelsPtr[kArOrder];  // Q15

// Both tables are in Q10.
inline constexpr int32_t VrtcIsac_kQGain2BoundaryLevels[] = {
    0,    21,   35,   59,    99,    166,   280,    475,    815,       1414,
    2495, 4505, 8397, 16405, 34431, 81359, 240497, 921600, 2147483647};
inline constexpr int32_t VrtcIsac_kQGain2Levels[] = {128,   128,   128,   128,    128,    215,
                                                     364,   709,   1268,  1960,   3405,   6078,
                                                     11286, 17827, 51918, 134498, 487432, 2048000};
inline constexpr uint16_t kGain2InitIndex = 11;
extern const uint16_t* const VrtcIsac_kQGainCdf_ptr[1];

extern const int16_t VrtcIsac_kCos[kArOrder][kEnvelopeLength / 2];  // Q9

// --- The filters of the upper band ---
// Matrices are in Q15, means and the left points of the shapes in Q17. An intra-vector matrix has its
// eigenvectors in rows, the others in columns.

inline constexpr int VrtcIsac_kLpcShapeNumRecPointUb12[] = {13, 15, 19, 27, 19, 24, 32, 48};
inline constexpr int VrtcIsac_kLpcShapeNumRecPointUb16[] = {13, 15, 17, 29, 15, 16, 20, 35,
                                                            20, 20, 27, 54, 25, 27, 33, 70};
extern const int32_t VrtcIsac_kMeanLarUb12[kUpperOrder], VrtcIsac_kMeanLarUb16[kUpperOrder];
extern const int16_t VrtcIsac_kIntraVecDecorrMatUb12[4 * 4], VrtcIsac_kIintraVecDecorrMatUb16[4 * 4];
extern const int16_t VrtcIsac_kInterVecDecorrMatUb12[2 * 2], VrtcIsac_kInterVecDecorrMatUb16[4 * 4];
extern const int32_t VrtcIsac_kLpcShapeLeftRecPointUb12[8], VrtcIsac_kLpcShapeLeftRecPointUb16[16];
extern const uint16_t VrtcIsac_kLpcShapeEntropySearchUb12[8], VrtcIsac_kLpcShapeEntropySearchUb16[16];
extern const uint16_t* const VrtcIsac_kLpcShapeCdfMatUb12[8];
extern const uint16_t* const VrtcIsac_kLpcShapeCdfMatUb16[16];

inline constexpr int VrtcIsac_kNumQCellLpcGain[] = {17, 20, 25, 45, 77, 170};
inline constexpr uint16_t VrtcIsac_kLpcGainEntropySearch[] = {8, 10, 12, 22, 38, 85};
extern const int16_t VrtcIsac_kLpcGainDecorrMat[kSubframes * kSubframes];
extern const uint16_t* const VrtcIsac_kLpcGainCdfMat[kSubframes];

// --- The fixed-point transform, in Q14 ---

extern const int16_t VrtcIsacfix_kCosTab1[kBandLength], VrtcIsacfix_kSinTab1[kBandLength];
extern const int16_t VrtcIsacfix_kCosTab2[kBandLength / 2], VrtcIsacfix_kSinTab2[kBandLength / 2];
extern const int16_t kCosTabFfftQ14[kBandLength];  // a full turn

}  // namespace isac
