// What 10 ms of a call cost one party, from its microphone to the network and from there to its loudspeaker,
// beside the codec alone doing the same work.
//
//   growth_kb     memory that the call took from its first to its last second
//
// The way from mouth to ear is the sum of these and the network's delay:
//
//   recording_ms  from a simulated microphone to the engine
//   frame_ms      until the packet is full
//   jitter_ms     until it leaves the jitter buffer, decoded
//   playout_ms    until it sounds
//
// The audio processing is a share of its own, in time and in delay: 7 ms for the echo canceller, 6 ms for the
// noise suppressor and 10 ms for the enhancer.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstring>
#include <thread>

#include "benchmarks/comparison.h"
#include "benchmarks/heap.h"
#include "codecs/codec_handle.h"
#include "codecs/oqta/oqta_interface.h"
#include "platform/simulated_audio.h"
#include "system_wrappers/tick_time.h"
#include "testing/sounds/sounds.h"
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

// As in a default call, or with nothing but the measuring of levels.
void SetUp(AudioProcessing& processing, bool is_processed) {
  processing.set_sample_rate_hz(32000);
  processing.exception_detection().Enable(false);
  processing.enable_voice_activity_detection(is_processed);
  processing.echo_cancellation().enable_metrics(true);
  processing.noise_suppression2().set_level(NoiseSuppression::kHigh);
  for (ProcessingStage* stage : std::initializer_list<ProcessingStage*>{
           &processing.high_pass_filter(), &processing.echo_cancellation(), &processing.noise_suppression2(),
           &processing.gain_control()}) {
    stage->Enable(is_processed);
  }
}

// Two parties, of whom one talks and one listens: together they do one party's work. Pauses and delay are
// set as in a default call.
class Call final : public ChETransport {
 public:
  Call(const char* codec, bool is_processed) {
    TickTime::UseFakeClock(100'000);
    for (TestEngine* engine : {&talker_, &listener_}) {
      (*engine)->base.Init();
      (*engine)->codec.SetSendCodec(CodecNamed(codec));
      (*engine)->codec.SetVADStatus(true, 2, false);
      (*engine)->codec.SetDtxMode(kDtxMode2);
      (*engine)->base.SetDtxMode(kDtxMode2);
      (*engine)->base.SetNetEQMinimumPlayoutDelay(0, 100);
      (*engine)->base.StartPlayout();
      (*engine)->base.StartSend();
    }
    talker_->network.RegisterChETransport(*this);
    for (AudioProcessing* processing : processing_) SetUp(*processing, is_processed);
  }
  ~Call() override { TickTime::UseRealClock(); }

  int SendPacket(const void* packet, uint16_t length, uint32_t payload_type, SpeechFlag speech,
                 uint32_t timestamp) override {
    if (speech == kSilence) return 0;
    if (speech == kSpeech) ++sequence_number_;
    if (speech == kSpeech && first_packet_ms_ == 0) first_packet_ms_ = TickTime::Milliseconds();
    return listener_->network.ReceivedRawPacket(1, packet, length, static_cast<int>(payload_type), timestamp,
                                                sequence_number_);
  }

  TestDevice::Block Step(const TestDevice::Block& spoken) {
    talker_.device().Capture(spoken);
    TickTime::AdvanceFakeClock(10);
    return listener_.device().Play();
  }

  // How long a word takes after silence.
  void MeasureDelay(benchmark::UserCounters& counters) {
    const TestDevice::Block silence(TestDevice::kBlock);
    for (int i = 0; i < 2 * kBlocksPerSecond; ++i) Step(silence);
    const int64_t start_ms = TickTime::Milliseconds();
    first_packet_ms_ = 0;
    for (int i = 0; i < kBlocksPerSecond; ++i) {
      const TestDevice::Block heard = Step(Tone(440, i));
      const auto start = std::ranges::find_if(heard, [](int16_t sample) { return std::abs(sample) > 2000; });
      if (start == heard.end()) continue;
      const double frame_ms = static_cast<double>(first_packet_ms_ - start_ms);
      counters["frame_ms"] = frame_ms;
      counters["jitter_ms"] = 10 * i + double(start - heard.begin()) * 10 / TestDevice::kBlock - frame_ms;
      counters["engines_ms"] = frame_ms + counters["jitter_ms"];
      return;
    }
  }

 private:
  const std::array<AudioProcessing*, 2> processing_ = {AudioProcessing::Create(0).release(),
                                                       AudioProcessing::Create(1).release()};
  TestEngine talker_{std::unique_ptr<AudioProcessing>(processing_[0])};
  TestEngine listener_{std::unique_ptr<AudioProcessing>(processing_[1])};
  uint16_t sequence_number_ = 0;
  int64_t first_packet_ms_ = 0;
};

// Clicks at a simulated microphone, and towards a simulated loudspeaker, timed on their way through the
// platform's devices.
class Clicks final : public AudioTransport {
 public:
  Clicks() {
    simulated_audio::Device headset{.inputChannels = 1, .outputChannels = 1};
    headset.microphone = [this](std::span<float> samples, uint64_t time) {
      if (++buffers_ % kBuffersPerClick != 0) return;
      const size_t position = buffers_ / kBuffersPerClick % 2 * samples.size() / 2;
      samples[position] = 1;
      said_at_ = time + position * 1'000'000 / 48;
    };
    headset.loudspeaker = [this](std::span<const float> samples, uint64_t time) {
      const auto click = std::ranges::find_if(samples, [](float sample) { return sample > 0.25f; });
      if (click == samples.end() || played_at_ == 0) return;
      const double position_ms = double(click - samples.begin()) / 48;
      playout_.Add(Milliseconds(played_at_.exchange(0), time) + position_ms);
    };
    headset_ = simulated_audio::plugIn(std::move(headset));
  }
  ~Clicks() override { simulated_audio::unplug(headset_); }

