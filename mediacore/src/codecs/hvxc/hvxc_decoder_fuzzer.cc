// A run of payloads with losses between, for decoders of both rates.
#include "codecs/hvxc/test_codec.h"
#include "testing/fuzzing/fuzzer.h"
#include "testing/sounds/sounds.h"

std::vector<FuzzInput> RealInputs() {
  return {codec_checks::Join(hvxc::TestCodec(4000).EncodeAll(sounds::Speech(8000, 0.6)))};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  hvxc::TestCodec(size % 2 == 0 ? 2000 : 4000).DecodeAll(codec_checks::Split({data, size}));
  return 0;
}
