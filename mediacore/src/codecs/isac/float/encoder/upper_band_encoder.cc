/*
 * Encodes the band above 8 kHz in frames of 480 samples, either up to 16 kHz or, after a split
 * that drops the upper half, up to 12 kHz. Both ways first analyse samples newer than those to be
 * coded, then share CodeFrame, which writes side information, shape, gains and spectrum in that
 * order. Gains are found after the shape has been coded, because they depend on the filters that
 * result. If the payload is too long, the stream goes back to the point before the gains. ResumeUb
 * brings the buffer into step with the lower band.
 */
#include "codecs/isac/float/encoder/upper_band_encoder.h"

#include <algorithm>

#include "codecs/isac/float/encoder/payload_limit.h"
#include "codecs/isac/float/rate_control.h"
#include "codecs/isac/float/signal/matrix.h"

using namespace isac;

namespace {

constexpr int kLag = IsacUpperBandEncoder::kLag;

using GainSets = std::array<UpperGains, 2>;

// Says whether the block completes a frame.
bool Gather(const float* block, IsacUpperBandEncoder& encoder) {
  // At 16 kHz the count starts at kLag, so the third block fills the buffer to kFrameLength +
  // kLag.
  std::copy_n(block, kBlockLength, &encoder.frameBuffer[encoder.gatheredSamples]);
  encoder.gatheredSamples += kBlockLength;
  return encoder.gatheredSamples >= kFrameLength;
}

// Relies on `stored.bandwidthKHz` for the number of sets, so that must be set before.
void CodeGains(const GainSets& gains, IsacStoredEncodingUb& stored, IsacBitStream& stream) {
  stored.gains = gains;
  for (int set = 0; set < UpperBandTablesFor(stored.bandwidthKHz).gain_sets; ++set) {
    // Quantises the stored gains in place; the caller's stay exact.
    stored.gainSymbols[set] = VrtcIsac_EncodeLpcGainUb(stored.gains[set], stream);
  }
  // Taken again in each pass, so that it matches the gains and the spectrum that are finally kept.
  stored.beforeSpectrum = stream;
}

// Codes the spectrum; and, for as long as it is too long, the gains and the spectrum again, both weaker.
int LimitPayloadUb(IsacUpperBandEncoder& encoder, const IsacBitStream& before_gains) {
  IsacBitStream& stream = encoder.bitStream;
  IsacStoredEncodingUb& stored = encoder.stored;
  const int limit = encoder.maxPayloadBytes - encoder.bytesUsed - kTerminationBytes;
  // Starts from the unquantised gains, so that the errors of quantising do not add up over the
  // passes.
  GainSets gains = encoder.analysedGains;
  for (int pass = 0;; ++pass) {
    const int status = VrtcIsac_EncodeSpec(stored.spectrum, 0, UpperBand(stored.bandwidthKHz), stream);
    if (status == 0 && stream.position <= limit) return 0;
    if (pass == kLimitPasses) return -kPayloadOverLimit;
    // What is spare is counted from after the gains and what is spent from before them, so the
    // scale comes out lower than the plain ratio. With a limit of 120, gains from byte 20 to 30
    // and an end at 170, it is 90 / 150 = 0.6 and not 0.67.
    const double scale = LimitScale(pass, limit - stored.beforeSpectrum.position,
                                    stream.position - before_gains.position, status);
    for (UpperGains& set : gains) {
      for (double& gain : set) gain *= scale;
    }
    stored.spectrum.Map([=](int16_t value) { return value * scale + 0.5; });
    stream = before_gains;
    CodeGains(gains, stored, stream);
  }
}

// `signal` has 240 samples for each of `levels`; the vectors have been analysed.
int CodeFrame(IsacUpperBandEncoder& encoder, int bandwidth_khz, int jitter_bit, const float* signal,
              std::span<const UpperBandLevels> levels) {
  IsacBitStream& stream = encoder.bitStream;
  IsacStoredEncodingUb& stored = encoder.stored;
  VrtcIsac_ResetBitstream(stream);
  int status = VrtcIsac_EncodeJitterInfo(jitter_bit, stream);
  if (status >= 0) status = VrtcIsac_EncodeBandwidth(bandwidth_khz, stream);
  if (status < 0) return status;

  UpperFilters filters;
  stored.bandwidthKHz = bandwidth_khz;
  stored.shape =
      VrtcIsac_EncodeLpcUB(encoder.analysedVectors, UpperBandTablesFor(bandwidth_khz), stream, filters);
  const double snr_db = VrtcIsac_GetSnr(encoder.bottleneck, kFrameLength);
  for (size_t set = 0; set < levels.size(); ++set)
    encoder.analysedGains[set] = VrtcIsac_GetLpcGain(snr_db, filters[set], levels[set]);
  const IsacBitStream before_gains = stream;
  CodeGains(encoder.analysedGains, stored, stream);

  // Must start as zeros: at 12 kHz the second half stays empty but still goes into the transform.
  std::array<BandSignal, 2> whitened = {};
  for (size_t set = 0; set < levels.size(); ++set) {
    SetGains(stored.gains[set], filters[set]);
    // One lattice state runs through both halves, so they must be filtered in order of time.
    whitened[set] =
        VrtcIsac_NormLatticeFilterMa(kUpperOrder, encoder.lattice, signal + set * kBandLength, filters[set]);
  }
  stored.spectrum = VrtcIsac_Time2Spec(whitened[0], whitened[1]);
  status = LimitPayloadUb(encoder, before_gains);
  return status < 0 ? status : VrtcIsac_EncTerminate(stream);
}

}  // namespace

