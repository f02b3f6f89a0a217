#include "codecs/isac/fixed/decoder.h"

#include "codecs/isac/fixed/lpc_coding.h"
#include "codecs/isac/fixed/parameter_coding.h"
#include "codecs/isac/fixed/signal/transform.h"

namespace isacfix {
namespace {

using spl::Sat16;

int ReadFrame(IsacBitStream& stream, FrameParts& frame) {
  int length = VrtcIsacfix_DecodePitchGain(stream, frame.pitch);
  if (length >= 0) length = VrtcIsacfix_DecodePitchLag(stream, frame.pitch);
  if (length >= 0) length = VrtcIsacfix_DecodeLpc(stream, frame.filters);
  if (length < 0) return length;
  frame.average_pitch_gain = static_cast<int16_t>(AveragePitchGain(frame.pitch.gains));
  Spectrum spectrum;
  length = VrtcIsacfix_DecodeSpec(stream, spectrum, frame.average_pitch_gain);
  if (length < 0) return length;

  WideHalfBand low_q16, high_q16;
  VoctaRtcIsacfix_Spec2Time(spectrum, low_q16, high_q16);
  for (int k = 0; k < kBandLength; ++k) {
    frame.low[k] = Sat16(AddSat32(low_q16[k], 64) >> 7);
    frame.high[k] = spl::Sat32(int64_t{high_q16[k]} << 9);
  }
  return length;
}

// Returns the low band as the pitch post-filter left it.
HalfBand Synthesise(const FrameParts& frame, IsacFixDecoderState& decoder, int16_t* out) {
  HalfBand with_pitch;
  VrtcIsacfix_PitchFilter(frame.low.data(), with_pitch.data(), decoder.pitch_filter, frame.pitch,
                          kPostFilter);
  // The post-filter brings back more pitch than was taken.
  const int32_t weakening_q13 = (262144 - 29 * frame.average_pitch_gain) >> 5;
  WideHalfBand low_q25;
  for (int k = 0; k < kBandLength; ++k) low_q25[k] = with_pitch[k] * weakening_q13 * 8;

  const HalfBand low = VrtcIsacfix_NormLatticeFilterAr(kLow, decoder.low_lattice, low_q25, frame.filters);
  const HalfBand high =
      VrtcIsacfix_NormLatticeFilterAr(kHigh, decoder.high_lattice, frame.high, frame.filters);
  HalfBand sum, difference;
  for (int k = 0; k < kBandLength; ++k) {
    sum[k] = Sat16(low[k] + high[k] + 1);
    difference[k] = Sat16(low[k] - high[k]);
  }
  VrtcIsacfix_FilterAndCombine1(sum, difference, out, decoder.filterbank);
  return with_pitch;
}

}  // namespace

int DecodeStream(IsacBitStream& stream, IsacFixDecoderState& decoder, int16_t* out, int16_t& count) {
  Header header;
  int length = ReadHeader(stream, header);
  count = header.frame_samples;
  for (int done = 0; length >= 0 && done < count; done += kFrameLength) {
    FrameParts frame;
    length = ReadFrame(stream, frame);
    if (length < 0) break;
    decoder.concealment.Recover(frame);
    const HalfBand with_pitch = Synthesise(frame, decoder, out + done);
    if (done + kFrameLength == count) decoder.concealment.Remember(frame, with_pitch);
  }
  return length;
}

void VrtcIsacfix_DecodePlcImpl(IsacFixDecoderState& decoder, int16_t* out) {
  if (decoder.concealment.has_heard_a_frame()) {
    Synthesise(decoder.concealment.Conceal(), decoder, out);
  } else {
    std::fill_n(out, kFrameLength, int16_t{0});
  }
}

}  // namespace isacfix
