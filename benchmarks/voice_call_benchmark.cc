// What 10 ms of a call cost one party, from its microphone to the network and from there to its loudspeaker,
// beside the codec alone doing the same work.
//
//   delay_ms   from mouth to ear, over a network without delay
//   growth_kb  memory that the call took from its first to its last second
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <array>
#include <cstring>

#include "codecs/codec_handle.h"
#include "codecs/opus/opus_interface.h"
#include "codecs/oqta/test_speech.h"
#include "system_wrappers/tick_time.h"
#include "voice_engine/test_engine.h"

namespace VoctaRTC {
namespace {

constexpr int kBlocksPerSecond = 100;

CodecInst CodecNamed(const char* name) {
  CodecInst codec;
  for (int i = 0; AudioCodingModule::Codec(i, &codec) == 0; ++i) {
    if (std::strcmp(codec.name, name) == 0) break;
  }
  return codec;
}

// Two parties, of whom one talks and one listens: together they do one party's work.
class Call final : public ChETransport {
 public:
  explicit Call(const char* codec) {
    TickTime::UseFakeClock(100'000);
    for (TestEngine* engine : {&talker_, &listener_}) {
      (*engine)->base.Init();
      (*engine)->codec.SetSendCodec(CodecNamed(codec));
      (*engine)->base.StartPlayout();
      (*engine)->base.StartSend();
    }
    talker_->network.RegisterChETransport(*this);
  }
  ~Call() override { TickTime::UseRealClock(); }

  int SendPacket(const void* packet, uint16_t length, uint32_t payload_type, SpeechFlag,
                 uint32_t timestamp) override {
    return listener_->network.ReceivedRawPacket(1, packet, length, static_cast<int>(payload_type), timestamp,
                                                sequence_number_++);
  }

  TestDevice::Block Step(const TestDevice::Block& spoken) {
    talker_.device().Capture(spoken);
    TickTime::AdvanceFakeClock(10);
    return listener_.device().Play();
  }

  // How long a word takes after silence.
  double DelayMs() {
    const TestDevice::Block silence(TestDevice::kBlock);
    for (int i = 0; i < 2 * kBlocksPerSecond; ++i) Step(silence);
    for (int i = 0; i < kBlocksPerSecond; ++i) {
      const TestDevice::Block heard = Step(Tone(440, i));
      const auto start = std::ranges::find_if(heard, [](int16_t sample) { return std::abs(sample) > 2000; });
      if (start != heard.end()) return 10 * i + double(start - heard.begin()) * 10 / TestDevice::kBlock;
    }
    return -1;
  }

 private:
  TestEngine talker_;
  TestEngine listener_;
  uint16_t sequence_number_ = 0;
};

void VoiceCall(benchmark::State& state, const char* codec) {
  const std::vector<int16_t> speech = oqta::TestSpeech(TestDevice::kSampleRateHz, 20);
  std::vector<TestDevice::Block> blocks;
  for (size_t i = 0; i + TestDevice::kBlock <= speech.size(); i += TestDevice::kBlock) {
    blocks.emplace_back(speech.begin() + i, speech.begin() + i + TestDevice::kBlock);
  }
  Call call(codec);
  for (int i = 0; i < kBlocksPerSecond; ++i) call.Step(blocks[i]);
  const size_t memory = mallinfo2().uordblks;
  size_t now = 0;
  for (auto _ : state) call.Step(blocks[now++ % blocks.size()]);
  state.counters["growth_kb"] = (double(mallinfo2().uordblks) - double(memory)) / 1024;
  state.counters["delay_ms"] = call.DelayMs();
}

void CodecAlone(benchmark::State& state, const char* name) {
  const CodecInst codec = CodecNamed(name);
  const std::vector<int16_t> speech = oqta::TestSpeech(codec.frequency, 20);
  CodecHandle<OpusEncInst, VoctaRtcOpus_EncoderFree> encoder;
  CodecHandle<OpusDecInst, VoctaRtcOpus_DecoderFree> decoder;
  VoctaRtcOpus_EncoderCreate(Out(encoder), codec.frequency, 1, kOpusVoice);
  VoctaRtcOpus_SetBitRate(encoder.get(), codec.rate);
  VoctaRtcOpus_DecoderCreate(Out(decoder), codec.frequency, 1);
  std::array<uint8_t, 1500> payload;
  std::array<int16_t, VoctaRtcOpus_kMaxSamples> heard;
  size_t position = 0;
  bool is_frame_full = false;
  for (auto _ : state) {
    is_frame_full = !is_frame_full;
    if (!is_frame_full) continue;
    const int length = VoctaRtcOpus_Encode(encoder.get(), &speech[position],
                                           static_cast<int16_t>(codec.packet_size), 1500, payload.data());
    int16_t type = 0;
    VoctaRtcOpus_Decode(decoder.get(), payload.data(), static_cast<int16_t>(length), heard.data(), &type);
    position += codec.packet_size;
    if (position + codec.packet_size > speech.size()) position = 0;
  }
}

BENCHMARK_CAPTURE(VoiceCall, OPUS, "OPUS")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(CodecAlone, OPUS, "OPUS")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(VoiceCall, OPUSFB, "OPUSFB")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(CodecAlone, OPUSFB, "OPUSFB")->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace VoctaRTC
