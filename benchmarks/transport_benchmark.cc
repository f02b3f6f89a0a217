// The packet FEC beside ISA-L, a frame's way out and in beside the system calls that send it, and what each
// kind of FEC makes of random loss.
#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <atomic>
#include <cmath>
#include <random>

#include "benchmarks/allocations.h"
#include "benchmarks/comparison.h"
#include "benchmarks/heap.h"
#include "modules/rtp_rtcp/packet_fec/fec_decoder.h"
#include "modules/rtp_rtcp/packet_fec/packet_code.h"
#include "modules/rtp_rtcp/ulpfec/fec_receiver.h"
#include "testing/transport/isal_judge.h"
#include "testing/transport/rtp_ends.h"

namespace VoctaRTC::test {
namespace {

using benchmark::State;
using comparison::AtMost;

// The same work is measured in layers: the block code beside ISA-L on equal bodies, then whole
// frames through the sending module and through the decoder, beside the sendto calls for such a
// frame. TimeFrames warms a path up before it times it and counts allocations. RemoteUser encodes
// one frame and replays it under new numbers, which serves the receiving times, the memory after
// an hour and the share of frames that survive loss. That share is set beside the binomial formula
// and ULPFEC with equal parity.
constexpr size_t kBodySize = 1364;
constexpr size_t kFrameSize = 20000;
constexpr int kLevel = 3;

struct Bodies {
  explicit Bodies(const State& state) : k(state.range(0)), m(state.range(1)) {}
  const int k;
  const int m;
  // Room for k data bodies, m parity bodies and m spare ones that rebuilding needs: 25 bodies for
  // 15 + 5. `block` points into these bytes, so they are declared before it and must not be
  // reallocated.
  Bytes bytes = CountingFrame((k + 2 * m) * kBodySize);
  const PacketBlock block{bytes.data(), kBodySize, kBodySize, k, m};
};

void BM_Parity(State& state) {
  Bodies bodies(state);
  for (auto _ : state) FEC_encode(bodies.block);
}

void BM_Rebuild(State& state) {
  Bodies bodies(state);
  // Rebuilding draws on the parity, so it has to be computed first.
  FEC_encode(bodies.block);
  // The shift clears the lowest m bits, so the first m packets count as lost, all of them data.
  // With 15 + 5, packets 0 to 4 are missing and 5 to 19 are there, just the 15 that are needed.
  const auto received = std::bitset<kMaxEvpPackets>().set() << bodies.m;
  // The last argument is the start of the spare bodies, number 20 for 15 + 5, behind both data and
  // parity.
  for (auto _ : state) FEC_decode(bodies.block, received, bodies.block.body(bodies.k + bodies.m));
}

void BM_Isal(State& state) {
  Bodies bodies(state);
  IsalEncoder encoder(bodies.k, bodies.m);
  std::vector<uint8_t*> pointers;
  // Data bodies come first and parity bodies after them, in the same layout that BM_Parity works
  // on.
  for (int i = 0; i < bodies.k + bodies.m; ++i) pointers.push_back(bodies.block.body(i));
  for (auto _ : state) encoder.Encode(pointers.data(), kBodySize);
}

// Nobody reads; the socket is emptied outside the measured time.
void BM_SendTo(State& state) {
  const int descriptor = socket(AF_INET, SOCK_DGRAM, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  auto* const self = reinterpret_cast<sockaddr*>(&address);
  socklen_t length = sizeof address;
  // The port was left at 0, so the system picks one and getsockname writes it into `address`; the
  // socket then sends to itself. After SkipWithError the loop below does not run, and the function
  // still reaches close.
  if (bind(descriptor, self, length) != 0 || getsockname(descriptor, self, &length) != 0) {
    state.SkipWithError("no socket");
  }
  const Packets packets = EvpPackets(CountingFrame(kFrameSize), {}, kLevel);
  for (auto _ : state) {
    for (const Bytes& packet : packets) sendto(descriptor, packet.data(), packet.size(), 0, self, length);
    // A recv of length 0 removes a whole datagram and returns 0, and the empty socket returns -1,
    // which ends the loop. Left unread, the datagrams would fill the socket's buffer, and later
    // ones would be dropped instead of queued.
    state.PauseTiming();
    while (recv(descriptor, nullptr, 0, MSG_DONTWAIT) >= 0) continue;
    state.ResumeTiming();
  }
  close(descriptor);
}

// Drops what it is given, so a frame's time holds the work up to the system call and not the call
// itself.
struct Nowhere : Transport {
  int32_t SendPacket(int32_t, std::span<const uint8_t>, const PacketPlace&) override { return 0; }
  int32_t SendRTCPPacket(int32_t, std::span<const uint8_t>) override { return 1; }
};

// Runs `frame` for each iteration, and counts what it allocates once it is under way.
void TimeFrames(State& state, auto frame) {
  // A hundred frames run first, so that buffers which grow once and are then reused do not show up
  // in the count.
  for (int i = 0; i < 100; ++i) frame();
  int64_t allocated = 0;
  for (auto _ : state) {
    // The count is read right around the frame, which keeps the benchmark library's own
    // allocations out of it.
    const int64_t before = allocations::Count();
    frame();
    allocated += allocations::Count() - before;
  }
  state.counters["allocations"] = {static_cast<double>(allocated), benchmark::Counter::kAvgIterations};
}

void BM_SendFrame(State& state) {
  Nowhere transport;
  const auto module = MakeVideoModule({.outgoing_transport = &transport});
  module->SetRTCPStatus(kRtcpCompound);
  // The level goes to the shared manager instead of the module, and it has to be set before the
  // first frame is sent.
  BcManager::Instance()->set_fec_ratio_level(kLevel, false, 0);
  const Bytes frame = CountingFrame(kFrameSize);
  TimeFrames(state, [&] { module->SendOutgoingData(kVideoFrameDelta, kVp8, 0, 0, frame); });
}

// A remote user who sends the same frame again and again.
class RemoteUser : public FecFrameReceiver {
 public:
  // The packets are encoded here once, so encoding is not part of the receiving times. Without a
  // thread of its own, the decoder's thread is stopped and SendFrame does its work.
  RemoteUser(size_t frame_size, int level, bool own_thread)
      : packets_(EvpPackets(CountingFrame(frame_size), {}, level)), own_thread_(own_thread) {
    decoder_.set_bc_manager(&manager_);
    if (!own_thread) decoder_.StopDecodeThread();
    decoder_.RegisterDecodeCallBack(this);
  }

  // Gives the stored packets a new frame number, timestamp and sequence numbers, so the decoder
  // takes the replay for a new frame. A lost packet still uses up its sequence number, which
  // leaves the gap a real loss would. Without the decoder's thread, the frame is decoded before
  // this returns.
  void SendFrame(auto is_lost) {
    for (Bytes& packet : packets_) {
      RecvPacketInfo info;
      // The header is read back first, so the fields not replaced below keep their values.
      FEC_RTP_get_info(packet, &info);
      info.frame_number = frames_;
      // At the 90 kHz clock of RTP video, 3600 ticks are 40 ms, the step by which the benchmarks
      // advance the clock for each frame.
      info.timestamp = frames_ * 3600;
      info.seq = sequence_number_++;
      WriteEvpHeader(info, packet.data());
      if (!is_lost(info.index)) decoder_.Decode(packet, false);
    }
    ++frames_;
    if (own_thread_) return;
    while (decoder_.ProcessDecode()) continue;
  }
  // Sleeps, where the wait of an atomic would spin first and be counted.
  void WaitForDelivery() {
    while (delivered != frames_) done_->Wait(EventWrapper::kNoTimeLimit);
  }

  // Raised by whichever thread runs the decoder, hence atomic. WaitForDelivery waits until it
  // equals frames_, so it must not be called once a frame has been lost beyond repair; only
  // BM_ReceiveFrame calls it.
  std::atomic<uint32_t> delivered = 0;

 private:
  int32_t OnReceivedPayloadData(uint32_t, std::span<const uint8_t>, const VrtcRTPHeader&, int) override {
    decoder_.OnDecodingResult(false, 0);
    // The count goes up before the event is set, so a woken waiter finds the new value. Without a
    // second thread nobody waits, and the event is left alone.
    ++delivered;
    if (own_thread_) done_->Set();
    return 0;
  }

  Packets packets_;
  const bool own_thread_;
  uint32_t frames_ = 0;
  uint16_t sequence_number_ = 0;
  const std::unique_ptr<EventWrapper> done_ = EventWrapper::Create();
  BcManager manager_{1};
  // Declared last and therefore destroyed first, while the manager, the event and the packets
  // still exist.
  FecDecoder decoder_{1};
};

// With the decoder's thread, the time of both threads counts, and that includes waking the benchmark again.
void BM_ReceiveFrame(State& state) {
  FakeClock clock;
  Nowhere transport;
  const auto module = MakeVideoModule({.outgoing_transport = &transport});
  RemoteUser user(kFrameSize, kLevel, state.range(0));
  TimeFrames(state, [&] {
    clock.Advance(40);
    // Packets 1, 6 and 11 are lost, so each frame needs rebuilding. The loss must stay within what
    // the parity can repair, or the wait below would not end.
    user.SendFrame([](int index) { return index % 5 == 1 && index < 15; });
    user.WaitForDelivery();
  });
}

// 16 users for an hour, with a tenth of their packets lost.
void BM_Hour(State& state) {
  constexpr int kUsers = 16;
  constexpr int kFramesAMinute = 25 * 60;
  FakeClock clock;
  std::minstd_rand random(1);
  for (auto _ : state) {
    // Read before the users are made, so their stored packets count as well.
    const double before = heap::Megabytes();
    std::vector<std::unique_ptr<RemoteUser>> users;
    for (int i = 0; i < kUsers; ++i) users.push_back(std::make_unique<RemoteUser>(kFrameSize, kLevel, false));
    double after_ten_minutes = 0;
    // At 1500 frames a minute this makes 90000 frames for each user, and 90000 steps of 40 ms are
    // one hour.
    for (int frame = 0; frame < 60 * kFramesAMinute; ++frame) {
      if (frame == 10 * kFramesAMinute) after_ten_minutes = heap::Megabytes();
      clock.Advance(40);
      for (const auto& user : users) user->SendFrame([&](int) { return random() % 10 == 0; });
    }
    state.counters["MB"] = (heap::Megabytes() - before) / kUsers;
    // Everything held at the end is divided by what was held after frame 15000, so steady memory
    // gives 1, and 22 MB after 20 MB gives 1.1.
    state.counters["growth"] = (heap::Megabytes() - before) / (after_ten_minutes - before);
  }
}

// Frames of 12 packets, the most for which ULPFEC has both kinds of masks.
constexpr int kTrials = 4000;
constexpr int kDataPackets = 12;
// 15600 bytes are more than 11 bodies of 1364 bytes can hold (15004), and 12 have room for them.
constexpr size_t kTrialFrameSize = kDataPackets * 1300;

double PacketFecShare(int level, double loss) {
  FakeClock clock;
  // The fixed seed makes the losses the same on each run, so the share can be compared between
  // runs.
  std::mt19937 random(1);
  RemoteUser user(kTrialFrameSize, level, false);
  for (int i = 0; i < kTrials; ++i) {
    clock.Advance(40);
    user.SendFrame([&](int) { return std::bernoulli_distribution(loss)(random); });
  }
  return static_cast<double>(user.delivered) / kTrials;
}

double BinomialShare(int parity, double loss) {
  const int packets = kDataPackets + parity;
  double share = 0;
  double ways = 1;
  // Adds the chances of losing 0 up to `parity` packets, the cases in which enough are left to
  // rebuild a frame. `ways` counts the choices of lost packets and is updated for the next round
  // after its use: for 16 packets 1, 16, 120, 560, 1820. With 4 parity packets and a loss of 0.1
  // the sum is about 0.983.
  for (int lost = 0; lost <= parity; ++lost) {
    share += ways * std::pow(loss, lost) * std::pow(1 - loss, packets - lost);
    ways = ways * (packets - lost) / (lost + 1);
  }
  return share;
}

double UlpfecShare(int parity, FecMaskType mask_type, double loss) {
  StandardMode mode;
  RecordingTransport transport;
  const auto module = MakeVideoModule({.outgoing_transport = &transport});
  module->SetGenericFECStatus(true, 116, 117);
  // The factor gives parity in 255ths of the data: 4 packets for 12 make 255 * 4 / 12 = 85. It
  // stands in the second set because a key frame is sent below.
  module->SetFecParameters({}, {.protection_factor = 255 * parity / kDataPackets, .mask_type = mask_type});
  // The frame is sent once; the trials replay the recorded packets and differ only in which are
  // lost.
  module->SendOutgoingData(kVideoFrameKey, kGeneric, 0, 0, CountingFrame(kTrialFrameSize));
  std::mt19937 random(1);
  int whole = 0;
  for (int i = 0; i < kTrials; ++i) {
    RecordingReceiver output;
    // The packets keep their sequence numbers from trial to trial, so a used receiver would still
    // know them. A new one begins with nothing.
    const auto receiver = FecReceiver::Create(0, &output);
    for (const Bytes& packet : transport.packets) {
      if (std::bernoulli_distribution(loss)(random)) continue;
      receiver->AddReceivedRedPacket(HeaderOf(packet), packet, 117);
      receiver->ProcessReceivedFec();
    }
    // A trial counts only if all 12 packets came out, received or recovered.
    whole += output.recovered.size() == kDataPackets;
  }
  return static_cast<double>(whole) / kTrials;
}

void BM_Delivered(State& state) {
  const int level = state.range(0);
  // Level 0 means no parity and must not reach the division. Level 3 gives 12 / 3 = 4 parity
  // packets and level 1 gives 12.
  const int parity = level > 0 ? kDataPackets / level : 0;
  const double loss = state.range(1) / 100.0;
  for (auto _ : state) {
    state.counters["ours"] = PacketFecShare(level, loss);
    state.counters["binomial"] = BinomialShare(parity, loss);
    state.counters["ulpfec_random"] = UlpfecShare(parity, kFecMaskRandom, loss);
    state.counters["ulpfec_bursty"] = UlpfecShare(parity, kFecMaskBursty, loss);
  }
}

void Shapes(benchmark::internal::Benchmark* run) { run->Args({15, 5})->Args({80, 10})->Args({170, 85}); }

BENCHMARK(BM_Parity)->Apply(Shapes);
BENCHMARK(BM_Rebuild)->Apply(Shapes);
BENCHMARK(BM_Isal)->Apply(Shapes);
BENCHMARK(BM_SendTo);
BENCHMARK(BM_SendFrame);
// CPU time is taken for the whole process, because the decoder's thread does its share outside the
// benchmark's own.
BENCHMARK(BM_ReceiveFrame)->Arg(false)->Arg(true)->MeasureProcessCPUTime();
BENCHMARK(BM_Hour)->Iterations(1);
// One iteration is enough, as each simulated share already averages 4000 trials.
BENCHMARK(BM_Delivered)->ArgsProduct({{0, 1, 2, 3}, {5, 10, 20}})->Iterations(1);

// The number after a name is the registered argument: BM_ReceiveFrame/0 decodes on the caller's
// thread and BM_ReceiveFrame/1 on the decoder's own.
const comparison::Rows kRows = {
    {"Parity, 15 + 5 packets / ISA-L", "BM_Parity/15/5", "BM_Isal/15/5", AtMost(1.5)},
    {"Parity, 80 + 10 packets / ISA-L", "BM_Parity/80/10", "BM_Isal/80/10", AtMost(1.5)},
    {"Parity, 170 + 85 packets / ISA-L", "BM_Parity/170/85", "BM_Isal/170/85", AtMost(1.5)},
    {"Rebuilding 5 of 15 packets / ISA-L's parity", "BM_Rebuild/15/5", "BM_Isal/15/5", AtMost(2)},
    {"Rebuilding 10 of 80 packets / ISA-L's parity", "BM_Rebuild/80/10", "BM_Isal/80/10", AtMost(2)},
    {"Rebuilding 85 of 170 packets / ISA-L's parity", "BM_Rebuild/170/85", "BM_Isal/170/85", AtMost(2)},
    {"Sending a 20 KB frame / sendto", "BM_SendFrame", "BM_SendTo", AtMost(0.1)},
    {"Receiving it, on one thread / sendto", "BM_ReceiveFrame/0", "BM_SendTo", AtMost(1.0 / 3)},
    {"Receiving it, with both wake-ups / sendto", "BM_ReceiveFrame/1", "BM_SendTo", AtMost(1.0 / 3)},
    {"Allocations for a sent frame", "BM_SendFrame:allocations", "", AtMost(0)},
    {"Allocations for a received frame", "BM_ReceiveFrame/1:allocations", "", AtMost(0)},
    {"Packet FEC, MB for a remote user", "BM_Hour:MB", "", AtMost(1.5)},
    {"Packet FEC, memory after 60 / 10 minutes", "BM_Hour:growth", "", AtMost(1.1)},
    {"Frames through 10 % loss, level 3 / formula", "BM_Delivered/3/10:ours", "BM_Delivered/3/10:binomial"},
    {"Frames through 10 % loss, level 3 / ULPFEC", "BM_Delivered/3/10:ours",
     "BM_Delivered/3/10:ulpfec_random"},
};

}  // namespace
}  // namespace VoctaRTC::test
