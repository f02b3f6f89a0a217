/*
 * Narrows the G.722 codec to 64 kbit/s without options, so each pair of samples makes one byte,
 * and turns its null results into -1. Instances come from the create functions, may be restarted
 * by the init functions and must go back through the matching free function.
 */
#include "codecs/g722/g722_interface.h"

#include "codecs/codec_version.h"
#include "codecs/g722/g722_codec.h"

namespace {

constexpr int kRate = 64000;

}  // namespace

int VoctaRtcG722_CreateEncoder(G722EncInst** instance) {
  *instance = VoctaRtc_g722_encode_init(nullptr, kRate, 0);
  return *instance == nullptr ? -1 : 0;
}

int VoctaRtcG722_EncoderInit(G722EncInst* instance) {
  // Null has to be stopped first: the codec would take it as a request for a new state, and the
  // pointer to that would be lost.
  return instance == nullptr || VoctaRtc_g722_encode_init(instance, kRate, 0) == nullptr ? -1 : 0;
}

int VoctaRtcG722_FreeEncoder(G722EncInst* instance) { return VoctaRtc_g722_encode_release(instance); }

int VoctaRtcG722_Encode(G722EncInst* instance, const int16_t* samples, int16_t count, uint8_t* codes) {
  return VoctaRtc_g722_encode(instance, codes, samples, count);
}

int VoctaRtcG722_CreateDecoder(G722DecInst** instance) {
  *instance = VoctaRtc_g722_decode_init(nullptr, kRate, 0);
  return *instance == nullptr ? -1 : 0;
}

int VoctaRtcG722_DecoderInit(G722DecInst* instance) {
  return instance == nullptr || VoctaRtc_g722_decode_init(instance, kRate, 0) == nullptr ? -1 : 0;
}

int VoctaRtcG722_FreeDecoder(G722DecInst* instance) { return VoctaRtc_g722_decode_release(instance); }

int VoctaRtcG722_Decode(G722DecInst* instance, const uint8_t* codes, int16_t length, int16_t* samples,
                        int16_t* speech_type) {
  *speech_type = 1;
  return VoctaRtc_g722_decode(instance, samples, codes, length);
}

int VoctaRtcG722_Version(char* version, int16_t capacity) {
  return CopyCodecVersion("2.0.0\n", version, capacity);
}
