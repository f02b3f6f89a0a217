/*
 * Derives a frame's two filter sets from windowed autocorrelations. The spectrum is quantised, and
 * the synthesis filters are built from the indices alone, while the weighting filters come from
 * the unquantised analysis. The record carries past samples and the previous spectra from frame to
 * frame, so frames must come in order.
 */
#include "codecs/ilbc/encoder/lpc_encode.h"

#include "codecs/ilbc/lsf.h"
#include "codecs/ilbc/tables.h"

namespace ilbc {
namespace {

using Correlation = std::array<int32_t, kOrder + 1>;

void VrtcIlbcfix_Window32W32(Correlation& r, const int32_t (&window)[kOrder + 1]) {
  // No autocorrelation exceeds the one at lag 0 in magnitude, so its norm suits all of them.
  const int shift = spl::NormShift32(r[0]);
  for (int k = 0; k <= kOrder; ++k) {
    const auto x = spl::HiLow::Split(spl::WrapShl(r[k], shift));
    const auto y = spl::HiLow::Split(window[k]);
    r[k] = spl::WrapAdd(2 * x.hi * y.hi, ((x.hi * y.low) >> 14) + ((x.low * y.hi) >> 14)) >> shift;
  }
}

void VrtcIlbcfix_BwExpand(Filter& a, const int16_t (&factors)[kOrder + 1]) {
  for (int k = 1; k <= kOrder; ++k) a[k] = static_cast<int16_t>((a[k] * factors[k] + 16384) >> 15);
}

Lsf Analyse(ConstSamples samples, const int16_t (&window)[kMaxFrameLength]) {
  FrameSamples windowed;
  VrtcSpl_ElementwiseVectorMult(windowed.data(), samples.data(), window, kMaxFrameLength, 15);
  Correlation r;
  int scale;
  VrtcSpl_AutoCorrelation(windowed.data(), kMaxFrameLength, kOrder, r.data(), &scale);
  VrtcIlbcfix_Window32W32(r, VrtcIlbcfix_kLpcLagWin);

  Filter a;
  std::array<int16_t, kOrder> reflections;
  // Levinson-Durbin returns 1 only for a stable filter; any other result is replaced, so the
  // conversion below doesn't see an unstable one.
  if (VrtcSpl_LevinsonDurbin(r.data(), a.data(), reflections.data(), kOrder) != 1) a = kUnitFilter;
  VrtcIlbcfix_BwExpand(a, VrtcIlbcfix_kLpcChirpSyntDenum);
  return VrtcIlbcfix_Poly2Lsf(a);
}

LsfSets VrtcIlbcfix_SimpleLpcAnalysis(ConstSamples frame, IlbcEncoderRecord& record) {
  const Samples buffer = record.analysis_buffer;
  std::ranges::copy(frame, buffer.last(frame.size()).begin());
  LsfSets sets{};
  if (record.lsf_sets > 1) sets[0] = Analyse(buffer.first(kMaxFrameLength), VrtcIlbcfix_kLpcWin);
  sets[record.lsf_sets - 1] = Analyse(buffer.last(kMaxFrameLength), VrtcIlbcfix_kLpcAsymWin);
  // Makes room at the end for the next frame, so it must wait until both analyses have read the
  // buffer.
  std::shift_left(buffer.begin(), buffer.end(), Length(frame));
  return sets;
}

EncoderFilters VrtcIlbcfix_SimpleInterpolateLsf(const LsfSets& sets, ConstSamples indices,
                                                IlbcEncoderRecord& record) {
  EncoderFilters filters = {
      .synthesis = VrtcIlbcfix_DecoderInterpolateLsp(record, indices, record.prev_lsf_quantised),
      .weighting = InterpolateFilters(record, sets, record.prev_lsf)};
  // Only the weighting filters are widened here; the synthesis ones must stay as the decoder
  // derives them.
  for (Filter& filter : filters.weighting) VrtcIlbcfix_BwExpand(filter, VrtcIlbcfix_kLpcChirpWeightDenum);
  return filters;
}

}  // namespace

EncoderFilters VrtcIlbcfix_LpcEncode(ConstSamples frame, IlbcEncoderRecord& record,
                                     IlbcFrameParameters& parameters) {
  const LsfSets sets = VrtcIlbcfix_SimpleLpcAnalysis(frame, record);
  VrtcIlbcfix_SimpleLsfQ(std::span(sets).first(record.lsf_sets), parameters.lsf_indices);
  return VrtcIlbcfix_SimpleInterpolateLsf(sets, parameters.lsf_indices, record);
}

}  // namespace ilbc
