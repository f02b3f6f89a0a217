#include "codecs/isac/fixed/encoder.h"

#include "codecs/isac/fixed/lpc_coding.h"
#include "codecs/isac/fixed/parameter_coding.h"
#include "codecs/isac/fixed/signal/transform.h"

namespace isacfix {
namespace {

// What a spectrum is multiplied by when there is room only for that share of its bytes.
struct Reduction {
  int ratio_q5;
  int16_t scale_q14;
};
constexpr Reduction kReductions[] = {{0, 0},     {6, 348},   {9, 828},   {12, 1408},
                                     {16, 2015}, {19, 3195}, {22, 3500}, {25, 3500}};

int16_t ReductionScale(int room, int spent) {
  int i = std::size(kReductions) - 1;
  while (i > 0 && room * 32 < kReductions[i].ratio_q5 * spent) --i;
  return kReductions[i].scale_q14;
}

int PitchGainOf(const CodedFrame& frame) { return AveragePitchGain(PitchGainsOf(frame.symbols.pitch_gain)); }

void AdaptFrameLength(IsacFixEncoderState& encoder) {
  if (!encoder.enforceFrameSize)
    encoder.nextFrameSamples = VrtcIsacfix_GetNewFrameLength(encoder.bottleneck, encoder.frameSamples);
}

int StartPacket(IsacFixEncoderState& encoder, IsacFixBandwidthEstimator& estimator, bool adaptive) {
  if (adaptive) {
    encoder.bottleneck = VrtcIsacfix_GetUplinkBandwidth(estimator);
    encoder.max_delay_ms = VrtcIsacfix_GetUplinkMaxDelay(estimator);
    if (encoder.frameSamples == kFrameLength) AdaptFrameLength(encoder);
  }
  // The spectrum is coded as for 0.88 of the bottleneck.
  encoder.snr_q10 = VrtcIsacfix_GetSnr((encoder.bottleneck * 901) >> 10, encoder.frameSamples);
  if (encoder.saved != nullptr) encoder.saved->frame_length = encoder.frameSamples;
  return WriteHeader({encoder.frameSamples, VrtcIsacfix_GetDownlinkBwIndexImpl(estimator)}, encoder.stream);
}

// Codes the spectrum; and, if it is too long, the gains and the spectrum once more, both weaker.
int CodeWithinLimit(CodedFrame& frame, int limit, const IsacBitStream& before_gains, IsacBitStream& stream) {
  const auto code_spectrum = [&] {
    const int status = VrtcIsacfix_EncodeSpec(frame.spectrum, stream, PitchGainOf(frame));
    return status == 0 && 2 * stream.word_index() > limit ? -kPayloadOverLimit : status;
  };
  const int before_spectrum = stream.position;
  const int status = code_spectrum();
  if (status == 0) return 0;

  const int16_t scale_q14 =
      status == -kStreamFull ? 0 : ReductionScale(limit - before_spectrum, stream.position - before_spectrum);
  frame.spectrum.Map([=](int16_t value) { return (value * scale_q14) >> 14; });
  // Without a spectrum the gains stay: the floating-point decoder divides its noise by them.
  if (scale_q14 > 0) {
    for (int32_t& gain : frame.gains) gain = Mul16x32(scale_q14, gain, 14);
  }
  stream = before_gains;
  const int gain_status = VrtcIsacfix_EstCodeLpcGain(frame.gains, stream, frame.symbols);
  return gain_status < 0 ? gain_status : code_spectrum();
}

int CodeFrame(IsacFixEncoderState& encoder, CodedFrame& frame) {
  IsacBitStream& stream = encoder.stream;
  HalfBandAhead low, high, remainder;
  VrtcIsacfix_SplitAndFilter1(encoder.input, low, high, encoder.filterbank);
  Pitch pitch = VrtcIsacfix_PitchAnalysis(low, remainder, encoder.pitch_analysis);
  int status = VrtcIsacfix_EncodePitchGain(pitch, stream, frame.symbols);
  if (status == 0) status = VrtcIsacfix_EncodePitchLag(pitch, stream, frame.symbols);
  if (status < 0) return status;

  Filters filters =
      VrtcIsacfix_GetLpcCoef(remainder, &high[kLookahead], encoder.masking, encoder.snr_q10, pitch.gains);
  frame.gains = filters.gains;
  CodedLpc lpc;
  status = VrtcIsacfix_EncodeLpc(filters, stream, frame.symbols, lpc);
  if (status < 0) return status;

  HalfBand white_low = VrtcIsacfix_NormLatticeFilterMa(kLow, encoder.low_lattice, low.data(), filters);
  VrtcIsacfix_PitchFilter(white_low.data(), white_low.data(), encoder.pitch_filter, pitch, kPreFilter);
  const HalfBand white_high =
      VrtcIsacfix_NormLatticeFilterMa(kHigh, encoder.high_lattice, high.data(), filters);
  frame.spectrum = VoctaRtcIsacfix_Time2Spec(white_low, white_high);
  return CodeWithinLimit(frame, encoder.PayloadLimit(), lpc.before_gains, stream);
}

// Fills the stream as the rate model asks. The first byte of the filler is its count.
int Pad(IsacFixEncoderState& encoder, int length) {
  const int wanted = VrtcIsacfix_GetMinBytes(encoder.rate_model, length, encoder.frameSamples,
                                             encoder.bottleneck, encoder.max_delay_ms);
  const int min_bytes = std::min({wanted, encoder.PacketLimit(), length + kMaxLayerBytes});
  if (encoder.saved != nullptr) encoder.saved->min_bytes = min_bytes;
  if (min_bytes <= length) return length;
  for (int i = length; i < min_bytes; ++i) {
    encoder.padding_seed = NextSeed(encoder.padding_seed);
    encoder.stream.buffer[i] = static_cast<uint8_t>(encoder.padding_seed);
  }
  encoder.stream.buffer[length] = static_cast<uint8_t>(min_bytes - length);
  return min_bytes;
}

}  // namespace

void IsacFixEncoderState::UpdateLimits() {
  limit30 = std::min(max_payload_bytes, max_bytes_per_30_ms);
  limit60 = std::min(max_payload_bytes, 2 * max_bytes_per_30_ms);
}

int EncodeBlock(const int16_t* block, IsacFixEncoderState& encoder, IsacFixBandwidthEstimator& estimator,
                int coding_mode) {
  const bool adaptive = coding_mode == kChannelAdaptive;
  std::copy_n(block, kBlockLength, &encoder.input[encoder.gatheredSamples]);
  if (!encoder.AddBlock()) return 0;
  if (encoder.halfIndex == 0) {
    if (const int status = StartPacket(encoder, estimator, adaptive); status < 0) return status;
  }

  CodedFrame frame;
  const int status = CodeFrame(encoder, frame);
  if (encoder.saved != nullptr) {
    encoder.saved->start_index = encoder.halfIndex;
    encoder.saved->frames[encoder.halfIndex] = frame;
  }
  // A first half that is too long leaves less to the second.
  encoder.halfIndex = encoder.in_first_half() ? 1 : 0;
  if (encoder.halfIndex == 1) return 0;
  if (status < 0) return status;

  if (adaptive && encoder.frameSamples == kLongFrameLength) AdaptFrameLength(encoder);
  const int length = VrtcIsac_EncTerminate(encoder.stream);
  if (adaptive) return Pad(encoder, length);
  VrtcIsacfix_UpdateRateModel(encoder.rate_model, length, encoder.frameSamples, encoder.bottleneck);
  return length;
}

int VrtcIsacfix_EncodeStoredData(const IsacFixSavedEncoderData& saved, int16_t bandwidth_index, float scale,
                                 IsacBitStream& stream) {
  if (bandwidth_index < 0 || bandwidth_index >= kBandwidthIndices) return -kBandwidthIndexOutOfRange;
  if (!IsWholePacket(saved.frame_length, saved.start_index + 1)) return -kDisallowedFrameLength;
  int status = WriteHeader({saved.frame_length, bandwidth_index}, stream);
  for (int i = 0; status == 0 && i <= saved.start_index; ++i) {
    CodedFrame frame = saved.frames[i];
    if (scale > 0 && scale < 1) {
      for (int32_t& gain : frame.gains) gain = static_cast<int32_t>(scale * static_cast<float>(gain));
      frame.symbols.gains = VrtcIsacfix_TranscodeLpcCoef(frame.gains);
      frame.spectrum.Map([=](int16_t value) { return scale * value; });
    }
    status = WriteFrameSymbols(frame.symbols, stream);
    if (status == 0) status = VrtcIsacfix_EncodeSpec(frame.spectrum, stream, PitchGainOf(frame));
  }
  return status < 0 ? status : VrtcIsac_EncTerminate(stream);
}

}  // namespace isacfix