  int32_t RecordedDataIsAvailable(const int16_t* samples, uint32_t frames, uint8_t, uint8_t,
                                  uint32_t sample_rate_hz, uint32_t, int32_t, uint32_t, bool,
                                  uint32_t&) override {
    const std::span block(samples, frames);
    const auto click = std::ranges::find_if(block, [](int16_t sample) { return sample > 8000; });
    if (click == block.end() || said_at_ == 0) return 0;
    const double position_ms = double(click - block.begin()) * 1000 / sample_rate_hz;
    recording_.Add(Milliseconds(said_at_.exchange(0), AudioGetCurrentHostTime()) + position_ms);
    return 0;
  }
  int32_t NeedMorePlayData(uint32_t frames, uint8_t, uint8_t channels, uint32_t, int16_t* samples,
                           uint32_t& frames_written) override {
    frames_written = frames;
    if (++blocks_ % kBlocksPerClick != 0) return 0;
    std::fill_n(samples, channels, INT16_MAX);
    played_at_ = AudioGetCurrentHostTime();
    return 0;
  }
  int32_t LoopbackDataIsAvailable(const int16_t*, uint32_t, uint8_t, uint8_t, uint32_t) override { return 0; }

  double recording_ms() const { return recording_.Mean(); }
  double playout_ms() const { return playout_.Mean(); }

 private:
  // Clicks fall on both blocks of a buffer.
  static constexpr int kBlocksPerClick = 21;
  static constexpr int kBuffersPerClick = 10;

  struct Delays {
    void Add(double ms) { sum_ms += ms, ++count; }
    double Mean() const { return sum_ms / count; }
    double sum_ms = 0;
    int count = 0;
  };

  static double Milliseconds(uint64_t start, uint64_t end) {
    return (double(AudioConvertHostTimeToNanos(end)) - double(AudioConvertHostTimeToNanos(start))) / 1e6;
  }

