/*
 * Gathers blocks of 160 samples into frames of 480 and makes a packet of one or two frames. Each
 * frame is split into half-bands; the pitch search on the low one feeds the search for the
 * perceptual filters, which then whiten both, and the spectrum of the result is coded. What is
 * coded stays in `stored`, from which a second stream can be made. When a spectrum comes out too
 * long, just the gains and the spectrum are coded again, since the filters' states have already
 * moved on to the next frame.
 */
#include "codecs/isac/float/encoder/lower_band_encoder.h"

#include <algorithm>

#include "codecs/isac/float/encoder/payload_limit.h"
#include "codecs/isac/float/rate_control.h"

using namespace isac;

namespace {

struct HalfBands {
  std::array<float, kBandLength> low, high;
  BandSignal low_ahead, high_ahead;  // 24 samples newer, for the analysis
};

struct Pitch {
  PitchValues lags;
  PitchGainsQ12 gains;
  std::array<double, kBandLength + kLookahead> remainder;  // the low half-band without it
};

// Touches the next packet's length alone: the current one has `frameSamples` in its header and in
// its SNR, and that must hold until its end.
void AdaptFrameLength(IsacLowerBandEncoder& encoder, int coding_mode) {
  if (coding_mode != kChannelAdaptive || encoder.enforceFrameSize) return;
  encoder.nextFrameSamples = VrtcIsac_GetNewFrameLength(encoder.bottleneck, encoder.frameSamples);
}

int StartPacket(IsacLowerBandEncoder& encoder, int coding_mode, int16_t bandwidth_index) {
  // A packet of one frame chooses its successor's length here, one of two frames after its second
  // frame has been coded.
  if (encoder.frameSamples == kFrameLength) AdaptFrameLength(encoder, coding_mode);
  // Found once for a packet, so both frames of a long one have the same noise target even if the
  // bottleneck changes between them.
  encoder.snrDb = VrtcIsac_GetSnr(encoder.bottleneck, encoder.frameSamples);
  const int status = WriteHeader({encoder.frameSamples, bandwidth_index}, encoder.bitStream);
  if (status < 0) return status;
  encoder.stored.frameSamples = encoder.frameSamples;
  encoder.lastBandwidthIndex = bandwidth_index;
  return 0;
}

Pitch CodePitch(IsacLowerBandEncoder& encoder, const HalfBands& bands, FrameSymbols& symbols) {
  Pitch pitch;
  PitchValues gains;
  // Reads the samples that are 24 newer and gives back 264: the frame's 240 and the look-ahead
  // that the masking needs.
  VrtcIsac_PitchAnalysis(bands.low_ahead.data(), pitch.remainder.data(), &encoder.pitchAnalysis,
                         pitch.lags.data(), gains.data());
  // The cast cuts towards zero: a gain of 0.3 is 1228.8 in Q12 and becomes 1228.
  std::ranges::transform(gains, pitch.gains.begin(),
                         [](double gain) { return static_cast<int16_t>(gain * 4096); });
  // The gains go first, because the coding of the lags takes them as an input.
  symbols.pitch_gain = VrtcIsac_EncodePitchGain(pitch.gains, encoder.bitStream);
  symbols.lags = VrtcIsac_EncodePitchLag(pitch.lags, pitch.gains, encoder.bitStream);
  return pitch;
}

// Returns the gains as they were quantised.
GainValues CodeGains(IsacStoredEncoding::Slot& slot, IsacBitStream& stream) {
  // Quantised in a copy, so that the slot keeps the exact gains and a later weakening starts from
  // those.
  GainValues gains = slot.gains;
  slot.symbols.gains = VrtcIsac_EncodeLpcGainLb(gains, stream);
  return gains;
}

Spectrum Whiten(IsacLowerBandEncoder& encoder, const HalfBands& bands, const LowerBandFilters& filters,
                const Pitch& pitch) {
  // Moves the lattice and pitch filter states on by a frame, so it must run once per frame and in
  // order. The filters were found on newer samples, but it is the undelayed-by-24 `low` and `high`
  // that they are applied to.
  const BandSignal low =
      VrtcIsac_NormLatticeFilterMa(kLowOrder, encoder.lowLattice, bands.low.data(), filters.low);
  const BandSignal high =
      VrtcIsac_NormLatticeFilterMa(kHighOrder, encoder.highLattice, bands.high.data(), filters.high);
  BandSignal without_pitch;
  VrtcIsac_PitchfilterPre(low.data(), without_pitch.data(), &encoder.pitchFilter, pitch.lags.data(),
                          GainsFromQ12(pitch.gains).data());
  return VrtcIsac_Time2Spec(without_pitch, high);
}

// Codes the spectrum; and, for as long as it is too long, the gains and the spectrum again, both weaker.
// Returns 0, -kStreamFull or -kPayloadOverLimit.
int CodeWithinLimit(IsacStoredEncoding::Slot& slot, int pitch_gain, int limit,
                    const IsacBitStream& before_gains, IsacBitStream& stream) {
  // Codes the spectrum up to six times, with five weakenings between.
  for (int pass = 0;; ++pass) {
    const int status = VrtcIsac_EncodeSpec(slot.spectrum, pitch_gain, Band::kLower, stream);
    if (status == 0 && stream.position <= limit) return 0;
    if (pass == kLimitPasses) return status < 0 ? status : -kPayloadOverLimit;
    // With 100 bytes to spare and 150 spent, the first pass scales by 0.67; the same figures in
    // the second would give 0.67 * 0.82 = 0.55. With nothing to spare the scale is 0, which
    // silences the frame.
    const double scale =
        LimitScale(pass, limit - before_gains.position, stream.position - before_gains.position, status);
    // Gains and spectrum shrink together and so stay in scale: 40 under a gain of 8 becomes 20
    // under 4 at a scale of 0.5. The scales of successive passes multiply.
    for (double& gain : slot.gains) gain *= scale;
    slot.spectrum.Map([=](int16_t value) { return value * scale; });
    // Takes back the whole state of the coder, not just its position; pitch and shape, which lie
    // before this point, are kept.
    stream = before_gains;
    CodeGains(slot, stream);
  }
}

int CodeFrame(IsacLowerBandEncoder& encoder) {
  IsacBitStream& stream = encoder.bitStream;
  encoder.stored.startSlot = encoder.halfIndex;
  IsacStoredEncoding::Slot& slot = encoder.stored.slots[encoder.halfIndex];

  HalfBands bands;
  VrtcIsac_SplitAndFilterFloat(encoder.frameBuffer.data(), bands.low.data(), bands.high.data(),
                               bands.low_ahead.data(), bands.high_ahead.data(), &encoder.preFilterbank);
  const Pitch pitch = CodePitch(encoder, bands, slot.symbols);
  encoder.analysed = VrtcIsac_GetLpcCoefLb(pitch.remainder.data(), bands.high_ahead.data(), encoder.masking,
                                           encoder.snrDb, pitch.gains);
  // A copy, since `analysed` has to stay unquantised while this one takes on the quantised values.
  LowerBandFilters filters = encoder.analysed;
  slot.symbols.shape = VrtcIsac_EncodeLpcLb(filters, stream);

  // Must be taken after the shape and before the gains, as this is where each further pass starts.
  const IsacBitStream before_gains = stream;
  slot.gains = filters.Gains();
  // The signal is filtered with the gains as the decoder will read them, not with the exact ones.
  filters.SetGains(CodeGains(slot, stream));
  slot.spectrum = Whiten(encoder, bands, filters, pitch);
  return CodeWithinLimit(slot, AveragePitchGain(pitch.gains), encoder.PayloadLimit(), before_gains, stream);
}

}  // namespace

