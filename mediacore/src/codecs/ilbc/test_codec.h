/*
 * Runs an encoder and a decoder of one frame length behind the interface of the shared codec
 * checks, which drive them frame by frame. An empty payload stands for a lost frame, which the
 * decoder conceals.
 */
#pragma once

#include "codecs/codec_handle.h"
#include "codecs/ilbc/ilbc_interface.h"
#include "testing/codec_checks/codec_checks.h"

namespace ilbc {

class TestCodec : public codec_checks::Codec {
 public:
  explicit TestCodec(int16_t frame_ms) : Codec(8 * frame_ms) {
    VrtcIlbcfix_EncoderCreate(Out(encoder));
    VrtcIlbcfix_EncoderInit(encoder.get(), frame_ms);
    VrtcIlbcfix_DecoderCreate(Out(decoder));
    VrtcIlbcfix_DecoderInit(decoder.get(), frame_ms);
  }

  void Encode(const int16_t* frame, codec_checks::Payload& payload) override {
    // 50 bytes hold a frame of 30 ms; one of 20 ms is then cut to its 38.
    payload.resize(50);
    payload.resize(
        VrtcIlbcfix_Encode(encoder.get(), frame, static_cast<int16_t>(frame_length), payload.data()));
  }

  void Decode(const codec_checks::Payload& payload, int16_t* frame) override {
    int16_t type;
    if (payload.empty()) {
      VrtcIlbcfix_DecodePlc(decoder.get(), frame, 1);
    } else {
      VrtcIlbcfix_Decode(decoder.get(), payload.data(), static_cast<int16_t>(payload.size()), frame, &type);
    }
  }

  CodecHandle<IlbcEncoderRecord, VrtcIlbcfix_EncoderFree> encoder;
  CodecHandle<IlbcDecoderRecord, VrtcIlbcfix_DecoderFree> decoder;
};

}  // namespace ilbc
