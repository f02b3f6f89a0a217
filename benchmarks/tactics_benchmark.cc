// What watching and reporting a call costs: memory in the packet hooks, time for one report, and what piles
// up in an hour.

#include <benchmark/benchmark.h>
#include <sys/socket.h>
#include <thrift/protocol/TCompactProtocol.h>
#include <thrift/transport/TBufferTransports.h>
#include <unistd.h>

#include <cstdlib>

#include "benchmarks/allocations.h"
#include "benchmarks/comparison.h"
#include "common/log.h"
#include "context/test_context.h"
#include "network/test_loop.h"
#include "orvex/call_reporter.h"
#include "orvex/report_kinds.h"
#include "orvex/report_service.h"
#include "protocol/vos_messages.h"
#include "tactics/broadcasting/net_observer.h"
#include "tactics/net_observer.h"

namespace vocta::rtc {
namespace {

// Except for the one that uses generated Thrift code, the benchmarks build a BareCall, whose
// reports go to a loopback socket that is never read, and drive it directly through packet hooks
// and signals. The hooks are judged by the allocations they make. A report raised by a signal is
// timed beside the same record written and sent by hand. The last benchmark moves test time
// through an hour of visiting users and looks at the memory that stays behind and at the reports
// that pile up.
constexpr uint32_t kPeer = 2002;

// A socket that nobody reads, so that no other thread works meanwhile.
class Sink {
 public:
  Sink() {
    socklen_t length = SocketAddress::capacity();
    // Port 0 lets the system choose a free one, and getsockname writes the choice back into
    // `address`, from which senders read it. A failure ends the program, since the figures would
    // mean nothing without the socket.
    if (bind(m_socket, address.data(), address.length()) || getsockname(m_socket, address.data(), &length))
      std::abort();
  }
  ~Sink() { close(m_socket); }

  SocketAddress address = SocketAddress::fromText("127.0.0.1", 0);

 private:
  const int m_socket = socket(AF_INET, SOCK_DGRAM, 0);
};

// A call of which only the contexts and the report service are there.
struct BareCall {
  CallServices services() {
    CallServices services;
    // The lambda keeps `this` and reads the sink's port when it is called, so a BareCall has to
    // stay where it was built.
    services.reportService = [this](RtcContext& engine) {
      return std::make_unique<ReportService>(
          engine, ReportServers{.addresses = {"127.0.0.1"}, .port = sink.address.port()});
    };
    return services;
  }

