// Packets of any codec, in any order, with any payload, must never harm the receiver.

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "modules/audio_coding/codecs/acm_codec_database.h"
#include "modules/audio_coding/neteq/neteq.h"
#include "system_wrappers/logging/trace.h"
#include "testing/fuzzing/fuzzer.h"
#include "testing/sounds/sounds.h"

namespace VoctaRTC {
namespace {

// What each round reads: a codec, a step of the sequence number and of the timestamp in units of 10 ms, the
// payload's length, how many blocks are played, and the playout mode with a jump of the timestamp.
constexpr size_t kRoundBytes = 6;

void Receive(std::span<const uint8_t> data) {
  using acm2::ACMCodecDB;
  const auto neteq = NetEq::Create({.max_packets_in_buffer = 20});
  neteq->EnableVad();
  std::array<uint8_t, ACMCodecDB::kNumCodecs> types;
  for (int id = 0; id < ACMCodecDB::kNumCodecs; ++id) {
    CodecInst codec;
    ACMCodecDB::Codec(id, &codec);
    types[id] = static_cast<uint8_t>(codec.payload_type);
    neteq->RegisterPayloadType(ACMCodecDB::NetEQDecoders()[id], types[id]);
  }

  RTPHeader header;
  while (data.size() >= kRoundBytes) {
    header.payload_type = static_cast<uint8_t>(types[data[0] % types.size()] | (data[0] & 0x80));
    header.sequence_number += static_cast<int8_t>(data[1]);
    header.timestamp += static_cast<int8_t>(data[2]) * 160;
    const size_t length = data[3];
    const int blocks = data[4] % 8;
    neteq->SetDtxMode(data[4] > 200 ? kDtxMode2 : kDtxMode0);
    neteq->SetPlayoutMode(static_cast<NetEqPlayoutMode>(data[5] & 3));
    if (data[5] & 0x80) header.timestamp += 1u << (data[5] >> 2 & 31);
    data = data.subspan(kRoundBytes);
    const std::span<const uint8_t> payload = data.first(std::min(length, data.size()));
    neteq->InsertPacket(header, payload, header.timestamp);
    data = data.subspan(payload.size());
    for (int i = 0; i < blocks; ++i) {
      std::array<int16_t, 960> samples;
      int samples_per_channel;
      int channels;
      neteq->GetAudio(samples, &samples_per_channel, &channels, nullptr);
    }
  }
}

}  // namespace
}  // namespace VoctaRTC

std::vector<FuzzInput> RealInputs() {
  // A steady stream for each codec of the table; its payloads are pieces of a vowel as they lie in memory.
  const std::vector<int16_t> vowel = sounds::Vowel(80, 200, 8000);
  const auto* payload = reinterpret_cast<const uint8_t*>(vowel.data());
  std::vector<FuzzInput> inputs(VoctaRTC::acm2::ACMCodecDB::kNumCodecs);
  for (uint8_t codec = 0; codec < inputs.size(); ++codec) {
    for (int packet = 0; packet < 8; ++packet) {
      const uint8_t length = packet % 4 == 3 ? 10 : 160;
      inputs[codec].insert(inputs[codec].end(), {codec, 1, 2, length, 2, 0});
      inputs[codec].insert(inputs[codec].end(), payload, payload + length);
    }
  }
  return inputs;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  VoctaRTC::Trace::level_filter_ = 0;
  VoctaRTC::Receive({data, size});
  return 0;
}
