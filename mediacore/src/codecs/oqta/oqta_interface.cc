/*
 * Maps plain function calls onto the codec's encoder and decoder objects, with one object behind
 * each handle. Creation makes the object, wraps it, and releases it again if no handle can be had.
 * Encoding, decoding and setting DTX go straight to the object, so they need a handle whose
 * creation returned 0; freeing takes null as well.
 */
#include "codecs/oqta/oqta_interface.h"

#include <algorithm>
#include <new>

#include "codecs/codec_version.h"
#include "codecs/oqta/sdk_api.h"

struct OqtaEncoderInst {
  oqta::OQTA_Encoder* object;
};

struct OqtaDecoderInst {
  oqta::OQTA_Decoder* object;
};

namespace {

// Sets *instance in either case, to null on failure. The object stays the caller's to release
// then, and nothrow turns a lack of memory into -1.
template <class Instance, class Object>
int Hold(Instance** instance, Object* object) {
  *instance = object ? new (std::nothrow) Instance{object} : nullptr;
  return *instance ? 0 : -1;
}

}  // namespace

int VoctaRtcOqta_CreateEncoder(OqtaEncoderInst** instance, int16_t sample_rate, int32_t bit_rate,
                               int16_t low_power) {
  oqta::OQTA_Encoder* object = oqta::OQTA_Encoder_Init({low_power ? 1 : 3, bit_rate, sample_rate, 0});
  const int result = Hold(instance, object);
  if (result != 0) oqta::OQTA_Encoder_Uninit(object);
  return result;
}

// Sets DTX alone, and returns 0 whatever the object answers.
int VoctaRtcOqta_EncoderInit(OqtaEncoderInst* instance, int16_t dtx) {
  oqta::OQTA_Encoder_SetPar(instance->object, static_cast<int>(oqta::EncoderParameter::kDtx), dtx);
  return 0;
}

int VoctaRtcOqta_FreeEncoder(OqtaEncoderInst* instance) {
  if (instance) oqta::OQTA_Encoder_Uninit(instance->object);
  delete instance;
  return 0;
}

// The unnamed buffer size goes unused: 640 samples imply room for 1280 bytes.
int VoctaRtcOqta_Encode(OqtaEncoderInst* instance, const int16_t* samples, int16_t sample_count, int16_t,
                        uint8_t* output, int16_t* dtx_refresh) {
  return static_cast<int16_t>(
      oqta::OQTA_Encoder_Encode(instance->object, samples, output, 2 * sample_count, dtx_refresh));
}

int VoctaRtcOqta_CreateDecoder(OqtaDecoderInst** instance, int16_t sample_rate) {
  oqta::OQTA_Decoder* object = oqta::OQTA_Decoder_Init({0, sample_rate});
  const int result = Hold(instance, object);
  if (result != 0) oqta::OQTA_Decoder_Uninit(object);
  return result;
}

// Leaves the decoder's state as it is; starting afresh takes a new instance.
int VoctaRtcOqta_DecoderInit(OqtaDecoderInst*) { return 0; }

int VoctaRtcOqta_FreeDecoder(OqtaDecoderInst* instance) {
  if (instance) oqta::OQTA_Decoder_Uninit(instance->object);
  delete instance;
  return 0;
}

int VoctaRtcOqta_Decode(OqtaDecoderInst* instance, const uint8_t* payload, int16_t length, int16_t* samples,
                        int16_t* speech_type) {
  *speech_type = 0;
  // Starts at 0, so a call that writes no count yields no samples.
  int16_t sample_count = 0;
  oqta::OQTA_Decoder_Decode(instance->object, samples, &sample_count, payload, length, 0);
  return sample_count;
}

int VoctaRtcOqta_Version(char* version, int16_t length) {
  return CopyCodecVersion("1.0.0\n", version, length);
}
