// The calls of isac_interface.h that make packets.
#include <algorithm>
#include <cmath>

#include "codecs/isac/float/instance.h"
#include "codecs/isac/format/layers.h"
#include "common_audio/signal_processing/signal_processing_library.h"

using namespace isac;

namespace {

using Block = std::array<float, kBlockLength>;

// One block of each band. The upper one is all zeros when the encoder runs at 16 kHz.
struct Bands {
  Block lower;
  Block upper;
};

// The offsets keep the filters away from denormal numbers in silence.
Block ToFloats(const int16_t* samples) {
  Block block;
  std::copy_n(samples, kBlockLength, block.begin());
  block[0] += 1.23455329e-3f;
  block[1] -= 2.04324233e-3f;
  block[2] += 1.90854957e-3f;
  block[9] += 1.84854877e-3f;
  return block;
}

// Turns three blocks at 48 kHz into two at 32 kHz. The filter needs samples from before the block,
// so the end of the last input is kept in the history and put in front of the new one.
void ResampleTo32Khz(IsacInstance& codec, const int16_t* in, int16_t* out) {
  constexpr int kInLength = 3 * kBlockLength;
  auto& history = codec.resamplerHistory;
  std::array<int32_t, sizeof(history) / sizeof(history[0]) + kInLength> work;
  // The old history must be copied out before the next line replaces it with the end of this
  // input.
  std::copy_n(in, kInLength, std::ranges::copy(history, work.begin()).out);
  std::copy_n(in + kInLength - history.size(), history.size(), history.begin());
  VrtcSpl_Resample48khzTo32khz(work.data(), work.data(), kBlockLength);
  VrtcSpl_VectorBitShiftW32ToW16(out, 2 * kBlockLength, work.data(), 15);
}

// Reads one, two or three times kBlockLength from `samples`, for input at 16, 32 or 48 kHz, and
// gives one block for each band. The filter states continue from the last call.
Bands Split(IsacInstance& codec, const int16_t* samples) {
  if (codec.encoderRateKHz == 16) return {ToFloats(samples), {}};
  std::array<int16_t, 2 * kBlockLength> resampled;
  if (codec.inputRateHz == 48000) {
    ResampleTo32Khz(codec, samples, resampled.data());
    samples = resampled.data();
  }
  std::array<int16_t, kBlockLength> lower, upper;
  VrtcSpl_AnalysisQMF(samples, lower.data(), upper.data(), codec.analysisState1.data(),
                      codec.analysisState2.data());
  return {ToFloats(lower.data()), ToFloats(upper.data())};
}

// The bandwidth grows only at a rate well above where it shrinks, and never to 16 kHz.
void FollowUplink(IsacInstance& codec) {
  int32_t rate = VrtcIsac_GetUplinkBandwidth(codec.bandwidthEstimator);
  // At 40000 an 8 kHz sender is held at 37000 and stays at 8 kHz, while a 12 kHz sender stays at
  // 12, as it shrinks only below 38000. Without the gap a rate near the border would switch the
  // bandwidth back and forth.
  if (codec.bandwidthKHz == 8 && rate < 41000) rate = std::min(rate, 37000);
  // 46000 lies below the 50000 at which VrtcIsac_RateAllocation would choose 16 kHz.
  if (codec.bandwidthKHz != 16) rate = std::min(rate, 46000);
  if (codec.encoderRateKHz == 16) rate = std::min(rate, kMaxRate);

  // There is no allocation above 56000, so at a bandwidth of 16 kHz this relies on the estimator
  // to stay within that.
  const RateAllocation rates = *VrtcIsac_RateAllocation(rate);
  codec.lowerBand.encoder.bottleneck = rates.lower;
  if (codec.encoderRateKHz == 32) codec.upperBand.encoder.bottleneck = rates.upper;
  // An upper band can only go with a short frame, so the lower band must not choose a long one.
  if (rates.bandwidth_khz != 8) codec.lowerBand.encoder.nextFrameSamples = kFrameLength;
  codec.SetBandwidth(rates.bandwidth_khz);
}

// A length of 0 also stands for an upper band that the packet can't carry.
int EncodeUpperBand(IsacInstance& codec, const Block& block, int lower_length, int jitter_bit) {
  if (codec.encoderRateKHz == 16 || codec.bandwidthKHz == 8) return 0;
  IsacUpperBandEncoder& encoder = codec.upperBand.encoder;
  // The encoder has to know what the lower band has taken before it starts, as both share one
  // packet.
  encoder.bytesUsed = lower_length + kLayerOverhead;
  const int length = (codec.bandwidthKHz == 12 ? VrtcIsac_EncodeUb12 : VrtcIsac_EncodeUb16)(
      block.data(), encoder, jitter_bit);
  return length == -kPayloadOverLimit ? 0 : length;
}

// A long packet that began before the bandwidth grew takes no upper band.
int SendableLength(const IsacInstance& codec, int upper_length) {
  // The length and the overhead of a layer must fit together. The stored frame is the one just
  // coded, so its length decides, not the one planned for the next packet.
  const bool fits = upper_length + kLayerOverhead <= kMaxLayerBytes;
  return fits && codec.lowerBand.encoder.stored.frameSamples == kFrameLength ? upper_length : 0;
}

// Tells the rate model of the packet, and returns how much filler it wants.
int FillerFor(IsacInstance& codec, int lower_length, int upper_length) {
  // Moves the counters of the rate model, so it must run exactly once for each finished packet,
  // with the lengths that will be sent.
  const IsacLowerBandEncoder& encoder = codec.lowerBand.encoder;
  const int length = lower_length + (upper_length > 0 ? upper_length + kLayerOverhead : 0);
  if (codec.codingMode == kInstantaneous) {
    VrtcIsac_UpdateRateModel(codec.rateModel, length, encoder.frameSamples, codec.bottleneckBps);
    return 0;
  }
  codec.maxDelayMs = VrtcIsac_GetUplinkMaxDelay(codec.bandwidthEstimator);
  const int wanted = VrtcIsac_GetMinBytes(codec.rateModel, length, encoder.frameSamples,
                                          VrtcIsac_GetUplinkBandwidth(codec.bandwidthEstimator),
                                          codec.maxDelayMs, codec.bandwidthKHz);
  const int limit = codec.bandwidthKHz == 8 ? encoder.PacketLimit() : codec.upperBand.encoder.maxPayloadBytes;
  // `wanted` is a size for the whole packet: with 100 bytes made and 210 wanted, the filler is 110
  // if the other limits allow it. A packet that is already large enough gives a negative
  // difference, hence the 0.
  return std::max(0, std::min({wanted, limit, lower_length + kMaxLayerBytes}) - length);
}

// Makes a packet of the two terminated streams and filler. The upper stream and the filler may have no bytes.
int16_t Assemble(IsacInstance& codec, std::span<const uint8_t> lower, std::span<const uint8_t> upper,
                 int filler, uint8_t* packet) {
  uint8_t* const layer = std::ranges::copy(lower, packet).out;
  // With an upper band, the first byte of the layer is left free for SealUpperBand and the filler
  // follows the stream. Without one, the filler directly follows the lower band.
  uint8_t* const fill = upper.empty() ? layer : std::ranges::copy(upper, layer + 1).out;
  std::generate_n(fill, filler, [&] { return static_cast<uint8_t>(codec.fillerSource()); });
  // The first byte of the filler holds its length, itself included: a filler of 5 is the number 5
  // and four random bytes. It must be written after the random ones.
  if (filler > 0) fill[0] = static_cast<uint8_t>(filler);
  const int layer_length =
      upper.empty() ? filler : SealUpperBand(layer, static_cast<int>(upper.size()) + filler);
  return static_cast<int16_t>(lower.size() + layer_length);
}

std::span<const uint8_t> Bytes(const IsacBitStream& stream, int length) {
  // The bytes still belong to the stream, which must outlive the span.
  return std::span(stream.buffer).first(length);
}

// encode_upper(stream) gives the length of the upper band, if there is to be one.
int16_t Repack(IsacInstance& codec, int bandwidth_index, float lower_scale, bool with_upper,
               const auto& encode_upper, uint8_t* packet) {
  // The stored symbols are coded into new streams, so the encoder's own streams stay as they are.
  // The rate model isn't told, and there is no filler.
  IsacBitStream lower, upper;
  const int lower_length =
      VrtcIsac_EncodeStoredDataLb(codec.lowerBand.encoder.stored, lower, bandwidth_index, lower_scale);
  if (lower_length < 0) return -1;
  const int upper_length = with_upper ? encode_upper(upper) : 0;
  if (upper_length < 0) return -1;
  // If the two bands don't fit together, the packet goes out with the lower one alone.
  const bool fits = lower_length + upper_length + kLayerOverhead <= kMaxPayloadBytes;
  return Assemble(codec, Bytes(lower, lower_length),
                  Bytes(upper, fits ? SendableLength(codec, upper_length) : 0), 0, packet);
}

float RerateScale(double rate, double coded_rate, int frame_samples) {
  // Turns a difference in dB into a factor for amplitudes. For a short frame coded at 32000 and
  // wanted at 20000 it is 0.48 x -12 = -5.76 dB, or about 0.52.
  return static_cast<float>(
      std::pow(10, (VrtcIsac_GetSnr(rate, frame_samples) - VrtcIsac_GetSnr(coded_rate, frame_samples)) / 20));
}

}  // namespace

