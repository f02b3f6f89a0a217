// Encodes 0 to 8 kHz: takes the pitch and the formants out of two half-bands and codes the spectrum of what
// is left.
#pragma once

#include "codecs/isac/float/encoder/masking.h"
#include "codecs/isac/float/encoder/stored_encoding.h"
#include "codecs/isac/float/signal/lattice.h"
#include "codecs/isac/format/frame_clock.h"
#include "common_audio/speech_analysis/speech_analysis.h"

struct IsacLowerBandEncoder : isac::FrameClock {
  IsacBitStream bitStream;
  isac::LowerBandMasking masking;
  isac::LatticeState lowLattice = {};
  isac::LatticeState highLattice = {};
  PreFilterbankState preFilterbank;
  PitchFilterState pitchFilter;
  PitchAnalysisState pitchAnalysis;
  std::array<float, isac::kFrameLength> frameBuffer = {};
  double bottleneck = isac::kMaxRate;
  double snrDb = 0;
  int16_t lastBandwidthIndex = -1;
  IsacStoredEncoding stored;
  isac::LowerBandFilters analysed;  // the last frame's, unquantised: what the tables are trained on
};

void EncoderInitLb(IsacLowerBandEncoder& encoder, int coding_mode, int encoder_rate_khz);

// Takes 160 samples. Returns the length of the packet's stream, 0 while there is none, or a negated error.
int VrtcIsac_EncodeLb(const float* block, IsacLowerBandEncoder& encoder, int coding_mode,
                      int16_t bandwidth_index);
