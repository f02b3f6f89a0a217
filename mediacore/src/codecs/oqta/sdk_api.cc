/*
 * Puts a split-band layer on top of the core coder and hands it out as heap objects that the
 * caller gives back through Uninit. Init builds an object completely or returns null. The object
 * keeps the settings between frames: SetPar only edits the control struct and the layer's
 * parameters, and the next Encode or Decode passes them down together with the state and a Speex
 * bit buffer. The core runs at 16000 Hz for a 32000 Hz stream and at 8000 Hz otherwise.
 */
#include "codecs/oqta/sdk_api.h"

#include <algorithm>
#include <array>
#include <memory>
#include <new>

#include "codecs/oqta/split_band.h"

namespace oqta {
namespace {

// At 50 frames a second, each side byte costs 400 bit/s.
constexpr int kSideBitRate = kSideBytes * 8 * 50;
// Modes 0 and 1 share complexity 0; they differ in the warping, which OQTA_Encoder_Init turns on
// for mode 1.
constexpr std::array<int, 4> kComplexityOfMode = {0, 0, 1, 2};
constexpr int kMaxPayload = kMaxCoreBytes + kSideBytes;

class BitBuffer {
 public:
  BitBuffer() { speex_bits_init(&bits_); }
  ~BitBuffer() { speex_bits_destroy(&bits_); }
  // A copy would share the Speex buffer and free it a second time.
  BitBuffer(const BitBuffer&) = delete;
  BitBuffer& operator=(const BitBuffer&) = delete;

  // speex_bits_init leaves a null pointer when it gets no memory, so both Init functions ask here
  // before going on.
  bool valid() const { return bits_.chars != nullptr; }
  SpeexBits& operator*() { return bits_; }