// Takes one block at a time and returns 0 until a packet is complete.
int16_t VrtcIsac_Encode(IsacInstance* codec, const int16_t* samples, uint8_t* packet) {
  if (!codec->Has(kEncoderInitialised)) return codec->Fail(kEncoderNotInitialised);
  IsacLowerBandEncoder& lower = codec->lowerBand.encoder;
  const Bands bands = Split(*codec, samples);
  // The rates and the bandwidth may change only between packets, since all blocks of a packet must
  // be coded alike.
  if (codec->codingMode == kChannelAdaptive && lower.at_packet_start()) FollowUplink(*codec);
  DownlinkReport report;
  // True once in a packet, at the block that completes its first frame. Other blocks pass on an
  // empty report.
  if (lower.halfIndex == 0 && lower.gatheredSamples + kBlockLength == kFrameLength) {
    report = VrtcIsac_GetDownlinkBwJitIndexImpl(codec->bandwidthEstimator, codec->decoderRateKHz);
  }

  const int lower_length =
      VrtcIsac_EncodeLb(bands.lower.data(), lower, codec->codingMode, report.bandwidth_index);
  // The upper band goes on even after a failure of the lower one, or the two would no longer end their frames
  // together.
  int upper_length = EncodeUpperBand(*codec, bands.upper, std::max(lower_length, 0), report.jitter_bit);
  if (lower_length < 0 || upper_length < 0) return -1;
  if (lower_length == 0) return 0;
  // This has to come before FillerFor, or the model would count an upper band that isn't sent.
  upper_length = SendableLength(*codec, upper_length);
  return Assemble(*codec, Bytes(lower.bitStream, lower_length),
                  Bytes(codec->upperBand.encoder.bitStream, upper_length),
                  FillerFor(*codec, lower_length, upper_length), packet);
}

