/*
 * Carries the codec's calls to an instance that joins an encoder, a decoder and a bandwidth
 * estimator. Encoding is given the same estimator that arriving packets update, which ties the two
 * directions together. Encoder and decoder must each be initialised before use, and limits for the
 * encoder belong after its initialisation, which starts its state afresh. Inner functions answer
 * with a negated error, which is stored in the instance while the caller gets -1; the calls that
 * only peek into a payload hand the negated error straight back.
 */
#include "codecs/isac/fixed/isacfix_interface.h"

#include <cstring>
#include <memory>
#include <new>

#include "codecs/isac/fixed/decoder.h"
#include "codecs/isac/fixed/encoder.h"
#include "codecs/isac/format/layers.h"
#include "common_audio/signal_processing/signal_processing_library.h"

using namespace isacfix;

struct IsacFixInstance : InstanceStatus {
  // Both VrtcIsacfix_Create and VrtcIsacfix_Assign pass through here, so the library is set up
  // before an instance can code anything.
  IsacFixInstance() { VrtcSpl_Init(); }

  IsacFixEncoderState encoder;
  IsacFixDecoderState decoder;
  IsacFixBandwidthEstimator estimator;
  // Owned here, while encoder.saved is a plain pointer to the same object. Whatever changes one
  // must set the other, or the encoder is left with a dangling pointer.
  std::unique_ptr<IsacFixSavedEncoderData> saved;
};

namespace {

constexpr int kNoSavedData = 1;

// A negative length is a negated error and leaves the payload untouched. 0 copies nothing and
// tells the caller that the packet isn't complete.
int16_t Deliver(IsacFixInstance& codec, const IsacBitStream& stream, int length, uint8_t* payload) {
  if (length < 0) return codec.Fail(-length);
  std::copy_n(stream.buffer.begin(), length, payload);
  return static_cast<int16_t>(length);
}

int16_t SetFrameSize(IsacFixInstance& codec, int16_t frame_ms) {
  if (!IsFrameSize(frame_ms)) return codec.Fail(kDisallowedFrameSize);
  codec.encoder.nextFrameSamples = kSamplesPerMs * frame_ms;
  return 0;
}

}  // namespace

int16_t VrtcIsacfix_Create(IsacFixInstance** instance) {
  *instance = new (std::nothrow) IsacFixInstance;
  return *instance != nullptr ? 0 : -1;
}

int16_t VrtcIsacfix_Free(IsacFixInstance* instance) {
  delete instance;
  return 0;
}

int16_t VrtcIsacfix_AssignSize(int* size) {
  *size = sizeof(IsacFixInstance);
  return 0;
}

// The constructor runs in the caller's memory, which has to hold the size that
// VrtcIsacfix_AssignSize reports. Such an instance must not reach VrtcIsacfix_Free, whose delete
// would hand that memory to the heap.
int16_t VrtcIsacfix_Assign(IsacFixInstance** instance, void* memory) {
  if (memory == nullptr) return -1;
  *instance = new (memory) IsacFixInstance;
  return 0;
}

// A second call replaces the store and loses the packet in it. If memory runs out, both pointers
// are null and VrtcIsacfix_GetNewBitStream has nothing to code from.
int16_t VrtcIsacfix_CreateInternal(IsacFixInstance* codec) {
  codec->saved.reset(new (std::nothrow) IsacFixSavedEncoderData);
  codec->encoder.saved = codec->saved.get();
  return codec->saved != nullptr ? 0 : -1;
}

int16_t VrtcIsacfix_FreeInternal(IsacFixInstance* codec) {
  codec->encoder.saved = nullptr;
  codec->saved.reset();
  return 0;
}

int16_t VrtcIsacfix_EncoderInit(IsacFixInstance* codec, int16_t coding_mode) {
  // Kept because the assignment below resets the whole encoder; a refused mode then puts it back.
  const int16_t frame_length = codec->encoder.nextFrameSamples;
  codec->initFlags |= kEncoderInitialised;
  codec->codingMode = coding_mode;
  codec->encoder = IsacFixEncoderState();
  // The fresh state has lost its link to the store. The limits from VrtcIsacfix_SetMaxPayloadSize
  // and VrtcIsacfix_SetMaxRate are gone too and have to be set again.
  codec->encoder.saved = codec->saved.get();
  VrtcIsacfix_InitBandwidthEstimator(codec->estimator);
  if (coding_mode == kChannelAdaptive || coding_mode == kInstantaneous) {
    return SetFrameSize(*codec, coding_mode == kChannelAdaptive ? 60 : 30);
  }
  codec->encoder.nextFrameSamples = frame_length;
  return codec->Fail(kDisallowedCodingMode);
}

