// A run of frames with losses between. The first one's length chooses the bit rate.
#include "codecs/g7221c/test_codec.h"
#include "testing/fuzzing/fuzzer.h"
#include "testing/sounds/sounds.h"

std::vector<FuzzInput> RealInputs() {
  std::vector<FuzzInput> inputs;
  for (const int rate : {24000, 32000, 48000}) {
    inputs.push_back(codec_checks::Join(g7221c::TestCodec(rate).EncodeAll(sounds::Speech(32000, 0.1))));
    inputs.push_back(codec_checks::Join(g7221c::TestCodec(rate).EncodeAll(codec_checks::HardSounds(640))));
  }
  return inputs;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  g7221c::TestCodec(data[0] >= 120  ? 48000
                    : data[0] >= 80 ? 32000
                                    : 24000)
      .DecodeAll(codec_checks::Split({data, size}));
  return 0;
}
