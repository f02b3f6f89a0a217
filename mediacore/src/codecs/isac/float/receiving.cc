// The calls of isac_interface.h that read packets.
#include <algorithm>
#include <cmath>

#include "codecs/isac/float/instance.h"
#include "codecs/isac/format/layers.h"
#include "common_audio/signal_processing/signal_processing_library.h"

using namespace isac;

namespace {

// Shorter packets are refused before the estimator sees them.
constexpr int kMinEstimatorBytes = 10;

using Frame = std::array<float, kFrameLength>;

void ToSamples(const float* in, int count, int16_t* out) {
  // Adding and taking away 1.5 x 2^23 rounds to even, and works on several samples at once.
  constexpr float kRounder = 12582912;
  // The clamp comes first because a cast of a value outside int16_t is undefined. It also keeps
  // the sum between 2^23 and 2^24, where floats are whole numbers: 2.5 becomes 2 and 3.5 becomes
  // 4.
  for (int i = 0; i < count; ++i)
    out[i] = static_cast<int16_t>(std::clamp(in[i], -32768.0f, 32767.0f) + kRounder - kRounder);
}

// A 12 kHz band that has just begun is silent for a packet and a half, while its filters settle.
void FadeIn(IsacInstance& codec, Frame& frame) {
  if (codec.upperBandRampCount == 0) return;
  // At a count of 2 the whole frame is multiplied by 0. At 1 the first half is silent and the
  // second rises from 0, reaching 0.5 at three quarters of the frame. After that the count stays 0
  // and frames pass unchanged.
  const int silent = codec.upperBandRampCount-- == 2 ? kFrameLength : kFrameLength / 2;
  for (int i = 0; i < kFrameLength; ++i)
    frame[i] *= static_cast<float>(std::max(i - silent, 0)) / (kFrameLength / 2);
}

// `content` is the stream with its filler. Returns 0 or a negated error.
int DecodeUpperBand(IsacInstance& codec, std::span<const uint8_t> content, bool redundant, int16_t* out) {
  IsacUpperBandDecoder& decoder = codec.upperBand.decoder;
  decoder.bitStream = IsacBitStream(content);
  int jitter_bit = 0, bandwidth_khz = 0;
  // The fields must be read in this order: jitter bit, bandwidth, then the frame itself. Each step
  // runs only if the one before it succeeded. The jitter bit tells of the uplink, so it matters
  // only if this side encodes at 32 kHz.
  int status = VrtcIsac_DecodeJitterInfo(decoder.bitStream, jitter_bit);
  if (status >= 0 && codec.encoderRateKHz == 32)
    status = VrtcIsac_UpdateUplinkJitter(codec.bandwidthEstimator, jitter_bit);
  if (status >= 0) status = VrtcIsac_DecodeBandwidth(decoder.bitStream, bandwidth_khz);
  if (status < 0) return status;

  Frame frame = {};
  const int length =
      (bandwidth_khz == 12 ? VrtcIsac_DecodeUb12 : VrtcIsac_DecodeUb16)(frame.data(), decoder, redundant);
  if (bandwidth_khz == 12) FadeIn(codec, frame);
  if (!EndsWithFiller(content, length)) return -kLengthMismatch;
  ToSamples(frame.data(), kFrameLength, out);
  return 0;
}

// Turns the lower band's samples into twice as many. Returns their number or a negated error.
int AddUpperBand(IsacInstance& codec, std::span<const float> lower_band, std::span<const uint8_t> layers,
                 bool redundant, int16_t* out) {
  const int count = static_cast<int>(lower_band.size());
  // The upper band starts as zeros, so without a layer for it the synthesis below gets silence.
  std::array<int16_t, kLongFrameLength> lower, upper = {};
  ToSamples(lower_band.data(), count, lower.data());
  // A packet with nothing after the lower band makes the next 12 kHz band fade in again. Other
  // layers without an upper band leave the count as it is.
  if (layers.empty()) codec.upperBandRampCount = 2;
  if (const std::span content = UpperBandOf(layers); !content.empty()) {
    // An upper band covers just one short frame, which is also all that SendableLength lets a
    // sender add.
    if (count > kFrameLength) return -kLengthMismatch;
    if (const int status = DecodeUpperBand(codec, content, redundant, upper.data()); status < 0)
      return status;
  }
  // The filter states carry over from block to block and packet to packet, so the blocks must go
  // through in order, silent ones included.
  for (int i = 0; i < count; i += kBlockLength) {
    VrtcSpl_SynthesisQMF(&lower[i], &upper[i], out + 2 * i, codec.synthesisState1.data(),
                         codec.synthesisState2.data());
  }
  return 2 * count;
}

// Decodes the lower band from the start of the packet and takes the bytes after it as layers. At
// 32 kHz `out` needs room for twice the samples of the lower band.
int16_t Decode(IsacInstance& codec, const uint8_t* packet, int16_t length, int16_t* out, int16_t* speech_type,
               bool redundant) {
  *speech_type = 0;
  if (!codec.Has(kDecoderInitialised)) return codec.Fail(kDecoderNotInitialised);
  if (length <= 0) return codec.Fail(kEmptyPacket);
  const std::span bytes(packet, length);
  codec.lowerBand.decoder.bitStream = IsacBitStream(bytes);
  std::array<float, kLongFrameLength> lower;
  int16_t count = 0;
  const int used = VrtcIsac_DecodeLb(lower.data(), codec.lowerBand.decoder, count, redundant);
  // The order of the tests matters: `used` must be known to lie within the packet before subspan
  // may take it. The layers are checked even for a 16 kHz decoder, which then ignores them.
  if (used < 0 || used > std::min<int>(length, kMaxPayloadBytes) || !AreLayers(bytes.subspan(used)))
    return codec.Fail(kLengthMismatch);

  if (codec.decoderRateKHz == 16) {
    ToSamples(lower.data(), count, out);
    return count;
  }
  const int result = AddUpperBand(codec, std::span(lower).first(count), bytes.subspan(used), redundant, out);
  // AddUpperBand returns a negated error, and Fail takes the positive code.
  return result < 0 ? codec.Fail(-result) : static_cast<int16_t>(result);
}

}  // namespace

