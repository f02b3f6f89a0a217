/*
 * Puts an encoder and a decoder of one bit rate behind the common interface for codec checks, with
 * a frame of 640 samples per call.
 */
#pragma once

#include <array>

#include "codecs/codec_handle.h"
#include "codecs/g7221c/g7221c_interface.h"
#include "testing/codec_checks/codec_checks.h"

namespace g7221c {

class TestCodec : public codec_checks::Codec {
 public:
  explicit TestCodec(int bit_rate) : Codec(640) {
    VoctaRtcG7221C_CreateEncoder(Out(encoder));
    VoctaRtcG7221C_EncoderInit(encoder.get(), bit_rate);
    VoctaRtcG7221C_CreateDecoder(Out(decoder));
    // Initialising returns words of 16 bits, so 30 words make 60 bytes.
    frame_bytes = 2 * VoctaRtcG7221C_DecoderInit(decoder.get(), bit_rate);
  }

  void Encode(const int16_t* frame, codec_checks::Payload& payload) override {
    payload.resize(frame_bytes);
    // The payload has to have its full size before the call, and is then cut to what was written.
    payload.resize(VoctaRtcG7221C_Encode(encoder.get(), frame, 640, payload.data()));
  }

  // The decoder knows no loss, only bad frames: this one begins with a power that there isn't.
  void Decode(const codec_checks::Payload& payload, int16_t* frame) override {
    // Six ones read as 63 - 15 = 48, above the highest power, 24. Its 120 bytes suffice for each
    // bit rate.
    static constexpr std::array<uint8_t, 120> kBadFrame = {0xFF, 0xFF};
    VoctaRtcG7221C_Decode(decoder.get(), payload.size() < frame_bytes ? kBadFrame.data() : payload.data(), 0,
                          frame);
  }

  CodecHandle<G7221CEncInst, VoctaRtcG7221C_FreeEncoder> encoder;
  CodecHandle<G7221CDecInst, VoctaRtcG7221C_FreeDecoder> decoder;
  size_t frame_bytes;
};

}  // namespace g7221c
