#include "codecs/isac/float/band_decoders.h"

#include "codecs/isac/float/lower_band_coding.h"
#include "codecs/isac/float/upper_band_coding.h"

using namespace isac;

namespace {

using HalfBand = std::array<float, kBandLength>;

void Scale(BandSignal& signal, double factor) {
  for (double& value : signal) value *= factor;
}

// The post-filter brings back more pitch than was taken, so its output is made weaker. Its memory is of full
// packets: a redundant one passes through at their level.
BandSignal RestorePitch(BandSignal excitation, const PitchGainsQ12& gains_q12, const PitchValues& lags,
                        bool redundant, PitchFilterState& state) {
  if (redundant) Scale(excitation, 1 / kRedundantScaleLb);
  PitchValues gains = GainsFromQ12(gains_q12);
  BandSignal out;
  VrtcIsac_PitchfilterPost(excitation.data(), out.data(), &state, lags.data(), gains.data());
  Scale(out, 1.0f - 0.45f * static_cast<float>(AveragePitchGain(gains_q12)) / 4096);
  if (redundant) Scale(out, kRedundantScaleLb);
  return out;
}

int DecodeFrame(float* out, IsacLowerBandDecoder& decoder, bool redundant) {
  IsacBitStream& stream = decoder.bitStream;
  PitchGainsQ12 gains;
  PitchValues lags;
  LowerBandFilters filters;
  BandSignal re, im;
  int length = VrtcIsac_DecodePitchGain(stream, gains);
  if (length >= 0) length = VrtcIsac_DecodePitchLag(stream, gains, lags);
  if (length >= 0) length = VrtcIsac_DecodeLpcCoef(stream, filters);
  if (length >= 0) length = VrtcIsac_DecodeSpec(stream, AveragePitchGain(gains), Band::kLower, re, im);
  if (length < 0) return length;

  BandSignal low_excitation, high_excitation;
  VrtcIsac_Spec2time(re, im, low_excitation, high_excitation);
  low_excitation = RestorePitch(low_excitation, gains, lags, redundant, decoder.pitchFilter);
  HalfBand low, high;
  VrtcIsac_NormLatticeFilterAr(kLowOrder, decoder.lowLattice, low_excitation, filters.low, low.data());
  VrtcIsac_NormLatticeFilterAr(kHighOrder, decoder.highLattice, high_excitation, filters.high, high.data());
  VrtcIsac_FilterAndCombineFloat(low.data(), high.data(), out, decoder.postFilterbank);
  return length;
}

// Writes 240 samples for each set of gains.
int Synthesise(float* out, IsacUpperBandDecoder& decoder, int bandwidth_khz, bool redundant) {
  const UpperBandTables& tables = UpperBandTablesFor(bandwidth_khz);
  UpperFilters filters;
  BandSignal re, im;
  int length = VrtcIsac_DecodeInterpolLpcUb(decoder.bitStream, tables, filters);
  if (length >= 0) length = VrtcIsac_DecodeSpec(decoder.bitStream, 0, UpperBand(bandwidth_khz), re, im);
  if (length < 0) return length;

  std::array<BandSignal, 2> excitation;
  VrtcIsac_Spec2time(re, im, excitation[0], excitation[1]);
  for (int set = 0; set < tables.gain_sets; ++set) {
    if (redundant) Scale(excitation[set], 1 / kRedundantScaleUb);
    VrtcIsac_NormLatticeFilterAr(kUpperOrder, decoder.lattice, excitation[set], filters[set],
                                 out + set * kBandLength);
  }
  return length;
}

}  // namespace

int VrtcIsac_DecodeLb(float* out, IsacLowerBandDecoder& decoder, int16_t& frame_samples, bool redundant) {
  VrtcIsac_ResetBitstream(decoder.bitStream);
  Header header;
  int length = ReadHeader(decoder.bitStream, header);
  frame_samples = header.frame_samples;
  for (int done = 0; length >= 0 && done < frame_samples; done += kFrameLength) {
    length = DecodeFrame(out + done, decoder, redundant);
  }
  return length;
}

int VrtcIsac_DecodeUb16(float* out, IsacUpperBandDecoder& decoder, bool redundant) {
  return Synthesise(out, decoder, 16, redundant);
}

// The band's spectrum is upside down: its high half is 8 to 12 kHz.
int VrtcIsac_DecodeUb12(float* out, IsacUpperBandDecoder& decoder, bool redundant) {
  constexpr HalfBand kSilence = {};
  HalfBand high;
  const int length = Synthesise(high.data(), decoder, 12, redundant);
  if (length >= 0) VrtcIsac_FilterAndCombineFloat(kSilence.data(), high.data(), out, decoder.postFilterbank);
  return length;
}