int16_t VrtcIsac_GetRedPayload(IsacInstance* codec, uint8_t* packet) {
  if (!codec->Has(kEncoderInitialised)) return codec->Fail(kEncoderNotInitialised);
  const auto encode_upper = [&](IsacBitStream& stream) {
    return VrtcIsac_GetRedPayloadUb(codec->upperBand.encoder.stored, stream, codec->bandwidthKHz);
  };
  // Codes the last packet again with the bandwidth index it had, so nothing new is taken from the
  // estimator.
  return Repack(*codec, codec->lowerBand.encoder.lastBandwidthIndex, kRedundantScaleLb,
                codec->bandwidthKHz != 8, encode_upper, packet);
}

int16_t VrtcIsac_GetNewBitStream(IsacInstance* codec, int16_t bandwidth_index, int16_t jitter_bit,
                                 int32_t rate, uint8_t* packet, int16_t redundant) {
  if (!codec->Has(kEncoderInitialised)) return -1;
  int32_t bottleneck = 0;
  VrtcIsac_GetUplinkBw(codec, &bottleneck);
  // The smaller rate counts, so a caller can't ask for more than this side's own bottleneck.
  const std::optional<RateAllocation> rates = VrtcIsac_RateAllocation(std::min(rate, bottleneck));
  // The stored upper band keeps its bandwidth: it can be dropped for 8 kHz, but 16 can't be turned
  // into 12.
  if (!rates || (rates->bandwidth_khz == 12 && codec->bandwidthKHz == 16)) return -1;

  const IsacLowerBandEncoder& lower = codec->lowerBand.encoder;
  const IsacUpperBandEncoder& upper = codec->upperBand.encoder;
  // The factor for redundancy is multiplied in here for the lower band, while the upper band's
  // coder gets a flag instead.
  const float lower_scale =
      RerateScale(rates->lower, lower.bottleneck, lower.frameSamples) * (redundant ? kRedundantScaleLb : 1);
  const auto encode_upper = [&](IsacBitStream& stream) {
    const float scale = RerateScale(rates->upper, upper.bottleneck, kFrameLength);
    return VrtcIsac_EncodeStoredDataUb(upper.stored, stream, jitter_bit, scale, codec->bandwidthKHz,
                                       redundant != 0);
  };
  return Repack(*codec, bandwidth_index, lower_scale, rates->bandwidth_khz != 8, encode_upper, packet);
}
