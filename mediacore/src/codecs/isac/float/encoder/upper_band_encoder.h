// Encodes 8 to 16 kHz, or 8 to 12, in frames of 30 ms. The band comes at 16 kHz with its spectrum upside
// down.
#pragma once

#include "codecs/isac/float/encoder/masking.h"
#include "codecs/isac/float/encoder/stored_encoding.h"
#include "codecs/isac/float/signal/lattice.h"
#include "common_audio/speech_analysis/speech_analysis.h"

struct IsacUpperBandEncoder {
  // The whole band isn't split, so it waits for as long as a split delays the lower band.
  static constexpr int kLag = 2 * isac::kLookahead;

  IsacBitStream bitStream;
  isac::UpperBandMasking masking;
  isac::LatticeState lattice = {};
  PreFilterbankState preFilterbank;
  std::array<float, isac::kFrameLength + kLag> frameBuffer = {};
  int gatheredSamples = 0;
  double bottleneck = isac::kMaxRate;
  int maxPayloadBytes = 400;  // of the whole packet
  int bytesUsed = 0;          // by the lower band and the layer's own bytes
  isac::Polynomial lastLpcVector = {1};
  IsacStoredEncodingUb stored;
  // What was found for the last frame, unquantised: the tables are trained on it.
  isac::UpperPolynomials analysedVectors = {};
  std::array<isac::UpperGains, 2> analysedGains = {};
};

void EncoderInitUb(IsacUpperBandEncoder& encoder, int bandwidth_khz);
// To be called after a time without an upper band, so that its frames end with those of the lower band.
void ResumeUb(IsacUpperBandEncoder& encoder, int bandwidth_khz, int lower_band_gathered);

// Take 160 samples. Return the length of the stream, 0 while there is none, or a negated error.
int VrtcIsac_EncodeUb16(const float* block, IsacUpperBandEncoder& encoder, int jitter_bit);
int VrtcIsac_EncodeUb12(const float* block, IsacUpperBandEncoder& encoder, int jitter_bit);
