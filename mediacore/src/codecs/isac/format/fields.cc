/*
 * Writes and reads the fields of a packet as entropy-coded symbols, and holds the tables that the
 * fields need. Each writer has a reader that uses the same distribution, and the two must visit
 * the fields in the same order, since nothing in the stream marks where a field begins. Some
 * fields choose the tables of later ones: the pitch gains select the lag tables. Readers return a
 * negated error code on failure and otherwise the length from the decoder.
 */
#include "codecs/isac/format/fields.h"

#include <algorithm>
#include <numeric>

using namespace isac;

// The first coefficient runs from -140 to -20, which makes 121 symbols, within the first_cdf_size
// of 128. It is found by bisection, so the initial indices start with the second coefficient. The
// third has equal limits and thus a single symbol, 0.
const LagTables isac::kLagsLo = {
    .shift = -1,
    .lower_limit = {-140, -9, 0, -4},
    .upper_limit = {-20, 9, 0, 4},
    .first_cdf_size = 128,
    .initial_index = {10, 1, 5},
    .means_q10 = {VrtcIsac_kQMeanLag2Lo, VrtcIsac_kQMeanLag3Lo, VrtcIsac_kQMeanLag4Lo},
    .cdfs = {VrtcIsac_kQPitchLagCdf1Lo, VrtcIsac_kQPitchLagCdf2Lo, VrtcIsac_kQPitchLagCdf3Lo,
             VrtcIsac_kQPitchLagCdf4Lo},
};
const LagTables isac::kLagsMid = {
    .shift = 0,
    .lower_limit = {-280, -17, 0, -9},
    .upper_limit = {-40, 17, 0, 9},
    .first_cdf_size = 256,
    .initial_index = {18, 1, 10},
    .means_q10 = {VrtcIsac_kQMeanLag2Mid, VrtcIsac_kQMeanLag3Mid, VrtcIsac_kQMeanLag4Mid},
    .cdfs = {VrtcIsac_kQPitchLagCdf1Mid, VrtcIsac_kQPitchLagCdf2Mid, VrtcIsac_kQPitchLagCdf3Mid,
             VrtcIsac_kQPitchLagCdf4Mid},
};
// The limits here are not symmetric: the second coefficient has the symbols 0 to 66, and the
// fourth 0 to 33.
const LagTables isac::kLagsHi = {
    .shift = 1,
    .lower_limit = {-552, -34, 0, -16},
    .upper_limit = {-80, 32, 0, 17},
    .first_cdf_size = 512,
    .initial_index = {34, 1, 18},
    .means_q10 = {VrtcIsac_kQMeanLag2Hi, VrtcIsac_kQMeanLag3Hi, VrtcIsac_kQMeanLag4Hi},
    .cdfs = {VrtcIsac_kQPitchLagCdf1Hi, VrtcIsac_kQPitchLagCdf2Hi, VrtcIsac_kQPitchLagCdf3Hi,
             VrtcIsac_kQPitchLagCdf4Hi},
};

namespace {

// A peek looks at no more than this many bytes, however long the packet is.
constexpr int kPeekBytes = 10;

// Two vectors of four ratios describe the frame's shape, and one set holds the gains of its six
// subframes.
constexpr UpperBandTables kUpperBand12 = {
    .vectors = 2,
    .gain_sets = 1,
    .mean_q17 = VrtcIsac_kMeanLarUb12,
    .intra_q15 = VrtcIsac_kIntraVecDecorrMatUb12,
    .inter_q15 = VrtcIsac_kInterVecDecorrMatUb12,
    .left_point_q17 = VrtcIsac_kLpcShapeLeftRecPointUb12,
    .alphabet = VrtcIsac_kLpcShapeNumRecPointUb12,
    .initial_index = VrtcIsac_kLpcShapeEntropySearchUb12,
    .cdfs = VrtcIsac_kLpcShapeCdfMatUb12,
};
// The two sets of gains cover twelve subframes. VrtcIsac_Lar2PolyInterpolUB also takes `gain_sets`
// as the sign of the 16 kHz timing, so the number decides how the vectors are interpolated too.
constexpr UpperBandTables kUpperBand16 = {
    .vectors = 4,
    .gain_sets = 2,
    .mean_q17 = VrtcIsac_kMeanLarUb16,
    .intra_q15 = VrtcIsac_kIintraVecDecorrMatUb16,
    .inter_q15 = VrtcIsac_kInterVecDecorrMatUb16,
    .left_point_q17 = VrtcIsac_kLpcShapeLeftRecPointUb16,
    .alphabet = VrtcIsac_kLpcShapeNumRecPointUb16,
    .initial_index = VrtcIsac_kLpcShapeEntropySearchUb16,
    .cdfs = VrtcIsac_kLpcShapeCdfMatUb16,
};

int WriteSymbol(int symbol, const uint16_t* cdf, IsacBitStream& stream) {
  return VrtcIsac_EncHistMulti(stream, {&symbol, 1}, &cdf);
}

// The search starts at `initial_index`, so each distribution needs the index that goes with it.
int ReadSymbol(IsacBitStream& stream, const uint16_t* cdf, uint16_t initial_index, int& symbol) {
  return VrtcIsac_DecHistOneStepMulti({&symbol, 1}, stream, &cdf, &initial_index);
}

// Needs the size of the distribution instead of a starting point.
int BisectSymbol(IsacBitStream& stream, const uint16_t* cdf, uint16_t size, int& symbol) {
  return VrtcIsac_DecHistBisectMulti({&symbol, 1}, stream, &cdf, &size);
}

// Replaces whatever error the decoder gave with the one that names the field; a length passes
// through unchanged.
int LengthOr(Error error, int length) { return length < 0 ? -error : length; }

int Sum(const PitchGainsQ12& gains) { return std::accumulate(gains.begin(), gains.end(), 0); }

}  // namespace

