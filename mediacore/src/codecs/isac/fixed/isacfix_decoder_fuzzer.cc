// A run of payloads with losses between, for a pure receiver, with every call that reads one.
#include "codecs/isac/fixed/test_codec.h"
#include "testing/fuzzing/fuzzer.h"
#include "testing/sounds/sounds.h"

// One seed has 60 ms packets, so that mutations start from real payloads of both kinds.
std::vector<FuzzInput> RealInputs() {
  const codec_checks::Signal speech = sounds::Speech(16000, 0.5);
  return {codec_checks::Join(isacfix::TestCodec(20000).EncodeAll(speech)),
          codec_checks::Join(isacfix::TestCodec(14000, 60).EncodeAll(speech))};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  CodecHandle<IsacFixInstance, VrtcIsacfix_Free> codec;
  VrtcIsacfix_Create(Out(codec));
  VrtcIsacfix_DecoderInit(codec.get());
  int16_t samples[960], value;
  uint16_t sequence_number = 0;
  uint32_t time = 0;
  for (const codec_checks::Payload& payload : codec_checks::Split({data, size})) {
    const auto length = static_cast<int16_t>(payload.size());
    // The first and last bytes choose the gap: 18 and 3 give 3 << 2, or 12 samples. A lost packet
    // adds some 52 minutes at 16 kHz, so 86 of them wrap the 32-bit clock.
    time += payload.empty() ? 0x3000000 : payload.back() << payload.front() % 16;
    VrtcIsacfix_ReadFrameLen(payload.data(), length, &value);
    VrtcIsacfix_ReadBwIndex(payload.data(), length, &value);
    VrtcIsacfix_UpdateBwEstimate1(codec.get(), payload.data(), length, ++sequence_number, time);
    VrtcIsacfix_GetDownLinkBwIndex(codec.get(), &value);
    // An empty payload is refused and so takes the same path as a damaged one. Odd lengths conceal
    // two frames, which fill all 960 samples.
    if (VrtcIsacfix_Decode(codec.get(), payload.data(), length, samples, &value) < 0)
      VrtcIsacfix_DecodePlc(codec.get(), samples, 1 + length % 2);
  }
  return 0;
}
