// Any bytes, as the payloads of a stream. The first byte chooses the rate; each payload has its length in
// front.
#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "codecs/oqta/oqta_interface.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size < 2) return 0;
  const int16_t rate = data[0] & 1 ? 32000 : 16000;
  OqtaDecoderInst* decoder = nullptr;
  if (VoctaRtcOqta_CreateDecoder(&decoder, rate) != 0) return 0;
  ++data;
  --size;
  for (int frame = 0; size > 0 && frame < 50; ++frame) {
    const size_t length = std::min<size_t>(data[0], size - 1);
    std::array<int16_t, 640> samples;
    int16_t type = 0;
    const int count =
        VoctaRtcOqta_Decode(decoder, data + 1, static_cast<int16_t>(length), samples.data(), &type);
    if (count != 0 && count != rate / 50) std::abort();
    data += length + 1;
    size -= length + 1;
  }
  VoctaRtcOqta_FreeDecoder(decoder);
  return 0;
}