// The symbol is the number of frames: 480 samples give 1 and 960 give 2. Symbol 0 is never
// written, and the reader rejects it.
int VrtcIsac_EncodeFrameLen(int frame_samples, IsacBitStream& stream) {
  if (frame_samples != kFrameLength && frame_samples != kLongFrameLength) return -kDisallowedFrameLength;
  return WriteSymbol(frame_samples / kFrameLength, kFrameLenCdf, stream);
}

int VrtcIsac_DecodeFrameLen(IsacBitStream& stream, int16_t& frame_samples) {
  int frames = 0;
  const int length = ReadSymbol(stream, kFrameLenCdf, kFrameLenInitIndex, frames);
  if (length < 0) return -kBadFrameLength;
  if (frames == 0) return -kBadFrameLengthSymbol;
  frame_samples = static_cast<int16_t>(frames * kFrameLength);
  return length;
}

int VrtcIsac_EncodeReceiveBw(int index, IsacBitStream& stream) {
  if (index < 0 || index >= kBandwidthIndices) return -kBandwidthIndexOutOfRange;
  return WriteSymbol(index, kBwCdf, stream);
}

int VrtcIsac_DecodeSendBW(IsacBitStream& stream, int16_t& index) {
  int symbol = 0;
  const int length = ReadSymbol(stream, kBwCdf, kBwInitIndex, symbol);
  if (length < 0) return -kBadBandwidthIndex;
  index = static_cast<int16_t>(symbol);
  return length;
}

// A value other than 0 or 1 gives a plain -1, not a negated Error.
int VrtcIsac_EncodeJitterInfo(int jitter_bit, IsacBitStream& stream) {
  return jitter_bit == 0 || jitter_bit == 1 ? WriteSymbol(jitter_bit, kOneBitCdf, stream) : -1;
}

int VrtcIsac_DecodeJitterInfo(IsacBitStream& stream, int& jitter_bit) {
  return LengthOr(kBadUpperBandBit, ReadSymbol(stream, kOneBitCdf, 1, jitter_bit));
}

int VrtcIsac_EncodeBandwidth(int bandwidth_khz, IsacBitStream& stream) {
  if (bandwidth_khz != 12 && bandwidth_khz != 16) return -kDisallowedBandwidth;
  return WriteSymbol(bandwidth_khz == 16, kOneBitCdf, stream);
}

int VrtcIsac_DecodeBandwidth(IsacBitStream& stream, int& bandwidth_khz) {
  int bit = 0;
  const int length = ReadSymbol(stream, kOneBitCdf, 1, bit);
  if (length < 0) return -kBadUpperBandBit;
  // The symbol is checked before it is used, so `bandwidth_khz` is set to 12 or 16 or not at all.
  if (bit > 1) return -kBadBandwidthSymbol;
  bandwidth_khz = bit == 0 ? 12 : 16;
  return length;
}

