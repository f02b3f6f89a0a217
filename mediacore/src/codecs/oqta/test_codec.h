/*
 * Puts an encoder and a decoder behind the interface of the shared codec checks, in frames of 320
 * samples. Both states last as long as the object and change with each call, so frames have to be
 * passed in order.
 */
#pragma once

#include <memory>

#include "codecs/oqta/decoder/decoder.h"
#include "codecs/oqta/encoder/encoder.h"
#include "codecs/oqta/sdk.h"
#include "testing/codec_checks/codec_checks.h"

namespace oqta {

// The core at 16 kHz.
class TestCodec : public codec_checks::Codec {
 public:
  TestCodec(int bit_rate, int complexity)
      : Codec(kFrame), control_{kRate, kRate, kFrame, bit_rate, 0, complexity, 1, 0, 0} {
    // Takes what the initialisation may write, so that control_ keeps the constructor's settings.
    OQTA_SDK_EncControlStruct defaults;
    OQTA_SDK_InitEncoder(encoder_.get(), &defaults);
    OQTA_SDK_InitDecoder(decoder_.get());
  }

  void Encode(const int16_t* frame, codec_checks::Payload& payload) override {
    // The room in the payload before the call, the length of the packet after it.
    int16_t bytes = 1250;
    int16_t refresh = 0;
    payload.resize(bytes);
    OQTA_SDK_Encode(encoder_.get(), &control_, frame, kFrame, payload.data(), &bytes, &refresh);
    payload.resize(bytes);
  }

  void Decode(const codec_checks::Payload& payload, int16_t* frame) override {
    int16_t count = 0;
    // An empty payload counts as a lost frame.
    OQTA_SDK_Decode(decoder_.get(), &decoder_control_, payload.empty(), payload.data(),
                    static_cast<int>(payload.size()), frame, &count);
  }

 private:
  static constexpr int kRate = 16000;
  static constexpr int kFrame = kRate / 50;

  OQTA_SDK_EncControlStruct control_;
  OQTA_SDK_DecControlStruct decoder_control_{kRate};
  std::unique_ptr<EncoderState> encoder_ = std::make_unique<EncoderState>();
  std::unique_ptr<DecoderState> decoder_ = std::make_unique<DecoderState>();
};

}  // namespace oqta