void EncoderInitUb(IsacUpperBandEncoder& encoder, int bandwidth_khz) {
  encoder = IsacUpperBandEncoder();
  ResumeUb(encoder, bandwidth_khz, 0);
}

void ResumeUb(IsacUpperBandEncoder& encoder, int bandwidth_khz, int lower_band_gathered) {
  encoder.frameBuffer = {};
  // Counts what the lower band has already gathered, so that both complete their frames on the
  // same block; the samples missed are zeros.
  encoder.gatheredSamples = lower_band_gathered + (bandwidth_khz == 16 ? kLag : 0);
  // The mean ratios stand in for a polynomial; the training sees to it that they are a stable one.
  for (int k = 0; k < kUpperOrder; ++k) encoder.lastLpcVector[k + 1] = FromQ(VrtcIsac_kMeanLarUb16[k], 17);
}

int VrtcIsac_EncodeUb16(const float* block, IsacUpperBandEncoder& encoder, int jitter_bit) {
  if (!Gather(block, encoder)) return 0;
  std::array<double, kFrameLength> ahead;
  // The analysis is half of kLag ahead of the signal that is coded, which starts at the buffer's
  // first sample.
  std::copy_n(&encoder.frameBuffer[kLag / 2], kFrameLength, ahead.begin());
  std::array<UpperBandLevels, 2> levels;
  // The previous frame's last vector comes first. With the new ones at subframes 3, 7 and 11 it
  // stands at -1, which makes four at equal distances.
  encoder.analysedVectors[0] = encoder.lastLpcVector;
  VrtcIsac_GetLpcCoefUb(ahead.data(), encoder.masking, &encoder.analysedVectors[1], levels);
  encoder.lastLpcVector = encoder.analysedVectors.back();

  const int length = CodeFrame(encoder, 16, jitter_bit, encoder.frameBuffer.data(), levels);
  // The newest kLag samples have been analysed in part but not coded; they begin the next frame.
  // This has to follow CodeFrame, which reads the buffer.
  std::copy_n(&encoder.frameBuffer[kFrameLength], kLag, encoder.frameBuffer.begin());
  encoder.gatheredSamples = kLag;
  return length;
}

int VrtcIsac_EncodeUb12(const float* block, IsacUpperBandEncoder& encoder, int jitter_bit) {
  if (!Gather(block, encoder)) return 0;
  encoder.gatheredSamples = 0;
  std::array<float, kBandLength> above_12, below_12;
  BandSignal above_12_ahead, below_12_ahead;
  // The part above 12 kHz comes out where the lower band has its low half. It is not used, but the
  // split gives both.
  VrtcIsac_SplitAndFilterFloat(encoder.frameBuffer.data(), above_12.data(), below_12.data(),
                               above_12_ahead.data(), below_12_ahead.data(), &encoder.preFilterbank);
  std::array<UpperBandLevels, 1> levels;
  VrtcIsac_GetLpcCoefUb(below_12_ahead.data(), encoder.masking, encoder.analysedVectors.data(), levels);
  return CodeFrame(encoder, 12, jitter_bit, below_12.data(), levels);
}
