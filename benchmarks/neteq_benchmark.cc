// The jitter buffer as a default call runs it (RYXA, DTX mode 2, at least 100 ms), beside a plain receiver:
// the same codec behind the Speex jitter buffer, which repeats the last frame for a lost one. Both get the
// same packets over the same two emulated minutes; time is that of 10 ms of sound.
//
//   delay_ms   from the microphone to the ear, on average; 60 ms are the network's and the packet's own
//   concealed  share of the sound that was made up, in percent
//   level_db   of what is heard, against what was said
//   back_s     after the bad minute, until the delay is within 20 ms of that before it
//   news       memory allocations for each 10 ms
#include <benchmark/benchmark.h>
#include <speex/speex_jitter.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <random>
#include <span>
#include <vector>

#include "benchmarks/allocations.h"
#include "benchmarks/comparison.h"
#include "codecs/codec_handle.h"
#include "codecs/oqta/oqta_interface.h"
#include "modules/audio_coding/neteq/neteq.h"
#include "modules/audio_coding/neteq/test_clock.h"
#include "testing/sounds/sounds.h"

namespace VoctaRTC {
namespace {

// Plays the same emulated call to two receivers and compares what comes out. ArrivalsOf turns a
// pattern into a timetable of packets, PacketOf supplies their payloads, and Receive steps through
// time 10 ms at an iteration: it inserts what is due, then has the receiver play one Block. The
// blocks are kept, and Judge goes through them after the timed loop, so judging costs no measured
// time. The number of iterations has to be kBlocks, since time and the index into the kept blocks
// both come from it.
constexpr int kRate = 32'000;
// 640 samples are the 20 ms of a packet; a block is half of that.
constexpr int kFrame = 640;
constexpr int kBlock = 320;
constexpr int kBlocks = 12'000;  // two minutes
constexpr int kBadFromMs = 10'000;
constexpr int kBadToMs = 70'000;

using Payload = std::vector<uint8_t>;

// --- What is sent, and what the network makes of it ---

const std::vector<int16_t>& Speech() {
  static const auto speech = sounds::Speech(kRate, 20);
  return speech;
}

// The speech is encoded once, on the first call, by one encoder whose state runs on from frame to
// frame. Later numbers wrap round the list, so a call longer than the recording repeats it. A tail
// shorter than a frame is left out.
const Payload& PacketOf(int number) {
  static const std::vector<Payload> packets = [] {
    CodecHandle<OqtaEncoderInst, VoctaRtcOqta_FreeEncoder> encoder;
    VoctaRtcOqta_CreateEncoder(Out(encoder), kRate, 18'000, 0);
    std::vector<Payload> all;
    for (size_t i = 0; i + kFrame <= Speech().size(); i += kFrame) {
      Payload& packet = all.emplace_back(2 * kFrame);
      int16_t refresh = 0;
      packet.resize(VoctaRtcOqta_Encode(encoder.get(), &Speech()[i], kFrame, 0, packet.data(), &refresh));
    }
    return all;
  }();
  return packets[number % packets.size()];
}

// The values are also the benchmark's argument, the index into kNames and the number in the names
// of kRows, so a new pattern in the middle shifts them all.
enum Pattern : int { kClean, kLoss5, kLoss20, kGaps, kBadMinute, kFastClock };
constexpr const char* kNames[] = {"clean", "loss 5 %", "loss 20 %", "gaps", "bad minute", "fast clock"};

struct Arrival {
  int64_t ms;
  int packet;
};

std::vector<Arrival> ArrivalsOf(Pattern pattern) {
  constexpr int kNetworkMs = 40;
  // The seed is fixed and the generator is made anew for each call, so both receivers meet the
  // same losses and delays.
  std::mt19937 random(1);
  const auto below = [&](int limit) { return static_cast<int>(random() % limit); };
  std::vector<Arrival> arrivals;
  for (int packet = 0;; ++packet) {
    // A packet leaves when its last sample is spoken: packet 0 at 20 ms. With the fast clock 20 ms
    // of voice take about 19.98 ms, which adds up to 120 ms over the two minutes.
    const double sent_ms = (packet + 1) * 20 / (pattern == kFastClock ? 1.001 : 1.0);
    if (sent_ms > kBlocks * 10) break;
    // With gaps, packets 150 to 154 get 100, 80, 60, 40 and 20 ms more. They all land at 3160 ms,
    // together with packet 155, while packet 149 came at 3040 ms.
    int delay_ms = kNetworkMs;
    // A lost packet still uses up its number, so the receiver sees a hole in the sequence.
    if (pattern == kLoss5 && below(100) < 5) continue;
    if (pattern == kLoss20 && below(100) < 20) continue;
    // Every 3 s nothing comes for 100 ms.
    if (pattern == kGaps && packet % 150 < 5) delay_ms += (5 - packet % 150) * 20;
    // Up to 59 ms more on packets sent 20 ms apart lets them overtake one another.
    if (pattern == kBadMinute && sent_ms > kBadFromMs && sent_ms < kBadToMs) delay_ms += below(60);
    arrivals.push_back({static_cast<int64_t>(sent_ms) + delay_ms, packet});
  }
  // Receive walks the list once, from front to back, so it must be in order of arrival. Packets of
  // the same millisecond keep the order they were sent in.
  std::ranges::stable_sort(arrivals, {}, &Arrival::ms);
  return arrivals;
}

// --- The receivers: each makes 10 ms, and tells where in the voice they start ---

struct Block {
  std::array<int16_t, kBlock> samples;
  // In samples at kRate, on the scale of the packets' timestamps; Judge relies on both receivers
  // using it.
  int64_t start;
  bool concealed;
};

class Ours {
 public:
  Ours() {
    neteq_->RegisterPayloadType(kNetEqRyxa, kRyxa);
    neteq_->EnableVad();
    neteq_->SetDtxMode(kDtxMode2);
    neteq_->SetMinimumDelay(100);
  }

  void Insert(int packet, int64_t now_ms) {
    clock_.now = now_ms;
    // Timestamp and arrival time are both in samples: on a clean line packet 3 has timestamp 1920
    // and arrives at 120 ms, which is 3840.
    neteq_->InsertPacket({.payload_type = kRyxa,
                          .sequence_number = static_cast<uint16_t>(packet),
                          .timestamp = static_cast<uint32_t>(packet * kFrame),
                          .ssrc = 1},
                         PacketOf(packet), static_cast<uint32_t>(now_ms * (kRate / 1000)));
  }
  void Play(Block* block) {
    int length = 0;
    int channels = 0;
    NetEqOutputType type = kOutputNormal;
    uint32_t timestamp = 0;
    neteq_->GetAudio(block->samples, &length, &channels, &type);
    neteq_->GetPlayoutTimestamp(&timestamp);
    // The playout timestamp is read after the pull and taken as the end of the block. It is
    // widened before the subtraction, so a timestamp of 0 gives -320 and doesn't wrap.
    block->start = int64_t{timestamp} - kBlock;
    block->concealed = type == kOutputConcealment || type == kOutputConcealmentToNoise;
  }

 private:
  static constexpr uint8_t kRyxa = 85;
  // Must stay above neteq_, which is created with it: members are initialized in the order of
  // declaration.
  TestClock clock_;
  std::unique_ptr<NetEq> neteq_ = NetEq::Create({}, clock_);
};

class Plain {
 public:
  Plain() : buffer_(jitter_buffer_init(kFrame)) {
    int step = kFrame;
    jitter_buffer_ctl(buffer_, JITTER_BUFFER_SET_DELAY_STEP, &step);
    VoctaRtcOqta_CreateDecoder(Out(decoder_), kRate);
  }
  ~Plain() { jitter_buffer_destroy(buffer_); }

  void Insert(int packet, int64_t now_ms) {
    const Payload& payload = PacketOf(packet);
    // The payload stays in PacketOf's static list. The const_cast is there because the C struct
    // wants a plain char pointer.
    const JitterBufferPacket entry = {
        .data = reinterpret_cast<char*>(const_cast<uint8_t*>(payload.data())),
        .len = static_cast<spx_uint32_t>(payload.size()),
        .timestamp = static_cast<spx_uint32_t>(packet * kFrame),
        .span = kFrame,
        .sequence = static_cast<spx_uint16_t>(packet),
        .user_data = 0,
    };
    jitter_buffer_put(buffer_, &entry);
  }
  void Play(Block* block) {
    // One decoded frame serves two calls: samples 0 to 319, then 320 to 639. played_ starts at
    // kFrame, so the first call decodes.
    if (played_ == kFrame) {
      DecodeNext();
      played_ = 0;
    }
    std::copy_n(frame_.begin() + played_, kBlock, block->samples.begin());
    block->start = start_ + played_;
    block->concealed = concealed_;
    played_ += kBlock;
  }

 private:
  void DecodeNext() {
    std::array<char, 1000> data;
    JitterBufferPacket packet{};
    packet.data = data.data();
    // Goes in as the room in data and comes back as the size of the payload.
    packet.len = data.size();
    spx_int32_t offset = 0;
    const int result = jitter_buffer_get(buffer_, &packet, kFrame, &offset);
    int16_t type = 0;
    // Without a packet the decoder isn't run, and frame_ keeps the last sound, or silence if there
    // was none yet.
    concealed_ = result != JITTER_BUFFER_OK;
    if (!concealed_) {
      VoctaRtcOqta_Decode(decoder_.get(), reinterpret_cast<uint8_t*>(data.data()),
                          static_cast<int16_t>(packet.len), frame_.data(), &type);
    }
    // After a frame is taken, the buffer's pointer stands at its end; one frame back is its start.
    start_ = jitter_buffer_get_pointer_timestamp(buffer_) - kFrame;
    jitter_buffer_tick(buffer_);
  }

  JitterBuffer* const buffer_;
  CodecHandle<OqtaDecoderInst, VoctaRtcOqta_FreeDecoder> decoder_;
  std::array<int16_t, kFrame> frame_{};
  int played_ = kFrame;
  int64_t start_ = 0;
  bool concealed_ = false;
};

// --- What comes of it ---

double Energy(std::span<const int16_t> samples) {
  // The mean per sample, so a block of 10 ms can be set against the whole speech.
  double energy = 0;
  for (const int16_t sample : samples) energy += double{1} * sample * sample;
  return energy / static_cast<double>(samples.size());
}

// Blocks must be heard in order of time: delay_before_ and back_ms_ keep the last value that was
// written.
class Judge {
 public:
  explicit Judge(Pattern pattern) : pattern_(pattern) {}

  void Hear(const Block& block, int64_t now_ms) {
    const double said_ms = static_cast<double>(block.start) / (kRate / 1000);
    // The fast speaker's time runs ahead of the listener's. Without the factor the delay would
    // seem to shrink by 1 ms each second.
    const double delay = static_cast<double>(now_ms) * (pattern_ == kFastClock ? 1.001 : 1) - said_ms;
    if (now_ms < 2000) return;  // it's still starting
    ++blocks_;
    delay_ += delay;
    concealed_ += block.concealed ? 1 : 0;
    energy_ += Energy(block.samples);
    if (now_ms < kBadFromMs) delay_before_ = delay;
    // Ends up as the time of the last block that was still late: if that is at 73,500 ms, back_s
    // is 3.5. It stays 0 if none was late.
    if (now_ms > kBadToMs && delay > delay_before_ + 20) back_ms_ = now_ms - kBadToMs;
  }

  void Report(benchmark::State& state) const {
    state.SetLabel(kNames[pattern_]);
    state.counters["delay_ms"] = delay_ / blocks_;
    state.counters["concealed"] = 100 * concealed_ / blocks_;
    // 0 dB is as loud as the original; half the energy gives about -3 dB.
    state.counters["level_db"] = 10 * std::log10(energy_ / blocks_ / Energy(Speech()));
    if (pattern_ == kBadMinute) state.counters["back_s"] = static_cast<double>(back_ms_) / 1000;
  }

 private:
  const Pattern pattern_;
  double blocks_ = 0;
  double delay_ = 0;
  double concealed_ = 0;
  double energy_ = 0;
  double delay_before_ = 0;
  int64_t back_ms_ = 0;
};

template <typename Receiver>
void Receive(benchmark::State& state) {
  const auto pattern = static_cast<Pattern>(state.range(0));
  const std::vector<Arrival> arrivals = ArrivalsOf(pattern);
  std::vector<Block> heard(kBlocks);
  Receiver receiver;
  PacketOf(0);  // the encoder's work isn't timed
  auto next = arrivals.begin();
  int64_t allocated = 0;
  int64_t now_ms = 0;
  for (auto _ : state) {
    now_ms += 10;
    for (; next != arrivals.end() && next->ms <= now_ms; ++next) receiver.Insert(next->packet, now_ms);
    // Counted from here, so allocations in Insert are left out of the news, though its time is
    // measured.
    const int64_t before = allocations::Count();
    // The block at 10 ms goes to index 0, the one at 120,000 ms to 11,999, the last.
    receiver.Play(&heard[now_ms / 10 - 1]);
    if (now_ms > 2000) allocated += allocations::Count() - before;
  }
  Judge judge(pattern);
  for (int i = 0; i < kBlocks; ++i) judge.Hear(heard[i], (i + 1) * 10);
  judge.Report(state);
  // The first 200 blocks are the two seconds that weren't counted above.
  state.counters["news"] = static_cast<double>(allocated) / (kBlocks - 200);
}
BENCHMARK(Receive<Ours>)->DenseRange(kClean, kFastClock)->Iterations(kBlocks)->Unit(benchmark::kMicrosecond);
BENCHMARK(Receive<Plain>)->DenseRange(kClean, kFastClock)->Iterations(kBlocks)->Unit(benchmark::kMicrosecond);

// The part of it that is the codec's.
void Decode(benchmark::State& state) {
  CodecHandle<OqtaDecoderInst, VoctaRtcOqta_FreeDecoder> decoder;
  VoctaRtcOqta_CreateDecoder(Out(decoder), kRate);
  std::array<int16_t, kFrame> samples;
  int block = 0;
  for (auto _ : state) {
    // Decodes at every second iteration, so that the average is the cost of 10 ms, as in Receive.
    // block is already raised below: iterations 0 and 2 see 1 and 3, and take packets 0 and 1.
    if (block++ % 2 != 0) continue;
    const Payload& payload = PacketOf(block / 2);
    int16_t type = 0;
    VoctaRtcOqta_Decode(decoder.get(), payload.data(), static_cast<int16_t>(payload.size()), samples.data(),
                        &type);
  }
}
BENCHMARK(Decode)->Iterations(kBlocks)->Unit(benchmark::kMicrosecond);

using namespace comparison;
// The number after the slash is the Pattern: 0 is clean, 3 the gaps, 4 the bad minute.
const Rows kRows = {
    {"Jitter buffer, a pull / the decoding in it", "Receive<Ours>/0", "Decode", AtMost(1.25)},
    {"Jitter buffer, clean: delay in ms / plain receiver", "Receive<Ours>/0:delay_ms",
     "Receive<Plain>/0:delay_ms"},
    {"Jitter buffer, gaps: delay in ms / plain receiver", "Receive<Ours>/3:delay_ms",
     "Receive<Plain>/3:delay_ms"},
    {"Jitter buffer, gaps: % concealed / plain receiver", "Receive<Ours>/3:concealed",
     "Receive<Plain>/3:concealed"},
    {"Jitter buffer, bad minute: delay in ms / plain receiver", "Receive<Ours>/4:delay_ms",
     "Receive<Plain>/4:delay_ms"},
    {"Jitter buffer, bad minute: % concealed / plain receiver", "Receive<Ours>/4:concealed",
     "Receive<Plain>/4:concealed"},
};

}  // namespace
}  // namespace VoctaRTC
