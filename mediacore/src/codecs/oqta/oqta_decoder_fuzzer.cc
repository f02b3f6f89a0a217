// Any bytes, as the payloads of a stream. The first byte chooses the rate, and whether the rest is payloads
// (each with its length in front) or damage to real ones (pairs of place and value).
#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <span>
#include <vector>

#include "codecs/oqta/oqta_interface.h"
#include "testing/fuzzing/fuzzer.h"
#include "testing/sounds/sounds.h"

namespace {

using Payload = std::vector<uint8_t>;

std::vector<Payload> RealPayloads(int16_t rate) {
  const auto speech = sounds::Speech(rate, 0.8);
  const int16_t length = rate / 50;
  OqtaEncoderInst* encoder = nullptr;
  VoctaRtcOqta_CreateEncoder(&encoder, rate, 18000, 1);
  std::vector<Payload> payloads;
  for (size_t start = 0; start + length <= speech.size(); start += length) {
    // Two bytes per sample is the room that the encoder may fill; the resize cuts the payload to
    // what it wrote.
    Payload& payload = payloads.emplace_back(2 * length);
    int16_t refresh = 0;
    payload.resize(VoctaRtcOqta_Encode(encoder, &speech[start], length, 0, payload.data(), &refresh));
  }
  VoctaRtcOqta_FreeEncoder(encoder);
  return payloads;
}

class Decoder {
 public:
  explicit Decoder(int16_t rate) : rate_(rate) { VoctaRtcOqta_CreateDecoder(&instance_, rate); }
  ~Decoder() { VoctaRtcOqta_FreeDecoder(instance_); }
  void Decode(std::span<const uint8_t> payload) {
    std::array<int16_t, 640> samples;
    int16_t type = 0;
    const int count = VoctaRtcOqta_Decode(instance_, payload.data(), static_cast<int16_t>(payload.size()),
                                          samples.data(), &type);
    // A frame is 320 or 640 samples and a refused payload gives 0; abort shows the fuzzer anything
    // else as a crash.
    if (count != 0 && count != rate_ / 50) std::abort();
  }

 private:
  const int16_t rate_;
  OqtaDecoderInst* instance_ = nullptr;
};

}  // namespace

std::vector<FuzzInput> RealInputs() {
  std::vector<FuzzInput> inputs = {{2}, {3}};
  for (const uint8_t wide : {0, 1}) {
    // A first byte of 0 or 1 leaves bit 1 clear, so these inputs are read as payloads with
    // lengths. One byte is enough for a length: 18000 bit/s is about 45 bytes in 20 ms.
    FuzzInput& input = inputs.emplace_back(1, wide);
    for (const Payload& payload : RealPayloads(wide ? 32000 : 16000)) {
      input.push_back(static_cast<uint8_t>(payload.size()));
      input.insert(input.end(), payload.begin(), payload.end());
    }
  }
  return inputs;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
  if (size < 2) return 0;
  const int wide = bytes[0] & 1;
  Decoder decoder(wide ? 32000 : 16000);
  std::span<const uint8_t> data(bytes + 1, size - 1);
  if (bytes[0] & 2) {
    // Encoded once, by the first input that gets here. The loop works on copies, so damage ends
    // with its input.
    static const std::vector<Payload> real[] = {RealPayloads(16000), RealPayloads(32000)};
    for (Payload payload : real[wide]) {
      if (data.size() >= 2) {
        // The place wraps: 200 in a payload of 45 bytes hits byte 20. Once the pairs run out, the
        // remaining payloads go in unchanged.
        payload[data[0] % payload.size()] = data[1];
        data = data.subspan(2);
      }
      decoder.Decode(payload);
    }
    return 0;
  }
  for (int frame = 0; !data.empty() && frame < 50; ++frame) {
    // A length beyond the end is cut: 200 with 3 bytes left gives 3. Length 0 still uses up its
    // own byte, so the loop moves on.
    const size_t length = std::min<size_t>(data[0], data.size() - 1);
    decoder.Decode(data.subspan(1, length));
    data = data.subspan(length + 1);
  }
  return 0;
}
