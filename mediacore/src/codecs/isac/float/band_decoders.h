// Decodes the stream of one band into its samples at 16 kHz. Each decoder returns the length of the stream or
// a negated error; its filters then stay as far as they came.
#pragma once

#include "codecs/isac/float/signal/filters.h"
#include "codecs/isac/float/signal/lattice.h"
#include "codecs/isac/format/range_coder.h"
#include "common_audio/speech_analysis/speech_analysis.h"

struct IsacLowerBandDecoder {
  IsacBitStream bitStream;
  PostFilterbankState postFilterbank;
  PitchFilterState pitchFilter;
  isac::LatticeState lowLattice = {};
  isac::LatticeState highLattice = {};
};

struct IsacUpperBandDecoder {
  IsacBitStream bitStream;
  PostFilterbankState postFilterbank;
  isac::LatticeState lattice = {};
};

// Writes 480 or 960 samples.
int VrtcIsac_DecodeLb(float* out, IsacLowerBandDecoder& decoder, int16_t& frame_samples, bool redundant);
// Write 480. The jitter bit and the bandwidth bit have been read.
int VrtcIsac_DecodeUb16(float* out, IsacUpperBandDecoder& decoder, bool redundant);
int VrtcIsac_DecodeUb12(float* out, IsacUpperBandDecoder& decoder, bool redundant);
