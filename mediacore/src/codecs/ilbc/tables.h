#pragma once

#include <cstdint>

namespace ilbc {

// --- High-pass filters: b0, b1, b2, -a1, -a2 in Q12 ---
extern const int16_t VrtcIlbcfix_kHpInCoefs[5];
extern const int16_t VrtcIlbcfix_kHpOutCoefs[5];

// --- Linear prediction; Q15 unless said ---
extern const int16_t VrtcIlbcfix_kLpcWin[240];
extern const int16_t VrtcIlbcfix_kLpcAsymWin[240];
extern const int32_t VrtcIlbcfix_kLpcLagWin[11];  // Q31
extern const int16_t VrtcIlbcfix_kLpcChirpSyntDenum[11];
extern const int16_t VrtcIlbcfix_kLpcChirpWeightDenum[11];

extern const int16_t VrtcIlbcfix_kLsfCb[1088];  // Q13, split after split
extern const int16_t VrtcIlbcfix_kLsfDimCb[3];
extern const int16_t VrtcIlbcfix_kLsfSizeCb[3];
extern const int16_t VrtcIlbcfix_kLsfMean[10];  // Q13
extern const int16_t VrtcIlbcfix_kLspMean[10];
extern const int16_t VrtcIlbcfix_kLsfWeight20ms[4];  // Q14, of the older vector
extern const int16_t VrtcIlbcfix_kLsfWeight30ms[6];

extern const int16_t VrtcIlbcfix_kCos[64];
extern const int16_t VrtcIlbcfix_kCosDerivative[64];   // Q19
extern const int16_t VrtcIlbcfix_kAcosDerivative[64];  // Q12
extern const int16_t VrtcIlbcfix_kCosGrid[61];

// --- The start state ---
extern const int16_t VrtcIlbcfix_kStartSequenceEnrgWin[5];  // Q11
extern const int16_t VrtcIlbcfix_kStateSq3[8];              // Q13
extern const int32_t VrtcIlbcfix_kChooseFrgQuant[64];       // the squares at which the next scale begins
extern const int16_t VrtcIlbcfix_kScale[64];                // Q16; from 27 on Q21
extern const int16_t VrtcIlbcfix_kFrgQuantMod[64];          // Q8; from 37 on Q5, from 59 on Q3

// --- The adaptive codebook ---
extern const int16_t VrtcIlbcfix_kSearchRange[5][3];  // by block and stage
extern const int16_t VrtcIlbcfix_kFilterRange[5];     // by block: before these samples the memory is zero
extern const int16_t VrtcIlbcfix_kCbFiltersRev[8];    // Q12
extern const int16_t VrtcIlbcfix_kAlpha[4];           // Q15
// These are in Q14, and each ends with a value that is never chosen.
extern const int16_t VrtcIlbcfix_kGainSq5[33];
extern const int16_t VrtcIlbcfix_kGainSq4[17];
extern const int16_t VrtcIlbcfix_kGainSq3[9];
extern const int16_t* const VrtcIlbcfix_kGain[3];  // by stage
extern const int16_t VrtcIlbcfix_kGainSq5Sq[32];

// --- Concealment: the share of the pitch, in straight lines over the squared periodicity ---
extern const int16_t VrtcIlbcfix_kPlcPerSqr[6];
extern const int16_t VrtcIlbcfix_kPlcPitchFact[6];
extern const int16_t VrtcIlbcfix_kPlcPfSlope[6];  // Q11

// --- The enhancer ---
extern const int16_t VrtcIlbcfix_kEnhPlocs[8];  // Q2
extern const int16_t VrtcIlbcfix_kEnhWt[3];
extern const int16_t VrtcIlbcfix_kEnhPolyPhaser[4][7];  // Q12; convolved, phase p looks p quarters ahead
extern const int16_t VrtcIlbcfix_kLpFiltCoefs[7];       // Q12

// --- The frame: widths in bits; of two, the first is that of 20 ms ---
extern const int16_t VrtcIlbcfix_kLsfBits[3];
extern const int16_t VrtcIlbcfix_kStartBlockBits[2];
extern const int16_t VrtcIlbcfix_kScaleBits;
extern const int16_t VrtcIlbcfix_kGainBits[3];
extern const int16_t VrtcIlbcfix_kCodebookBits[15];
extern const int16_t VrtcIlbcfix_kClassBits[2][3];

}  // namespace ilbc
