// A run of payloads of both frame lengths. An empty one is a loss; one of a single byte is a gap that a
// jitter buffer has concealed, and switches the enhancer by its lowest bit.
#include <array>

#include "codecs/ilbc/records.h"
#include "codecs/ilbc/test_codec.h"
#include "testing/fuzzing/fuzzer.h"
#include "testing/sounds/sounds.h"

std::vector<FuzzInput> RealInputs() {
  std::vector<FuzzInput> inputs;
  for (const int16_t frame_ms : {20, 30}) {
    for (const auto& sound : {sounds::Speech(8000, 0.24), codec_checks::HardSounds(240)}) {
      codec_checks::Payloads payloads = ilbc::TestCodec(frame_ms).EncodeAll(sound);
      payloads[2] = {};
      payloads[4] = {1};
      inputs.push_back(codec_checks::Join(payloads));
    }
  }
  return inputs;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  ilbc::TestCodec codec(20);
  std::array<int16_t, 3 * ilbc::kMaxFrameLength> samples;
  for (const codec_checks::Payload& payload : codec_checks::Split({data, size})) {
    if (payload.size() == 1) {
      VrtcIlbcfix_NetEqPlc(codec.decoder.get(), nullptr, 1);
      codec.decoder->enhancer_on = payload[0] & 1;
    } else {
      codec.Decode(payload, samples.data());
    }
  }
  return 0;
}