// The estimator isn't touched here. VrtcIsacfix_EncoderInit resets it, so initialising the encoder
// later discards what received packets have added.
int16_t VrtcIsacfix_DecoderInit(IsacFixInstance* codec) {
  codec->initFlags |= kDecoderInitialised;
  IsacFixDecoderState& decoder = codec->decoder;
  VrtcIsacfix_InitMaskingDec(decoder.low_lattice);
  VrtcIsacfix_InitMaskingDec(decoder.high_lattice);
  VrtcIsacfix_InitPostFilterbank(decoder.filterbank);
  VrtcIsacfix_InitPitchFilter(decoder.pitch_filter);
  VrtcIsacfix_InitPlc(decoder.concealment);
  return 0;
}

int16_t VrtcIsacfix_GetErrorCode(const IsacFixInstance* codec) { return codec->errorCode; }
void VrtcIsacfix_version(char* text) { std::strcpy(text, "3.6.0"); }

int16_t VrtcIsacfix_Encode(IsacFixInstance* codec, const int16_t* samples, uint8_t* payload) {
  if (!codec->Has(kEncoderInitialised)) return codec->Fail(kEncoderNotInitialised);
  return Deliver(*codec, codec->encoder.stream,
                 EncodeBlock(samples, codec->encoder, codec->estimator, codec->codingMode), payload);
}

int16_t VrtcIsacfix_GetNewBitStream(IsacFixInstance* codec, int16_t bandwidth_index, float scale,
                                    uint8_t* payload) {
  if (!codec->Has(kEncoderInitialised)) return codec->Fail(kEncoderNotInitialised);
  if (codec->saved == nullptr) return codec->Fail(kNoSavedData);
  IsacBitStream stream;  // not the encoder's, which may hold half a packet
  return Deliver(*codec, stream, VrtcIsacfix_EncodeStoredData(*codec->saved, bandwidth_index, scale, stream),
                 payload);
}

int16_t VrtcIsacfix_Control(IsacFixInstance* codec, int16_t rate, int16_t frame_ms) {
  if (codec->codingMode == kChannelAdaptive) return codec->Fail(kModeMismatch);
  if (!IsBandRate(rate)) return codec->Fail(kDisallowedBottleneck);
  // The rate is stored before the frame size is checked, so a call refused for its size has still
  // changed the rate.
  codec->encoder.bottleneck = rate;
  return SetFrameSize(*codec, frame_ms);
}

int16_t VrtcIsacfix_ControlBwe(IsacFixInstance* codec, int16_t rate, int16_t frame_ms,
                               int16_t enforce_frame_size) {
  if (!codec->Has(kEncoderInitialised)) return codec->Fail(kEncoderNotInitialised);
  if (codec->codingMode != kChannelAdaptive) return codec->Fail(kModeMismatch);
  codec->encoder.enforceFrameSize = enforce_frame_size != 0;
  if (rate != 0) {
    if (!IsBandRate(rate)) return codec->Fail(kDisallowedBottleneck);
    // Held in Q7: 20000 bit/s becomes 2560000.
    codec->estimator.send_average_q7 = rate << 7;
  }
  return SetFrameSize(*codec, frame_ms);
}

int16_t VrtcIsacfix_SetMaxPayloadSize(IsacFixInstance* codec, int16_t bytes) {
  if (bytes < 100 || bytes > 400) return -1;
  codec->encoder.max_payload_bytes = bytes;
  codec->encoder.UpdateLimits();
  return 0;
}

int16_t VrtcIsacfix_SetMaxRate(IsacFixInstance* codec, int32_t rate) {
  if (rate < 32000 || rate > 53400) return -1;
  // This is rate * 0.03 s / 8 bits in integers: 32000 gives 120 bytes, and 53400 gives 200 with
  // the fraction dropped.
  codec->encoder.max_bytes_per_30_ms = 3 * rate / 800;
  codec->encoder.UpdateLimits();
  return 0;
}