int16_t VrtcIsac_Decode(IsacInstance* codec, const uint8_t* packet, int16_t length, int16_t* samples,
                        int16_t* speech_type) {
  return Decode(*codec, packet, length, samples, speech_type, false);
}

int16_t VrtcIsac_DecodeRcu(IsacInstance* codec, const uint8_t* packet, int16_t length, int16_t* samples,
                           int16_t* speech_type) {
  return Decode(*codec, packet, length, samples, speech_type, true);
}

int16_t VrtcIsac_DecodePlc(IsacInstance* codec, int16_t* samples, int16_t lost_frames) {
  // Gives 30 ms of silence for each lost frame, but no more than two: three lost frames at 32 kHz
  // still give 1920 samples. A negative number gives none. The state of the decoder is not
  // touched.
  const int count = std::clamp<int>(lost_frames, 0, 2) * 30 * codec->decoderRateKHz;
  std::fill_n(samples, count, int16_t{0});
  return static_cast<int16_t>(count);
}

int16_t VrtcIsac_ReadFrameLen(IsacInstance* codec, const uint8_t* packet, int16_t length,
                              int16_t* frame_samples) {
  IsacBitStream stream = Peek(packet, length);
  const int status = VrtcIsac_DecodeFrameLen(stream, *frame_samples);
  // The packet states its length in samples at 16 kHz, so 480 becomes 960 for a decoder at 32 kHz.
  if (status >= 0 && codec->decoderRateKHz == 32) *frame_samples *= 2;
  return codec->Report(status);
}

int16_t VrtcIsac_ReadBwIndex(const uint8_t* packet, int16_t length, int16_t* bandwidth_index) {
  return PeekBandwidthIndex(packet, length, *bandwidth_index);
}

int16_t VrtcIsac_UpdateBwEstimate(IsacInstance* codec, const uint8_t* packet, int32_t length,
                                  uint16_t sequence_number, uint32_t send_time, uint32_t arrival_time) {
  if (!codec->Has(kDecoderInitialised)) return codec->Fail(kDecoderNotInitialised);
  if (length < kMinEstimatorBytes) return codec->Fail(kEmptyPacket);
  // The estimator reads through a stream of its own, so the one in the decoder stays as it was.
  IsacBitStream stream = Peek(packet, length);
  return codec->Report(VrtcIsac_EstimateBandwidth(codec->bandwidthEstimator, stream,
                                                  {sequence_number, send_time, arrival_time, length},
                                                  codec->encoderRateKHz, codec->decoderRateKHz));
}
