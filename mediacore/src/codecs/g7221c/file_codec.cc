/*
 * Fits the typed functions of the codec's interface into a table of functions that take untyped
 * instances, by casting each instance back to its type and limiting lengths to 16 bits.
 */
#include "codecs/g7221c/file_codec.h"

#include "codecs/g7221c/g7221c_interface.h"
#include "common_audio/signal_processing/fixed_point.h"

namespace g7221c {
namespace {

G7221CEncInst* AsEncoder(void* instance) { return static_cast<G7221CEncInst*>(instance); }
G7221CDecInst* AsDecoder(void* instance) { return static_cast<G7221CDecInst*>(instance); }

// The creating function is a template argument, so each use is a plain function that fits the
// table. A failure still stores the null pointer.
template <typename Instance, int (*kCreate)(Instance**)>
int Create(void** instance) {
  Instance* created = nullptr;
  const int result = kCreate(&created);
  *instance = created;
  return result;
}

}  // namespace

const VoctaRTC::G7221cCodec kFileCodec = {
    .create_encoder = Create<G7221CEncInst, VoctaRtcG7221C_CreateEncoder>,
    .encoder_init = [](void* instance,
                       int rate) { return VoctaRtcG7221C_EncoderInit(AsEncoder(instance), rate); },
    .encode =
        [](void* instance, const int16_t* samples, int count, void* out) {
          // Limited rather than cut to 16 bits: 65856 would otherwise pass as 320 samples, while
          // 32767 is refused as more than a frame.
          return VoctaRtcG7221C_Encode(AsEncoder(instance), samples, spl::Sat16(count),
                                       static_cast<uint8_t*>(out));
        },
    .free_encoder = [](void* instance) { return VoctaRtcG7221C_FreeEncoder(AsEncoder(instance)); },
    .create_decoder = Create<G7221CDecInst, VoctaRtcG7221C_CreateDecoder>,
    .decoder_init = [](void* instance,
                       int rate) { return VoctaRtcG7221C_DecoderInit(AsDecoder(instance), rate); },
    .decode =
        [](void* instance, const void* frame, int length, int16_t* out) {
          return VoctaRtcG7221C_Decode(AsDecoder(instance), static_cast<const uint8_t*>(frame),
                                       spl::Sat16(length), out);
        },
    .free_decoder = [](void* instance) { return VoctaRtcG7221C_FreeDecoder(AsDecoder(instance)); },
};

}  // namespace g7221c
