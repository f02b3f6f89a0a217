// A run of packets with losses between, for an adaptive codec that also sends, with every call that reads
// one.
#include "codecs/isac/float/test_codec.h"
#include "codecs/isac/format/layers.h"
#include "testing/fuzzing/fuzzer.h"
#include "testing/sounds/sounds.h"

using isac::TestCodec;

std::vector<FuzzInput> RealInputs() {
  return {codec_checks::Join(TestCodec(20000).EncodeAll(sounds::Speech(16000, 0.4))),
          codec_checks::Join(TestCodec(14000, 60).EncodeAll(sounds::Speech(16000, 0.4))),
          codec_checks::Join(TestCodec(38000, 30, 32000).EncodeAll(sounds::Speech(32000, 0.2))),
          codec_checks::Join(TestCodec(50000, 30, 32000).EncodeAll(sounds::Speech(32000, 0.2)))};
}

// Chance finds no CRC: where a byte could be the length of a last layer, it gets the right one.
void Seal(codec_checks::Payload& packet) {
  for (int start = 0; start + isac::kLayerOverhead < std::ssize(packet); ++start) {
    if (packet[start] != std::ssize(packet) - start) continue;
    isac::SealUpperBand(&packet[start], packet[start] - isac::kLayerOverhead);
    return;
  }
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  TestCodec codec(0, 30, size % 3 == 0 ? 16000 : 32000);
  int16_t samples[960] = {}, value;
  uint16_t sequence_number = 0;
  uint32_t time = 0;
  for (codec_checks::Payload& packet : codec_checks::Split({data, size})) {
    Seal(packet);
    const auto length = static_cast<int16_t>(packet.size());
    time += packet.empty() ? 0x3000000 : packet.back() << packet.front() % 16;
    ++sequence_number;
    VrtcIsac_ReadFrameLen(codec.get(), packet.data(), length, &value);
    VrtcIsac_ReadBwIndex(packet.data(), length, &value);
    VrtcIsac_UpdateBwEstimate(codec.get(), packet.data(), length, sequence_number, 480 * sequence_number,
                              time);
    VrtcIsac_GetDownLinkBwIndex(codec.get(), &value, &value);
    codec.decode = length % 4 == 0 ? VrtcIsac_DecodeRcu : VrtcIsac_Decode;
    codec.Decode(packet, samples);
  }
  codec_checks::Payload answer;
  codec.Encode(samples, answer);
  return 0;
}
