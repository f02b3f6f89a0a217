// Packets of any codec, in any order, with any payload, must never harm the receiver.

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "modules/audio_coding/acm2/acm_codec_database.h"
#include "modules/audio_coding/neteq/neteq.h"
#include "system_wrappers/trace.h"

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

  VrtcRTPHeader header;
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

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  VoctaRTC::Trace::level_filter_ = 0;
  VoctaRTC::Receive({data, size});
  return 0;
}