int16_t VrtcIsacfix_GetNewFrameLen(const IsacFixInstance* codec) { return codec->encoder.nextFrameSamples; }

int16_t VrtcIsacfix_Decode(IsacFixInstance* codec, const uint8_t* payload, int16_t length, int16_t* samples,
                           int16_t* speech_type) {
  if (!codec->Has(kDecoderInitialised)) return codec->Fail(kDecoderNotInitialised);
  if (length <= 0) return codec->Fail(kEmptyPacket);
  if (length > kMaxPayloadBytes) return codec->Fail(kLengthMismatch);
  *speech_type = 1;
  const std::span bytes(payload, length);
  IsacBitStream stream(bytes);
  int16_t count = 0;
  const int used = DecodeStream(stream, codec->decoder, samples, count);
  // The bytes after the used ones must pass as filler, or the packet is refused even though it
  // decoded.
  if (EndsWithFiller(bytes, used)) return count;
  // After a decoding error the number of samples already written is unknown, so a whole 60 ms
  // frame is cleared.
  std::fill_n(samples, used < 0 ? kLongFrameLength : count, int16_t{0});
  return codec->Fail(used < 0 ? -used : kLengthMismatch);
}

int16_t VrtcIsacfix_DecodePlc(IsacFixInstance* codec, int16_t* samples, int16_t lost_frames) {
  // Counts outside 0 to 2 are clamped, not refused: 5 yields 960 samples, and -1 yields 0 and
  // writes nothing.
  const int count = std::clamp<int>(lost_frames, 0, 2) * kFrameLength;
  for (int done = 0; done < count; done += kFrameLength)
    VrtcIsacfix_DecodePlcImpl(codec->decoder, samples + done);
  return static_cast<int16_t>(count);
}

int16_t VrtcIsacfix_ReadFrameLen(const uint8_t* payload, int16_t length, int16_t* frame_samples) {
  IsacBitStream stream = Peek(payload, length);
  // The minimum folds a positive result into 0 and lets only errors through.
  return static_cast<int16_t>(std::min(VrtcIsac_DecodeFrameLen(stream, *frame_samples), 0));
}

int16_t VrtcIsacfix_UpdateBwEstimate1(IsacFixInstance* codec, const uint8_t* payload, int32_t length,
                                      uint16_t sequence_number, uint32_t arrival_time) {
  return VrtcIsacfix_UpdateBwEstimate(codec, payload, length, sequence_number, 0, arrival_time);
}

int16_t VrtcIsacfix_UpdateBwEstimate(IsacFixInstance* codec, const uint8_t* payload, int32_t length,
                                     uint16_t sequence_number, uint32_t send_time, uint32_t arrival_time) {
  // The length is judged before the initialisation, the reverse of VrtcIsacfix_Decode. This
  // decides which error a caller sees when both are wrong.
  if (length <= 0) return codec->Fail(kEmptyPacket);
  if (length > kMaxPayloadBytes) return codec->Fail(kLengthMismatch);
  if (!codec->Has(kDecoderInitialised)) return codec->Fail(kDecoderNotInitialised);
  IsacBitStream stream = Peek(payload, length);
  return codec->Report(VrtcIsacfix_EstimateBandwidth(codec->estimator, stream,
                                                     {sequence_number, send_time, arrival_time, length}));
}

int32_t VrtcIsacfix_GetUplinkBw(const IsacFixInstance* codec) {
  return VrtcIsacfix_GetUplinkBandwidth(codec->estimator);
}

int16_t VrtcIsacfix_ReadBwIndex(const uint8_t* payload, int16_t length, int16_t* bandwidth_index) {
  return PeekBandwidthIndex(payload, length, *bandwidth_index);
}

int16_t VrtcIsacfix_GetDownLinkBwIndex(IsacFixInstance* codec, int16_t* bandwidth_index) {
  *bandwidth_index = VrtcIsacfix_GetDownlinkBwIndexImpl(codec->estimator);
  return 0;
}

int16_t VrtcIsacfix_UpdateUplinkBw(IsacFixInstance* codec, int16_t bandwidth_index) {
  return codec->Report(VrtcIsacfix_UpdateUplinkBwRec(codec->estimator, bandwidth_index));
}