void EncoderInitLb(IsacLowerBandEncoder& encoder, int coding_mode, int encoder_rate_khz) {
  encoder = IsacLowerBandEncoder();
  // In the other cases the first packet has the frame clock's default length.
  if (coding_mode == kChannelAdaptive && encoder_rate_khz == 16) encoder.nextFrameSamples = kLongFrameLength;
}

int VrtcIsac_EncodeLb(const float* block, IsacLowerBandEncoder& encoder, int coding_mode,
                      int16_t bandwidth_index) {
  std::copy_n(block, kBlockLength, &encoder.frameBuffer[encoder.gatheredSamples]);
  if (!encoder.AddBlock()) return 0;
  if (encoder.halfIndex == 0) {
    if (const int status = StartPacket(encoder, coding_mode, bandwidth_index); status < 0) return status;
  }

  const int status = CodeFrame(encoder);
  // A first half that is too long leaves less to the second.
  encoder.halfIndex = encoder.in_first_half() ? 1 : 0;
  // A full stream counts as no packet, not as an error, and the next frame starts a new one.
  if (encoder.halfIndex == 1 || status == -kStreamFull) return 0;
  if (status < 0) return status;
  // Reached when the packet is complete and within its limit; after a failure the length chosen
  // before stands.
  if (encoder.frameSamples == kLongFrameLength) AdaptFrameLength(encoder, coding_mode);
  return VrtcIsac_EncTerminate(encoder.bitStream);
}