  // The order of these members matters: the sink must be bound before the context can ask for a
  // report service that sends to it, and the call needs the context.
  Sink sink;
  TestContext context{services()};
  CallContext call{*context, ""};
};

template <class Observer>
void hooks(benchmark::State& state) {
  constexpr uint8_t kFramePackets = 5;
  BareCall bare;
  Observer observer(bare.call);
  AudioLinkPacket audio;
  VideoLinkPacket video;
  video.uid = kPeer;
  video.framePackets = kFramePackets;
  // The peer's first packet comes before the counting, so what it sets up once is not charged to a
  // frame.
  observer.onIncomingVideo(video);
  int64_t audioAllocations = 0, videoAllocations = 0;
  for (auto _ : state) {
    const int64_t before = allocations::Count();
    ++audio.seq;
    observer.onOutgoingAudio(audio);
    observer.onIncomingAudio(audio);
    // One reading ends the audio part and begins the video part, so no allocation falls between
    // the two.
    const int64_t between = allocations::Count();
    ++video.frameNumber;
    // The five packets of a frame share its number and differ in index, while the sequence number
    // runs on from frame to frame. Each packet goes out and in, so the video figure covers ten
    // hook calls.
    for (video.packetIndex = 0; video.packetIndex < kFramePackets; ++video.packetIndex, ++video.seq) {
      observer.onOutgoingVideo(video);
      observer.onIncomingVideo(video);
    }
    audioAllocations += between - before;
    videoAllocations += allocations::Count() - between;
  }
  // The flag divides the total by the iterations: 1000 allocations in 1000 iterations are shown as
  // 1.
  state.counters["audio"] = {static_cast<double>(audioAllocations), benchmark::Counter::kAvgIterations};
  state.counters["video"] = {static_cast<double>(videoAllocations), benchmark::Counter::kAvgIterations};
}
BENCHMARK(hooks<netob::NetObserver>)->Name("hooksOfACall")->Iterations(1000);
BENCHMARK(hooks<netob::broadcasting::NetObserver>)->Name("hooksOfABroadcast")->Iterations(1000);

const CallSession kSession = {
    .channelName = "room", .sessionId = std::string(32, 'A'), .channelId = 0x11223344, .uid = 1001};

// All but the first hundred find no place to wait, which saves one small copy.
void reportFromItsSignal(benchmark::State& state) {
  BareCall bare;
  bare.call.session() = kSession;
  // Nothing calls the reporter by name; it works from the call's signals and so has to live
  // through the loop.
  const CallReporter reporter(bare.call);
  setLogFilter(0);
  for (auto _ : state) bare.call.signals().firstRemoteVideoDecoded(kPeer, 640, 360, 500);
}
BENCHMARK(reportFromItsSignal);

void generatedWriteAndSendto(benchmark::State& state) {
  using apache::thrift::transport::TMemoryBuffer;
  // The header and the record carry the values that the signal reports above: the same session,
  // peer, picture size and elapsed time.
  PelkoHeader header;
  header.__set_sid(kSession.sessionId);
  header.__set_cname(kSession.channelName);
  header.__set_cid(kSession.channelId);
  header.__set_uid(kSession.uid);
  header.__set_lts(1'700'000'000'000);
  header.__set_elapse(500);
  PelkoViRemoteFrameDecoded record;
  record.__set_peerUid(kPeer);
  record.__set_width(640);
  record.__set_height(360);
  // The item is built once, outside the loop, so only writing and sending it are timed.
  const ReportItem item = toReportItem(header, record);

  const Sink sink;
  const int sender = socket(AF_INET, SOCK_DGRAM, 0);
  const auto buffer = std::make_shared<TMemoryBuffer>();
  apache::thrift::protocol::TCompactProtocolT<TMemoryBuffer> protocol(buffer);
  const uint8_t datagramHeader[12] = {};
  for (auto _ : state) {
    // Resetting rewinds the buffer but keeps its memory, so later iterations need not grow it
    // again.
    buffer->resetBuffer();
    buffer->write(datagramHeader, sizeof datagramHeader);
    item.write(&protocol);
    uint8_t* bytes = nullptr;
    uint32_t size = 0;
    // This yields a pointer into the buffer rather than a copy, good until the buffer is written
    // again.
    buffer->getBuffer(&bytes, &size);
    sendto(sender, bytes, size, 0, sink.address.data(), sink.address.length());
  }
  close(sender);
}
BENCHMARK(generatedWriteAndSendto);

// An hour shared by 1000 users leaves 3600 ms for each, so the visits of all of them add up to the
// hour.
constexpr uint32_t kUsers = 1000, kStayMs = 3'600'000 / kUsers;

// A user is heard and seen, complains, and goes.
void visit(CallContext& call, INetObserver& observer, uint32_t uid) {
  VosAudioReceiveReport heard;
  heard.user = uid;
  call.signals().audioStats(heard);
  VideoLinkPacket video;
  video.uid = uid;
  // Just one packet of the two is handed over for each frame, so the observer is left with frames
  // that are not whole.
  video.framePackets = 2;
  for (; video.frameNumber < 50; ++video.frameNumber) observer.onIncomingVideo(video);
  netob::TacticsAudioStat stat;
  stat.uid = uid;
  observer.onPeerMessage(uid, stat.packed());
  call.signals().vosQualityUpdated(0, {});
  // Time passes while the user is still present. Going offline comes last, because anHour counts
  // what remains after that.
  advance(call.engineContext().networkEngine(), kStayMs, kStayMs / 2);
  call.signals().peerOffline(uid, 0);
}

void anHour(benchmark::State& state) {
  letWallClockFollow(true);
  for (auto _ : state) {
    BareCall watched;
    netob::NetObserver observer(watched.call);
    // One extra visit, under an id outside 1 to 1000, comes before the first reading, so that what
    // is set up only once does not count as growth.
    visit(watched.call, observer, kUsers + 1);
    const int64_t before = allocations::BytesOfThisThread();
    // Each visitor has a new id, so anything kept for a user who has left would add up a thousand
    // times.
    for (uint32_t uid = 1; uid <= kUsers; ++uid) visit(watched.call, observer, uid);
    state.counters["tactics_growth_bytes"] = static_cast<double>(allocations::BytesOfThisThread() - before);

    BareCall reported;
    const CallReporter reporter(reported.call);
    // The cast holds because the factory in BareCall makes a ReportService.
    const auto& service = static_cast<ReportService&>(*reported.context->getReportService());
    size_t mostWaiting = 0;
    for (uint32_t uid = 1; uid <= kUsers; ++uid) {
      // This raises 20000 reports in all. The queue is read right after each twenty, before time
      // moves on and the service can send or drop some.
      for (int event = 0; event < 20; ++event)
        reported.call.signals().firstRemoteVideoDecoded(uid, 640, 360, 0);
      mostWaiting = std::max(mostWaiting, service.pendingCount());
      advance(reported.context->networkEngine(), kStayMs, kStayMs / 2);
    }
    state.counters["most_waiting"] = static_cast<double>(mostWaiting);
  }
  // The setting outlives this function, so it is taken back for whatever runs next.
  letWallClockFollow(false);
}
BENCHMARK(anHour)->Iterations(1);

using namespace comparison;
// The limits for audio and video cover a packet or frame on its way out and in together.
const Rows kRows = {
    {"Tactics, allocations for an audio packet", "hooksOfACall:audio", {}, AtMost(0)},
    {"Tactics, allocations for a video frame", "hooksOfACall:video", {}, AtMost(1)},
    {"Tactics of a broadcast, allocations for an audio packet", "hooksOfABroadcast:audio", {}, AtMost(0)},
    {"Tactics of a broadcast, allocations for a video frame", "hooksOfABroadcast:video", {}, AtMost(1)},
    {"A report from its signal / generated write and sendto", "reportFromItsSignal",
     "generatedWriteAndSendto", AtMost(1.5)},
    {"An hour with 1000 users, bytes that the tactics grow by", "anHour:tactics_growth_bytes", {}, AtMost(0)},
    {"An hour with a silent collector, most reports waiting", "anHour:most_waiting", {}, AtMost(100)},
};

}  // namespace
}  // namespace vocta::rtc