namespace isac {

// Resets the stream, so it must come before any other field; whatever was written earlier is lost.
// The reset happens even when the frame length is then refused.
int WriteHeader(const Header& header, IsacBitStream& stream) {
  VrtcIsac_ResetBitstream(stream);
  const int status = VrtcIsac_EncodeFrameLen(header.frame_samples, stream);
  return status < 0 ? status : VrtcIsac_EncodeReceiveBw(header.bandwidth_index, stream);
}

// `frame_samples` may already be set when the bandwidth index fails, so the header counts only if
// the result is not negative.
int ReadHeader(IsacBitStream& stream, Header& header) {
  const int length = VrtcIsac_DecodeFrameLen(stream, header.frame_samples);
  return length < 0 ? length : VrtcIsac_DecodeSendBW(stream, header.bandwidth_index);
}

// Makes a stream of its own, so looking ahead does not move the position of one that is being
// decoded. A negative length counts as empty.
IsacBitStream Peek(const uint8_t* packet, int length) {
  return IsacBitStream({packet, static_cast<size_t>(std::clamp(length, 0, kPeekBytes))});
}

// `index` changes only on success.
int16_t PeekBandwidthIndex(const uint8_t* packet, int length, int16_t& index) {
  IsacBitStream stream = Peek(packet, length);
  Header header;
  if (const int status = ReadHeader(stream, header); status < 0) return static_cast<int16_t>(status);
  index = header.bandwidth_index;
  return 0;
}

// Packs three indices into one symbol. Each is limited to its range, counted from the lowest value
// and weighted by its multiplier, so an index outside the range takes the nearest limit instead of
// running into another combination.
int PitchGainSymbol(const std::array<int, 3>& indices) {
  int symbol = 0;
  for (size_t c = 0; c < indices.size(); ++c) {
    const int lowest = VrtcIsac_kIndexLowerLimitGain[c];
    symbol += VrtcIsac_kIndexMultsGain[c] *
              (std::clamp(indices[c], lowest, VrtcIsac_kIndexUpperLimitGain[c]) - lowest);
  }
  return symbol;
}

// The symbol indexes the four tables directly, without a check, so it must come from
// PitchGainSymbol or from the decoder.
PitchGainsQ12 PitchGainsOf(int symbol) {
  return {VrtcIsac_kQMeanGain1Q12[symbol], VrtcIsac_kQMeanGain2Q12[symbol], VrtcIsac_kQMeanGain3Q12[symbol],
          VrtcIsac_kQMeanGain4Q12[symbol]};
}

int AveragePitchGain(const PitchGainsQ12& gains) { return Sum(gains) >> 2; }

// Counts from the lower limit, since symbols start at 0. In kLagsLo the second coefficient has
// limits -9 and 9: index 3 becomes 12, and -12 is limited to -9 and becomes 0.
int LagTables::Symbol(int coefficient, int index) const {
  return std::clamp(index, lower_limit[coefficient], upper_limit[coefficient]) - lower_limit[coefficient];
}

// Compares the sum of four Q12 gains, which saves a division. The upper threshold is a mean of
// 0.4: 6556 / 4 / 4096. A sum of exactly 3280 already takes kLagsMid.
const LagTables& LagTablesFor(const PitchGainsQ12& gains) {
  const int sum = Sum(gains);
  if (sum < 3280) return kLagsLo;  // a mean of 0.2
  return sum < 6556 ? kLagsMid : kLagsHi;
}

// `quant_min` is added as an offset to bring the lowest value to 0; what still falls outside is
// limited to the ends.
int KltQuantiser::Symbol(int coefficient, int rounded) const {
  return std::clamp<int>(rounded + quant_min[coefficient], 0, max_index[coefficient]);
}

int WritePitchGain(int symbol, IsacBitStream& stream) {
  return WriteSymbol(symbol, VrtcIsac_kQPitchGainCdf, stream);
}

int ReadPitchGain(IsacBitStream& stream, int& symbol) {
  return LengthOr(kBadPitchGain, BisectSymbol(stream, VrtcIsac_kQPitchGainCdf, kPitchGainCdfSize, symbol));
}

int WritePitchLags(const LagSymbols& symbols, const LagTables& tables, IsacBitStream& stream) {
  return VrtcIsac_EncHistMulti(stream, symbols, tables.cdfs.data());
}

int ReadPitchLags(IsacBitStream& stream, const LagTables& tables, LagSymbols& symbols) {
  // The first lag is read by bisection and the other three by stepping, so the second call starts
  // at cdfs[1] while `initial_index` starts at its first entry.
  if (BisectSymbol(stream, tables.cdfs[0], tables.first_cdf_size, symbols[0]) < 0) return -kBadPitchLag;
  return LengthOr(kBadPitchLag, VrtcIsac_DecHistOneStepMulti(std::span(symbols).subspan(1), stream,
                                                             &tables.cdfs[1], tables.initial_index.data()));
}

int WriteLpcShape(const ShapeSymbols& symbols, IsacBitStream& stream) {
  // The model symbol is always 0 here, and ReadLpc refuses any other, but it takes its place in
  // the stream and cannot be left out.
  WriteSymbol(0, VrtcIsac_kQKltModelCdfPtr[0], stream);
  return VrtcIsac_EncHistMulti(stream, symbols, VrtcIsac_kQKltCdfPtrShape);
}

int WriteLpcGains(const GainSymbols& symbols, IsacBitStream& stream) {
  return VrtcIsac_EncHistMulti(stream, symbols, VrtcIsac_kQKltCdfPtrGain);
}

int ReadLpc(IsacBitStream& stream, ShapeSymbols& shape, GainSymbols& gains) {
  int model = 0;
  // The order of the conditions is the order of the fields: the shape is not read until the model
  // has proved to be 0.
  if (ReadSymbol(stream, VrtcIsac_kQKltModelCdfPtr[0], kKltModelInitIndex, model) < 0 || model != 0 ||
      VrtcIsac_DecHistOneStepMulti(shape, stream, VrtcIsac_kQKltCdfPtrShape, VrtcIsac_kQKltInitIndexShape) <
          0) {
    return -kBadLpc;
  }
  return LengthOr(kBadLpc, VrtcIsac_DecHistOneStepMulti(gains, stream, VrtcIsac_kQKltCdfPtrGain,
                                                        VrtcIsac_kQKltInitIndexGain));
}

int WriteFrameSymbols(const FrameSymbols& symbols, IsacBitStream& stream) {
  WritePitchGain(symbols.pitch_gain, stream);
  // The tables follow from the quantised gains, not the measured ones, because the reader knows no
  // others. With other gains it could pick different tables and misread the lags and what comes
  // after them.
  WritePitchLags(symbols.lags, LagTablesFor(PitchGainsOf(symbols.pitch_gain)), stream);
  WriteLpcShape(symbols.shape, stream);
  return WriteLpcGains(symbols.gains, stream);  // a stream that is full stays so
}

// The pitch gain must be read first, as it selects the lag tables. The first failure ends the
// reading and leaves the later symbols untouched.
int ReadFrameSymbols(IsacBitStream& stream, FrameSymbols& symbols) {
  int length = ReadPitchGain(stream, symbols.pitch_gain);
  if (length >= 0)
    length = ReadPitchLags(stream, LagTablesFor(PitchGainsOf(symbols.pitch_gain)), symbols.lags);
  return length < 0 ? length : ReadLpc(stream, symbols.shape, symbols.gains);
}

// Any value other than 12 gets the 16 kHz tables.
const UpperBandTables& UpperBandTablesFor(int bandwidth_khz) {
  return bandwidth_khz == 12 ? kUpperBand12 : kUpperBand16;
}

void WriteUpperShape(const UpperShapeSymbols& symbols, const UpperBandTables& tables, IsacBitStream& stream) {
  VrtcIsac_EncHistMulti(stream, std::span(symbols).first(tables.shape_count()), tables.cdfs);
}

// Fills just the symbols that this bandwidth uses. At 12 kHz the rest of the array keeps its old
// contents, so loops over it must stop at shape_count().
int ReadUpperShape(IsacBitStream& stream, const UpperBandTables& tables, UpperShapeSymbols& symbols) {
  return LengthOr(kBadLpc, VrtcIsac_DecHistOneStepMulti(std::span(symbols).first(tables.shape_count()),
                                                        stream, tables.cdfs, tables.initial_index));
}

void WriteUpperGains(const UpperGainSymbols& symbols, IsacBitStream& stream) {
  VrtcIsac_EncHistMulti(stream, symbols, VrtcIsac_kLpcGainCdfMat);
}

// Reads one set for six subframes; at 16 kHz the caller calls it twice.
int ReadUpperGains(IsacBitStream& stream, UpperGainSymbols& symbols) {
  return LengthOr(kBadLpc, VrtcIsac_DecHistOneStepMulti(symbols, stream, VrtcIsac_kLpcGainCdfMat,
                                                        VrtcIsac_kLpcGainEntropySearch));
}

}  // namespace isac