 private:
  SpeexBits bits_{};
};

// Any rate other than 32000 gives 8000; whether the rate is usable is left to SetLengths.
int CoreRate(int sample_rate) { return sample_rate == 32000 ? 16000 : 8000; }

// The layers below rely on these; lengths are samples of a frame, a band and a subframe.
struct Range {
  int32_t lowest, highest;
};
constexpr Range kFrameLengths = {160, kQmfMaxLength};
constexpr Range kBandLengths = {80, kQmfMaxLength / 2};
constexpr Range kSubframeLengths = {20, kQmfMaxLength / 8};

template <class Field>
int Store(Field& field, int32_t value, const Range& range) {
  // Tested at full width before the cast, so a large value can't be cut down into the range. On -1
  // the field keeps its old value.
  if (value < range.lowest || value > range.highest) return -1;
  field = static_cast<Field>(value);
  return 0;
}

template <class Parameters>
bool SetLengths(Parameters& parameters, int sample_rate) {
  // 16000 Hz gives lengths of 320, 160 and 40, and 32000 Hz gives 640, 320 and 80.
  return Store(parameters.frame_length, sample_rate / 50, kFrameLengths) == 0 &&
         Store(parameters.band_length, sample_rate / 100, kBandLengths) == 0 &&
         Store(parameters.subframe_length, sample_rate / 400, kSubframeLengths) == 0;
}

int StoreHighBandOrder(int32_t& field, int32_t value) {
  return value % 2 == 0 ? Store(field, value, {2, kHighBandOrder}) : -1;
}

}  // namespace

class OQTA_Encoder {
 public:
  std::unique_ptr<EncoderState> state;
  OQTA_SDK_EncControlStruct control;
  SplitBandEncoderParameters parameters;
  BitBuffer bits;
};

class OQTA_Decoder {
 public:
  std::unique_ptr<DecoderState> state;
  OQTA_SDK_DecControlStruct control;
  SplitBandDecoderParameters parameters;
  BitBuffer bits;
};

OQTA_Encoder* OQTA_Encoder_Init(const OQTA_EncoderCreation& creation) {
  // Must come before the table is indexed with the mode.
  if (creation.mode < 0 || creation.mode >= static_cast<int>(kComplexityOfMode.size())) return nullptr;
  std::unique_ptr<OQTA_Encoder> encoder(new (std::nothrow) OQTA_Encoder);
  if (!encoder || !encoder->bits.valid()) return nullptr;
  encoder->state = spsk_encoder_init(&encoder->control);
  if (!encoder->state) return nullptr;

  const int core_rate = CoreRate(creation.sample_rate);
  OQTA_SDK_EncControlStruct& control = encoder->control;
  control.API_sampleRate = core_rate;
  control.maxInternalSampleRate = core_rate;
  control.packetSize = core_rate / 50;
  // The bit rate asked for covers the whole frame, so the core gets what the side bytes leave. A
  // total below their share gives 0, which OQTA_SDK_Encode lifts to 5000.
  control.bitRate = std::max(creation.bit_rate - kSideBitRate, 0);
  control.packetLossPercentage = 0;
  control.complexity = kComplexityOfMode[creation.mode];
  control.lowComplexityWarping = creation.mode != 0;
  control.useInBandFEC = 0;
  control.useDTX = creation.dtx;
  // Both bands are coded over the same samples, so the core must not change to a lower rate.
  OQTA_SDK_FixInternalRate(encoder->state.get(), core_rate / 1000);
  // Until the release the unique_ptr owns the object, so a sample rate with lengths out of range
  // frees all of it.
  return SetLengths(encoder->parameters, creation.sample_rate) ? encoder.release() : nullptr;
}

// Refuses unknown types, and lengths or orders outside their ranges. Other values are taken
// without an error; the rates are checked by the core when it encodes.
int OQTA_Encoder_SetPar(OQTA_Encoder* encoder, int type, int32_t value) {
  if (!encoder) return -1;
  OQTA_SDK_EncControlStruct& control = encoder->control;
  SplitBandEncoderParameters& parameters = encoder->parameters;
  switch (static_cast<EncoderParameter>(type)) {
    case EncoderParameter::kApiSampleRate:
      // packetSize counts samples and isn't adjusted here: 160 samples are 20 ms at 8000 Hz but 10
      // ms at 16000. Set the packet length after the rate.
      control.API_sampleRate = value;
      return 0;
    case EncoderParameter::kMaxInternalSampleRate:
      // 0 uses the API's rate of this moment, up to 24000, so that rate has to be set first: 48000
      // gives 24000, while 16000 stays.
      control.maxInternalSampleRate = value != 0 ? value : std::min(control.API_sampleRate, 24000);
      return 0;
    case EncoderParameter::kPacketMs:
      control.packetSize = static_cast<int32_t>(int64_t{value} * control.API_sampleRate / 1000);
      return 0;
    case EncoderParameter::kPacketLossPercentage:
      control.packetLossPercentage = value;
      return 0;
    case EncoderParameter::kInbandFec:
      control.useInBandFEC = value;
      return 0;
    case EncoderParameter::kDtx:
      control.useDTX = value;
      return 0;
    case EncoderParameter::kComplexity:
      control.complexity = value;
      return 0;
    case EncoderParameter::kBitRate:
      // This is the core's share alone: unlike at creation, the side bytes aren't taken off.
      control.bitRate = std::max(value, 0);
      return 0;
    case EncoderParameter::kLowComplexityWarping:
      control.lowComplexityWarping = value;
      return 0;
    case EncoderParameter::kFirstFrame:
      return 0;
    case EncoderParameter::kHighBandOrder:
      return StoreHighBandOrder(parameters.lpc_order, value);
    case EncoderParameter::kFrameLength:
      return Store(parameters.frame_length, value, kFrameLengths);
    case EncoderParameter::kBandLength:
      return Store(parameters.band_length, value, kBandLengths);
    case EncoderParameter::kSubframeLength:
      return Store(parameters.subframe_length, value, kSubframeLengths);
  }
  return -1;
}

int OQTA_Encoder_GetPar(OQTA_Encoder*, int, int32_t*) { return 0; }

int OQTA_Encoder_Encode(OQTA_Encoder* encoder, const int16_t* samples, uint8_t* output, int max_bytes,
                        int16_t* dtx_refresh) {
  if (!encoder) return -1;
  spsk_encode_process(*encoder->state, samples, *encoder->bits, encoder->control, encoder->parameters,
                      dtx_refresh);
  return speex_bits_write(&*encoder->bits, reinterpret_cast<char*>(output), max_bytes);
}

int OQTA_Encoder_Uninit(OQTA_Encoder* encoder) {
  if (!encoder) return -1;
  delete encoder;
  return 0;
}

OQTA_Decoder* OQTA_Decoder_Init(const OQTA_DecoderCreation& creation) {
  std::unique_ptr<OQTA_Decoder> decoder(new (std::nothrow) OQTA_Decoder);
  if (!decoder || !decoder->bits.valid()) return nullptr;
  decoder->state = spsk_decoder_init();
  if (!decoder->state) return nullptr;
  decoder->control.API_sampleRate = CoreRate(creation.sample_rate);
  decoder->control.framesPerPacket = 1;
  return SetLengths(decoder->parameters, creation.sample_rate) ? decoder.release() : nullptr;
}

int OQTA_Decoder_SetPar(OQTA_Decoder* decoder, int type, int32_t value) {
  if (!decoder) return -1;
  SplitBandDecoderParameters& parameters = decoder->parameters;
  switch (static_cast<DecoderParameter>(type)) {
    case DecoderParameter::kApiSampleRate:
      decoder->control.API_sampleRate = value;
      return 0;
    case DecoderParameter::kFramesPerPacket:
      decoder->control.framesPerPacket = value;
      return 0;
    case DecoderParameter::kFirstFrame:
      return 0;
    case DecoderParameter::kHighBandOrder:
      return StoreHighBandOrder(parameters.lpc_order, value);
    case DecoderParameter::kFrameLength:
      return Store(parameters.frame_length, value, kFrameLengths);
    case DecoderParameter::kBandLength:
      return Store(parameters.band_length, value, kBandLengths);
    case DecoderParameter::kSubframeLength:
      return Store(parameters.subframe_length, value, kSubframeLengths);
  }
  return -1;
}

int OQTA_Decoder_GetPar(OQTA_Decoder*, int, int32_t*) { return 0; }

int OQTA_Decoder_Decode(OQTA_Decoder* decoder, int16_t* output, int16_t* sample_count, const uint8_t* payload,
                        int length, int lost) {
  // The length is judged before `lost` is looked at, so even a lost frame needs a length from 1 to
  // kMaxPayload.
  if (!decoder || length <= 0 || length > kMaxPayload) return -1;
  speex_bits_read_from(&*decoder->bits, reinterpret_cast<const char*>(payload), length);
  spsk_decode_process(*decoder->state, &*decoder->bits, output, decoder->control, decoder->parameters,
                      lost != 0);
  *sample_count = static_cast<int16_t>(decoder->parameters.frame_length);
  return 0;
}

int OQTA_Decoder_Uninit(OQTA_Decoder* decoder) {
  if (!decoder) return -1;
  // Frees the state and the bit buffer along with the object; the caller's pointer is dead
  // afterwards.
  delete decoder;
  return 0;
}

}  // namespace oqta
