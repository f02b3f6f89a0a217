/*
 * Puts the codec's C interface behind the common codec checks. The constructor creates an encoder
 * and a decoder and initialises both with the same bit rate; Encode and Decode then pass single
 * frames of 160 samples through them.
 */
#pragma once

#include <algorithm>

#include "codecs/codec_handle.h"
#include "codecs/hvxc/hvxc_interface.h"
#include "testing/codec_checks/codec_checks.h"

namespace hvxc {

class TestCodec : public codec_checks::Codec {
 public:
  explicit TestCodec(int bit_rate) : Codec(160) {
    VoctaRtcHvxc_CreateEncoder(Out(encoder));
    VoctaRtcHvxc_EncoderInit(encoder.get(), bit_rate);
    VoctaRtcHvxc_CreateDecoder(Out(decoder));
    VoctaRtcHvxc_DecoderInit(decoder.get(), bit_rate);
  }

  void Encode(const int16_t* frame, codec_checks::Payload& payload) override {
    payload.resize(10);
    // The encoder needs the ten bytes to be there before it writes; the payload is then cut to the
    // length it returns.
    payload.resize(VoctaRtcHvxc_Encode(encoder.get(), frame, 160, 10, payload.data()));
  }

  // The codec has no concealment: where the decoder refuses a payload, the frame is silence.
  void Decode(const codec_checks::Payload& payload, int16_t* frame) override {
    int16_t type;
    std::fill_n(frame, frame_length, 0);
    // An empty payload doesn't reach the decoder, whose state stays as the last frame left it.
    if (payload.empty()) return;
    VoctaRtcHvxc_Decode(decoder.get(), payload.data(), static_cast<int16_t>(payload.size()), frame, &type);
  }

  CodecHandle<HvxcEncInst, VoctaRtcHvxc_FreeEncoder> encoder;
  CodecHandle<HvxcDecInst, VoctaRtcHvxc_FreeDecoder> decoder;
};

}  // namespace hvxc
