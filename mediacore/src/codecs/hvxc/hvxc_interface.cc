/*
 * Adapts the frame-by-frame encoder and decoder to plain functions on opaque instances. An
 * instance is created, then initialised with a bit rate, then given one frame per call, and freed
 * at the end. Encoder and decoder follow the same pattern and have only the choice of rate in
 * common. A null instance counts as a failure, except when it is freed.
 */
#include "codecs/hvxc/hvxc_interface.h"

#include <memory>
#include <new>

#include "codecs/codec_handle.h"
#include "codecs/codec_version.h"
#include "codecs/hvxc/decoder/dec_par.h"
#include "codecs/hvxc/encoder/enc_par.h"

struct HvxcEncInst {
  CodecHandle<hvxc::HvxcEncoder, hvxc::EncHvxcFree> record{hvxc::EncHvxcOpen()};
};

struct HvxcDecInst {
  CodecHandle<hvxc::HvxcDecoder, hvxc::DecHvxcFree> record{hvxc::DecHvxcOpen()};
};

namespace {

constexpr int kHighRate = 4000;
constexpr int kLowRate = 2000;
// Rate mode 1 in the two bits below the topmost, as StreamHeader divides the byte: 0 01 0 0000.
constexpr uint8_t kHighRateHeader = 0x20;

template <typename Instance>
int Create(Instance** instance) {
  // An instance whose record couldn't be opened is deleted on return, and the caller gets null
  // along with the -1.
  std::unique_ptr<Instance> made(new (std::nothrow) Instance);
  *instance = made && made->record ? made.release() : nullptr;
  return *instance ? 0 : -1;
}

int RateOf(int32_t bit_rate) { return bit_rate == kHighRate ? kHighRate : kLowRate; }

}  // namespace

int VoctaRtcHvxc_CreateEncoder(HvxcEncInst** instance) { return Create(instance); }

int VoctaRtcHvxc_EncoderInit(HvxcEncInst* instance, int32_t bit_rate) {
  // EncHvxcInit needs a place for the header, but it is dropped: the decoder's Init derives its
  // own from the bit rate.
  uint8_t header = 0;
  return instance && hvxc::EncHvxcInit({.bit_rate = RateOf(bit_rate)}, instance->record.get(), &header) == 0
             ? 0
             : -1;
}

int VoctaRtcHvxc_FreeEncoder(HvxcEncInst* instance) {
  delete instance;
  return 0;
}

int VoctaRtcHvxc_Encode(HvxcEncInst* instance, const int16_t* samples, int16_t count, int16_t capacity,
                        uint8_t* payload) {
  int bytes = 0;
  return instance && hvxc::EncHvxcFrame(instance->record.get(), samples, payload, &bytes) == 0 ? bytes : -1;
}

int VoctaRtcHvxc_CreateDecoder(HvxcDecInst** instance) { return Create(instance); }

int VoctaRtcHvxc_DecoderInit(HvxcDecInst* instance, int32_t bit_rate) {
  const hvxc::HvxcDecConfig config{.DPbitRate = static_cast<float>(RateOf(bit_rate))};
  const uint8_t header = bit_rate == kHighRate ? kHighRateHeader : 0;
  return instance && hvxc::DecHvxcInit(config, instance->record.get(), header) == 0 ? 0 : -1;
}

int VoctaRtcHvxc_FreeDecoder(HvxcDecInst* instance) {
  delete instance;
  return 0;
}

int VoctaRtcHvxc_Decode(HvxcDecInst* instance, const uint8_t* payload, int16_t length, int16_t* samples,
                        int16_t* speech_type) {
  *speech_type = 0;
  // A negative length would turn into a huge size in the span below. The speech type is already
  // set by now, so it is 0 after a failure too.
  if (!instance || length < 0) return -1;
  int bits = 0;
  int count = 0;
  const std::span bytes(payload, length);
  return hvxc::DecHvxcFrame(instance->record.get(), bytes, samples, &bits, &count, 1, 1) == 0 ? count : -1;
}

int VoctaRtcHvxc_Version(char* version, int16_t capacity) {
  return CopyCodecVersion("1.0.0\n", version, capacity);
}
