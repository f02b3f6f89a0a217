// What 10 ms of a conference cost, by the number of users who talk, beside the decoding in it.
#include <benchmark/benchmark.h>

#include <cmath>
#include <cstring>
#include <memory>
#include <vector>

#include "benchmarks/comparison.h"
#include "system_wrappers/tick_time.h"
#include "voice_engine/mixer/output_mixer.h"

namespace VoctaRTC {
namespace {

// Times 10 ms of a conference in two ways: pulled through the mixer, and decoded by one bare
// decoder per user with nothing mixed. Both benchmarks hand a receive and a play callback to
// Converse, which feeds them the packets of a single Talker, the same for each user, and moves a
// fake clock on by 10 ms a block. Talker encodes its voice beforehand, so that work isn't timed.
constexpr int kSampleRateHz = 16000;
constexpr int kBlock = kSampleRateHz / 100;
constexpr int kPackets = 100;  // of 20 ms

CodecInst Opus() {
  CodecInst codec;
  for (int i = 0; AudioCodingModule::Codec(i, &codec) == 0; ++i) {
    if (std::strcmp(codec.name, "OPUS") == 0) break;
  }
  return codec;
}

// Someone who talks: a voice with syllables.
class Talker final : public AudioPacketizationCallback {
 public:
  // The encoder hands its packets to SendData while this loop runs, so the loop counts packets,
  // not blocks.
  Talker() {
    const auto encoder = AudioCodingModule::Create(0);
    encoder->RegisterTransportCallback(this);
    encoder->RegisterSendCodec(Opus());
    AudioFrame frame;
    frame.sample_rate_hz_ = kSampleRateHz;
    frame.samples_per_channel_ = kBlock;
    while (packets.size() < kPackets) {
      for (int i = 0; i < kBlock; ++i, ++frame.timestamp_) {
        const double time = static_cast<double>(frame.timestamp_) / kSampleRateHz;
        double voice = 0;
        // The base is 780 / 2π, about 124 Hz, and harmonic 19 lies near 2.4 kHz. The sum stays
        // below 1.86, so the peak of about 11,100 fits 16 bits.
        for (int harmonic = 1; harmonic < 20; ++harmonic) voice += std::sin(780 * harmonic * time) / harmonic;
        frame.data_[i] = static_cast<int16_t>(6000 * voice * std::abs(std::sin(12 * time)));
      }
      encoder->Add10MsData(frame);
      encoder->Process();
    }
  }

  int32_t SendData(FrameType, uint8_t, uint32_t, std::span<const uint8_t> payload,
                   const RTPFragmentationHeader*) override {
    packets.emplace_back(payload.begin(), payload.end());
    return 0;
  }

  std::vector<std::vector<uint8_t>> packets;
};

// Calls `receive` for each user with each packet, and `play` every 10 ms.
void Converse(benchmark::State& state, auto receive, auto play) {
  TickTime::UseFakeClock(1000);
  const Talker talker;
  uint32_t block = 0;
  const auto converse = [&] {
    // Block 6 brings packet 3 with timestamp 960 and sequence number 3; odd blocks bring nothing,
    // as a packet lasts two. After 100 packets the payloads start over, while timestamps and
    // sequence numbers go on.
    for (uint32_t uid = 1; block % 2 == 0 && uid <= state.range(0); ++uid) {
      receive(uid, talker.packets[block / 2 % kPackets], block * kBlock, static_cast<uint16_t>(block / 2));
    }
    play();
    ++block;
    TickTime::AdvanceFakeClock(10);
  };
  // One second goes by untimed, so the measured loop doesn't start on empty buffers.
  for (int i = 0; i < 100; ++i) converse();
  for (auto _ : state) converse();
  TickTime::UseRealClock();
}

void BM_Conference(benchmark::State& state) {
  const auto near_end = AudioProcessing::Create(1);
  Statistics engine(1);
  OutputMixer mixer(1, *near_end, engine);
  const int payload_type = Opus().payload_type;
  std::vector<int16_t> heard(480);
  uint32_t written = 0;
  Converse(
      state,
      [&](uint32_t uid, const std::vector<uint8_t>& payload, uint32_t timestamp, uint16_t sequence_number) {
        mixer.PushPayload(uid, payload, payload_type, timestamp, sequence_number, 1);
      },
      [&] { mixer.PullMixedData(480, 2, 1, 48000, heard.data(), written); });
}

void BM_DecodingAlone(benchmark::State& state) {
  std::vector<std::unique_ptr<AudioCodingModule>> users;
  const CodecInst codec = Opus();
  for (int i = 0; i < state.range(0); ++i) {
    users.push_back(AudioCodingModule::Create(i));
    users.back()->RegisterReceiveCodec(codec);
  }
  AudioFrame frame;
  Converse(
      state,
      [&](uint32_t uid, const std::vector<uint8_t>& payload, uint32_t timestamp, uint16_t sequence_number) {
        // Users count from 1, decoders from 0.
        users[uid - 1]->IncomingPayload(payload, static_cast<uint8_t>(codec.payload_type), timestamp,
                                        sequence_number);
      },
      [&] {
        for (auto& user : users) user->PlayoutData10Ms(kSampleRateHz, &frame);
      });
}

BENCHMARK(BM_Conference)->Arg(3)->Arg(50)->Arg(500)->Unit(benchmark::kMicrosecond);
BENCHMARK(BM_DecodingAlone)->Arg(3)->Arg(50)->Arg(500)->Unit(benchmark::kMicrosecond);

using namespace comparison;
// These names must match the functions and arguments registered above.
const Rows kRows = {
    {"Conference of 3 / its decoding", "BM_Conference/3", "BM_DecodingAlone/3"},
    {"Conference of 500 / its decoding", "BM_Conference/500", "BM_DecodingAlone/500"},
};

}  // namespace
}  // namespace VoctaRTC