  AudioDeviceID headset_;
  std::atomic<uint64_t> said_at_ = 0;
  std::atomic<uint64_t> played_at_ = 0;
  int buffers_ = 0;
  int blocks_ = 0;
  Delays recording_;
  Delays playout_;
};

void VoiceCall(benchmark::State& state, const char* codec, bool is_processed) {
  const std::vector<int16_t> speech = sounds::Speech(TestDevice::kSampleRateHz, 20);
  std::vector<TestDevice::Block> blocks;
  for (size_t i = 0; i + TestDevice::kBlock <= speech.size(); i += TestDevice::kBlock) {
    blocks.emplace_back(speech.begin() + i, speech.begin() + i + TestDevice::kBlock);
  }
  Call call(codec, is_processed);
  for (int i = 0; i < kBlocksPerSecond; ++i) call.Step(blocks[i]);
  const double kilobytes = heap::Kilobytes();
  size_t now = 0;
  for (auto _ : state) call.Step(blocks[now++ % blocks.size()]);
  state.counters["growth_kb"] = heap::Kilobytes() - kilobytes;
  call.MeasureDelay(state.counters);
}

void CodecAlone(benchmark::State& state, const char* name) {
  const CodecInst codec = CodecNamed(name);
  const std::vector<int16_t> speech = sounds::Speech(codec.frequency, 20);
  CodecHandle<OqtaEncoderInst, VoctaRtcOqta_FreeEncoder> encoder;
  CodecHandle<OqtaDecoderInst, VoctaRtcOqta_FreeDecoder> decoder;
  VoctaRtcOqta_CreateEncoder(Out(encoder), static_cast<int16_t>(codec.frequency), codec.rate, 0);
  VoctaRtcOqta_CreateDecoder(Out(decoder), static_cast<int16_t>(codec.frequency));
  std::vector<uint8_t> payload(2 * codec.packet_size);
  std::vector<int16_t> heard(codec.packet_size);
  size_t position = 0;
  bool is_frame_full = false;
  for (auto _ : state) {
    is_frame_full = !is_frame_full;
    if (!is_frame_full) continue;
    int16_t refresh = 0;
    const int length =
        VoctaRtcOqta_Encode(encoder.get(), &speech[position], static_cast<int16_t>(codec.packet_size), 0,
                            payload.data(), &refresh);
    int16_t type = 0;
    VoctaRtcOqta_Decode(decoder.get(), payload.data(), static_cast<int16_t>(length), heard.data(), &type);
    position += codec.packet_size;
    if (position + codec.packet_size > speech.size()) position = 0;
  }
}

void PlatformDevices(benchmark::State& state) {
  Clicks clicks;
  AudioDeviceModule* const device = CreateAudioDeviceModule(1, AudioDeviceModule::kPlatformDefaultAudio);
  device->AddRef();
  device->RegisterAudioCallback(&clicks);
  device->Init();
  device->SetPlayoutDevice(uint16_t{0});
  device->SetRecordingDevice(uint16_t{0});
  device->InitPlayout();
  device->InitRecording();
  device->StartPlayout();
  device->StartRecording();
  for (auto _ : state) std::this_thread::sleep_for(std::chrono::seconds(4));
  device->StopRecording();
  device->StopPlayout();
  device->Release();
  state.counters["recording_ms"] = clicks.recording_ms();
  state.counters["playout_ms"] = clicks.playout_ms();
}

BENCHMARK_CAPTURE(VoiceCall, RYXA, "RYXA", false)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(VoiceCall, Processed, "RYXA", true)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(CodecAlone, RYXA, "RYXA")->Unit(benchmark::kMicrosecond);
BENCHMARK(PlatformDevices)->Iterations(1)->Unit(benchmark::kMicrosecond);

using namespace comparison;
const Rows kRows = {
    {"Voice call without processing / its codec", "VoiceCall/RYXA", "CodecAlone/RYXA", AtMost(1.5)},
    {"Voice call with its audio processing / without", "VoiceCall/Processed", "VoiceCall/RYXA"},
    {"Voice call, ms in the engines with processing / without", "VoiceCall/Processed:engines_ms",
     "VoiceCall/RYXA:engines_ms"},
    {"Voice call, memory growth in KB", "VoiceCall/Processed:growth_kb"},
};

}  // namespace
}  // namespace VoctaRTC
