#pragma once

#include <algorithm>

#include "codecs/codec_handle.h"
#include "codecs/isac/fixed/isacfix_interface.h"
#include "testing/codec_checks/codec_checks.h"

namespace isacfix {

// At a bit rate of 0 it is channel-adaptive.
class TestCodec : public codec_checks::Codec {
 public:
  explicit TestCodec(int16_t bit_rate, int16_t frame_ms = 30) : Codec(16 * frame_ms) {
    VrtcIsacfix_Create(Out(instance_));
    VrtcIsacfix_EncoderInit(get(), bit_rate != 0);
    VrtcIsacfix_DecoderInit(get());
    if (bit_rate != 0) VrtcIsacfix_Control(get(), bit_rate, frame_ms);
  }

  IsacFixInstance* get() { return instance_.get(); }

  void Encode(const int16_t* frame, codec_checks::Payload& payload) override {
    payload.resize(600);
    int length = 0;
    for (size_t done = 0; done < frame_length; done += 160)
      length = VrtcIsacfix_Encode(get(), frame + done, payload.data());
    payload.resize(std::max(length, 0));
  }

  void Decode(const codec_checks::Payload& payload, int16_t* frame) override {
    int16_t samples[960], type;
    int count =
        VrtcIsacfix_Decode(get(), payload.data(), static_cast<int16_t>(payload.size()), samples, &type);
    if (count < 0) count = VrtcIsacfix_DecodePlc(get(), samples, static_cast<int16_t>(frame_length / 480));
    std::copy_n(samples, std::min<size_t>(count, frame_length), frame);
  }

 private:
  CodecHandle<IsacFixInstance, VrtcIsacfix_Free> instance_;
};

}  // namespace isacfix
