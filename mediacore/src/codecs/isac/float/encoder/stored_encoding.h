// What the encoders keep of their last packet, and a second stream from it without a new analysis. The
// functions return the terminated stream's length or a negated error.
#pragma once

#include "codecs/isac/float/lower_band_coding.h"
#include "codecs/isac/float/upper_band_coding.h"

struct IsacStoredEncoding {
  struct Slot {
    isac::FrameSymbols symbols;
    isac::GainValues gains = {};  // before quantisation, and in scale with the spectrum
    isac::Spectrum spectrum;
  };

  int16_t frameSamples = 0;  // 0 before the first packet
  int startSlot = 0;         // the last one written
  std::array<Slot, 2> slots;
};

struct IsacStoredEncodingUb {
  isac::UpperShapeSymbols shape = {};
  std::array<isac::UpperGains, 2> gains = {};  // quantised
  std::array<isac::UpperGainSymbols, 2> gainSymbols = {};
  IsacBitStream beforeSpectrum;
  isac::Spectrum spectrum;
  int bandwidthKHz = 0;  // for which all this holds; 0 before the first frame
};

// A scale between 0 and 1 makes the signal weaker against the quantiser's step; any other leaves it.
int VrtcIsac_EncodeStoredDataLb(const IsacStoredEncoding& stored, IsacBitStream& stream, int bandwidth_index,
                                float scale);
// A redundant layer has half the spectrum under the same gains, since its decoder doubles the spectrum.
int VrtcIsac_EncodeStoredDataUb(const IsacStoredEncodingUb& stored, IsacBitStream& stream, int jitter_bit,
                                float scale, int bandwidth_khz, bool redundant);
// Writes the layer as it was sent, with half its spectrum.
int VrtcIsac_GetRedPayloadUb(const IsacStoredEncodingUb& stored, IsacBitStream& stream, int bandwidth_khz);
