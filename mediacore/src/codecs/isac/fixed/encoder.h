// Takes the pitch and the formants out of two half-bands and codes the spectrum of what is left.
#pragma once

#include "codecs/isac/fixed/arithmetic.h"
#include "codecs/isac/fixed/bandwidth_estimator.h"
#include "codecs/isac/fixed/rate_model.h"
#include "codecs/isac/fixed/signal/lattice.h"
#include "codecs/isac/fixed/signal/masking.h"
#include "codecs/isac/fixed/signal/pitch_estimator.h"
#include "codecs/isac/format/frame_clock.h"

namespace isacfix {

struct CodedFrame {
  FrameSymbols symbols;
  GainsQ17 gains = {};  // before quantisation, and in scale with the spectrum
  Spectrum spectrum;
};

// The last packet, to be coded again without a new analysis.
struct IsacFixSavedEncoderData {
  int start_index = 0;       // of its last frame
  int16_t frame_length = 0;  // 0 before the first packet
  std::array<CodedFrame, 2> frames;
  int min_bytes = 0;
};

struct IsacFixEncoderState : FrameClock {
  // Works out the clock's limits from the two maxima below.
  void UpdateLimits();

  IsacBitStream stream;
  MaskingAnalysis masking;
  AnalysisLatticeState low_lattice = {};
  AnalysisLatticeState high_lattice = {};
  PreFilterbank filterbank;
  IsacFixPitchFilterState pitch_filter;
  PitchAnalysis pitch_analysis;
  IsacFixRateModel rate_model;
  std::array<int16_t, kFrameLength> input = {};
  int16_t bottleneck = kMaxRate;
  int16_t max_delay_ms = 10;
  int16_t snr_q10 = 0;
  int16_t padding_seed = kFirstSeed;
  int max_payload_bytes = 400;
  int max_bytes_per_30_ms = 200;
  IsacFixSavedEncoderData* saved = nullptr;  // the instance's, if it has one
};

// Both functions return the length of the payload in the stream, or a negated error.

// Takes 160 samples. Returns 0 until a packet is complete.
int EncodeBlock(const int16_t* block, IsacFixEncoderState& encoder, IsacFixBandwidthEstimator& estimator,
                int coding_mode);

// A scale between 0 and 1 makes the signal weaker against the quantiser's step; any other leaves it.
int VrtcIsacfix_EncodeStoredData(const IsacFixSavedEncoderData& saved, int16_t bandwidth_index, float scale,
                                 IsacBitStream& stream);

}  // namespace isacfix
