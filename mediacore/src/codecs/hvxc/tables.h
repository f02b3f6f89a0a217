// The codebooks. Gains are in the scale of 16-bit samples.
#pragma once

#include "codecs/hvxc/dimensions.h"

namespace hvxc {

constexpr int kLspSplit = kOrder / 2;

// Each vector serves with both signs.
struct LspSecondStage {
  float lower[64][kLspSplit];
  float upper[16][kLspSplit];
};

extern const float lsp_tbl[32][kOrder];
extern const LspSecondStage d_tbl;   // added to the first stage
extern const LspSecondStage pd_tbl;  // added to the prediction from the frame before
extern const float cbLsp[256][kOrder];

// An envelope is the sum of one shape of each book, times a gain.
struct EnvelopeBook {
  float gains[32];
  float shapes[2][16][kEnvelopePoints];
};
extern const EnvelopeBook cba_lpc;

// Corrections of the harmonics 1-2, 3-6, 7-10 and 11-14.
struct HarmonicBooks {
  float first[128][2];
  float second[1024][4];
  float third[512][4];
  float fourth[64][4];
};
extern const HarmonicBooks cb4k;

// Calls visit(stage, first harmonic, book) for each.
void ForEachHarmonicBook(auto&& visit) {
  visit(0, 1, cb4k.first);
  visit(1, 3, cb4k.second);
  visit(2, 7, cb4k.third);
  visit(3, 11, cb4k.fourth);
}

// The excitation of unvoiced frames.
template <int kGains, int kShapes, int kSamples>
struct NoiseBook {
  static constexpr int kLength = kSamples;
  static constexpr int kSubframes = kFrameLength / kSamples;
  float gains[kGains];
  float shapes[kShapes][kSamples];
};
using BaseNoiseBook = NoiseBook<16, 64, 80>;
using EnhancementNoiseBook = NoiseBook<8, 32, 40>;
extern const BaseNoiseBook cb;
extern const EnhancementNoiseBook cbL1;

}  // namespace hvxc
