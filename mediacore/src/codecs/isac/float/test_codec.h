/*
 * Wraps an encoder and a decoder in one instance behind the interface of the codec checks. The
 * constructor sets the sampling rates before it initialises either side, and sets rate and frame
 * length last, if a bit rate is given.
 */
#pragma once

#include <algorithm>

#include "codecs/codec_handle.h"
#include "codecs/isac/float/isac_interface.h"
#include "testing/codec_checks/codec_checks.h"

namespace isac {

// At a bit rate of 0 it is channel-adaptive.
class TestCodec : public codec_checks::Codec {
 public:
  explicit TestCodec(int bit_rate, int16_t frame_ms = 30, uint16_t hz = 16000)
      : Codec(frame_ms * hz / 1000), block_(hz / 100) {
    VrtcIsac_Create(Out(instance_));
    VrtcIsac_SetEncSampRate(get(), hz);
    // The decoder's rate is capped, so at 48000 Hz input it runs at 32000.
    VrtcIsac_SetDecSampRate(get(), std::min<uint16_t>(hz, 32000));
    VrtcIsac_EncoderInit(get(), bit_rate != 0);
    VrtcIsac_DecoderInit(get());
    if (bit_rate != 0) VrtcIsac_Control(get(), bit_rate, frame_ms);
  }

  IsacInstance* get() { return instance_.get(); }

  // Feeds the frame in blocks of 10 ms, three for 30 ms, and keeps the last call's length. A
  // negative one leaves an empty payload.
  void Encode(const int16_t* frame, codec_checks::Payload& payload) override {
    payload.resize(600);
    int length = 0;
    for (size_t done = 0; done < frame_length; done += block_)
      length = VrtcIsac_Encode(get(), frame + done, payload.data());
    payload.resize(std::max(length, 0));
  }

  // If decoding fails, concealment supplies the samples. No more than one frame is copied out.
  void Decode(const codec_checks::Payload& payload, int16_t* frame) override {
    int16_t samples[1920], type;
    int count = decode(get(), payload.data(), static_cast<int16_t>(payload.size()), samples, &type);
    if (count < 0) count = VrtcIsac_DecodePlc(get(), samples, 2);
    std::copy_n(samples, std::min<size_t>(count, frame_length), frame);
  }

  // A test may put another function of the same signature here.
  decltype(&VrtcIsac_Decode) decode = VrtcIsac_Decode;

 private:
  const size_t block_;
  CodecHandle<IsacInstance, VrtcIsac_Free> instance_;
};

}  // namespace isac
