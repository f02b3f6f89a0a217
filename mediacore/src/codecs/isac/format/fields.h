// The fields of a stream as symbols. What they stand for is worked out by each codec in its own arithmetic.
//
// A lower band is: frame length, bandwidth index, and for each 30 ms pitch gains, pitch lags, LPC shape, LPC
// gains and a spectrum (spectrum.h). An upper band is: jitter bit, bandwidth bit, shape, gains, spectrum.
//
// Writers return 0 or a negated error. Readers return the length so far or a negated error.
#pragma once

#include <array>
#include <span>

#include "codecs/isac/format/range_coder.h"
#include "codecs/isac/format/tables.h"

int VrtcIsac_EncodeFrameLen(int frame_samples, IsacBitStream& stream);
int VrtcIsac_DecodeFrameLen(IsacBitStream& stream, int16_t& frame_samples);
// The index is 0 to 23.
int VrtcIsac_EncodeReceiveBw(int index, IsacBitStream& stream);
int VrtcIsac_DecodeSendBW(IsacBitStream& stream, int16_t& index);

int VrtcIsac_EncodeJitterInfo(int jitter_bit, IsacBitStream& stream);
int VrtcIsac_DecodeJitterInfo(IsacBitStream& stream, int& jitter_bit);
// The bandwidth is 12 or 16 kHz.
int VrtcIsac_EncodeBandwidth(int bandwidth_khz, IsacBitStream& stream);
int VrtcIsac_DecodeBandwidth(IsacBitStream& stream, int& bandwidth_khz);

namespace isac {

// --- Lower band ---

// What an estimator of the link's rate learns of a packet. Times are in samples.
struct Arrival {
  uint16_t sequence_number;
  uint32_t send_time;
  uint32_t arrival_time;
  int32_t bytes;
};

struct Header {
  int16_t frame_samples = 0;
  int16_t bandwidth_index = 0;
};

int WriteHeader(const Header& header, IsacBitStream& stream);
int ReadHeader(IsacBitStream& stream, Header& header);
// A reader of as much of a packet as holds its header.
IsacBitStream Peek(const uint8_t* packet, int length);
// Returns 0 or a negated error.
int16_t PeekBandwidthIndex(const uint8_t* packet, int length, int16_t& index);

using LagSymbols = std::array<int, kPitchSubframes>;
using ShapeSymbols = std::array<int, kShapeCount>;
using GainSymbols = std::array<int, kGainCount>;

// All of a frame but its spectrum.
struct FrameSymbols {
  int pitch_gain = 0;
  LagSymbols lags = {};
  ShapeSymbols shape = {};
  GainSymbols gains = {};
};

// The symbol for three rounded transform coefficients, which it limits.
int PitchGainSymbol(const std::array<int, 3>& indices);
PitchGainsQ12 PitchGainsOf(int symbol);
int AveragePitchGain(const PitchGainsQ12& gains);

// How the four transform coefficients of the lags are quantised: the stronger the pitch, the finer.
struct LagTables {
  int Symbol(int coefficient, int index) const;

  int shift;  // the step is 2^-shift samples
  std::array<int, kPitchSubframes> lower_limit;
  std::array<int, kPitchSubframes> upper_limit;
  uint16_t first_cdf_size;
  std::array<uint16_t, 3> initial_index;    // of the other three
  std::array<const int16_t*, 3> means_q10;  // likewise
  std::array<const uint16_t*, kPitchSubframes> cdfs;
};
extern const LagTables kLagsLo, kLagsMid, kLagsHi;
const LagTables& LagTablesFor(const PitchGainsQ12& gains);

// The quantiser of the shapes or of the gains, after their transform.
struct KltQuantiser {
  int Symbol(int coefficient, int rounded) const;
  // The place in the tables of levels and of code lengths.
  int Level(int coefficient, int symbol) const { return offset[coefficient] + symbol; }

  const uint16_t* quant_min;
  const uint16_t* max_index;
  const uint16_t* offset;
};
inline constexpr KltQuantiser kShapeQuantiser = {VrtcIsac_kQKltQuantMinShape, VrtcIsac_kQKltMaxIndShape,
                                                 VrtcIsac_kQKltOffsetShape};
inline constexpr KltQuantiser kGainQuantiser = {VrtcIsac_kQKltQuantMinGain, VrtcIsac_kQKltMaxIndGain,
                                                VrtcIsac_kQKltOffsetGain};

int WritePitchGain(int symbol, IsacBitStream& stream);
int ReadPitchGain(IsacBitStream& stream, int& symbol);
int WritePitchLags(const LagSymbols& symbols, const LagTables& tables, IsacBitStream& stream);
int ReadPitchLags(IsacBitStream& stream, const LagTables& tables, LagSymbols& symbols);
// Writes the number of the model before the shape. There is only model 0.
int WriteLpcShape(const ShapeSymbols& symbols, IsacBitStream& stream);
int WriteLpcGains(const GainSymbols& symbols, IsacBitStream& stream);
int ReadLpc(IsacBitStream& stream, ShapeSymbols& shape, GainSymbols& gains);

int WriteFrameSymbols(const FrameSymbols& symbols, IsacBitStream& stream);
int ReadFrameSymbols(IsacBitStream& stream, FrameSymbols& symbols);

// --- Upper band ---

// What tells the band that ends at 12 kHz from the one that ends at 16.
struct UpperBandTables {
  int shape_count() const { return vectors * kUpperOrder; }

  int vectors;    // of log-area ratios
  int gain_sets;  // of six gains each
  const int32_t* mean_q17;
  const int16_t* intra_q15;
  const int16_t* inter_q15;
  const int32_t* left_point_q17;
  const int* alphabet;
  const uint16_t* initial_index;
  const uint16_t* const* cdfs;
};
const UpperBandTables& UpperBandTablesFor(int bandwidth_khz);

using UpperShapeSymbols = std::array<int, 4 * kUpperOrder>;  // at 12 kHz the first half
using UpperGainSymbols = std::array<int, kSubframes>;

void WriteUpperShape(const UpperShapeSymbols& symbols, const UpperBandTables& tables, IsacBitStream& stream);
int ReadUpperShape(IsacBitStream& stream, const UpperBandTables& tables, UpperShapeSymbols& symbols);
void WriteUpperGains(const UpperGainSymbols& symbols, IsacBitStream& stream);
int ReadUpperGains(IsacBitStream& stream, UpperGainSymbols& symbols);

}  // namespace isac
