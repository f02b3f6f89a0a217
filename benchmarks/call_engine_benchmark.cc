// What the engine thread needs for a channel's media, out and in, beside bare socket calls with datagrams of
// the same size; and whether a packet costs more when more users are in the channel. Then what tactics and
// reports add to it, and video on the direct path beside video through the server.
//
// Only the client's side is timed; the server's is the same for both. The packets go in bursts, as when the
// thread is busy.

#include <benchmark/benchmark.h>
#include <event2/event.h>
#include <time.h>
#include <unistd.h>

#include "benchmarks/comparison.h"
#include "call_engine/call_manager.h"
#include "context/call_context.h"
#include "context/join_channel_command.h"
#include "orvex/call_reporter.h"
#include "orvex/report_service.h"
#include "p2p/direct/p2p_transport.h"
#include "p2p/peer_manager.h"
#include "rtc/rtc_engine_event_handler.h"
#include "rtc/rtc_engine_ex.h"
#include "tactics/create_net_observer.h"
#include "testing/local_servers/local_ice_server.h"

namespace vocta::rtc {
namespace {

constexpr const char* kAppId = "0123456789abcdef";
constexpr int kBurst = 50;
constexpr uint32_t kFirstPeer = 2002;
// Fewer would use up their packet numbers within a second, and be taken for echoes of themselves.
constexpr uint32_t kMinUsers = 10;

// Measures this thread's processor time: other programs don't count.
class Stopwatch {
 public:
  double seconds() const { return now() - m_start; }

 private:
  // The clock stands still while the thread sleeps or waits, so a reading covers work alone.
  static double now() {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) + time.tv_nsec * 1e-9;
  }

  // Read when the Stopwatch is constructed, so declaring one starts it. Asking for seconds()
  // leaves it running.
  const double m_start = now();
};

class Socket {
 public:
  Socket() : m_descriptor(socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK, 0)) {
    // Port 0 lets the system choose a free port; getsockname then writes the chosen one into
    // m_address, which is what address() hands to others.
    m_address = SocketAddress::fromText("127.0.0.1", 0);
    bind(m_descriptor, m_address.data(), m_address.length());
    socklen_t length = SocketAddress::capacity();
    getsockname(m_descriptor, m_address.data(), &length);
  }
  ~Socket() { close(m_descriptor); }
  Socket(const Socket&) = delete;
  Socket& operator=(const Socket&) = delete;

  const SocketAddress& address() const { return m_address; }
  void send(const SocketAddress& to, std::span<const uint8_t> datagram) const {
    sendto(m_descriptor, datagram.data(), datagram.size(), 0, to.data(), to.length());
  }
  void send(const SocketAddress& to, const Packet& message) const {
    // The packed bytes lie in the packer, so it has to live until they are sent.
    Packer packer;
    send(to, message.pack(packer));
  }
  // The result is empty when nothing waits, and good until the next call.
  std::span<const uint8_t> receive(SocketAddress& from) {
    socklen_t length = SocketAddress::capacity();
    // The socket doesn't block: with nothing waiting recvfrom gives -1, which becomes a size of 0
    // and so an empty span.
    const ssize_t size = recvfrom(m_descriptor, m_buffer, sizeof m_buffer, 0, from.data(), &length);
    return {m_buffer, static_cast<size_t>(std::max<ssize_t>(size, 0))};
  }

 private:
  const int m_descriptor;
  SocketAddress m_address;
  uint8_t m_buffer[2048];
};

VosAudioPacket voiceMessage(uint32_t uid, uint16_t seq, std::string_view payload) {
  VosAudioPacket message;
  message.uid = uid;
  message.seq = seq;
  message.senderClock = static_cast<uint16_t>(steadyMs());
  message.payload = payload;
  return message;
}

// Directory and media server of one client.
class Server {
 public:
  uint16_t port() const { return m_socket.address().port(); }

  // Answers what waits, but for media.
  void serve() {
    SocketAddress client;
    // Goes on until the socket is empty. Media match none of the three requests and are dropped,
    // so this also clears away the bursts that the client sent.
    for (;;) {
      const std::span<const uint8_t> datagram = m_socket.receive(client);
      if (datagram.empty()) return;
      Unpacker unpacker(datagram);
      uint16_t service = 0, uri = 0;
      unpacker.checkHeader(service, uri);
      if (uri == VocsCreateChannelRequest::kMessageUri) {
        VocsCreateChannelResponse answer;
        answer.cid = 1;
        answer.uid = 1001;
        // The directory names its own port for the media server, so that the login arrives at this
        // same socket.
        answer.servers.push_back({0, {127, 0, 0, 1}, port(), "ticket"});
        m_socket.send(client, answer);
      } else if (uri == VosLoginRequest::kMessageUri) {
        // relay() sends here, so it needs a login first. The constructor of Client returns once
        // the call is joined, which takes care of that.
        m_link = client;
        m_socket.send(client, VosLoginResponse());
      } else if (uri == VosPing1::kMessageUri) {
        m_socket.send(client, VosPing1Response());
      }
    }
  }
  void relay(const Packet& media) { m_socket.send(m_link, media); }

 private:
  Socket m_socket;
  SocketAddress m_link;
};

// The call engine with everything but the media engine, in a joined call.
class Client {
 public:
  explicit Client(Server& server, CallCompanions companions = {}, const std::string& parameters = "")
      : m_server(server),
        m_context(nullptr, {.eventHandler = &m_handler, .appId = kAppId}, services(std::move(companions))) {
    auto owned = std::make_unique<CallContext>(m_context, "");
    CallContext& call = *owned;
    m_context.resetTaskContext(std::move(owned));
    call.parameters().session.clientType.set(3);  // leaves without ceremony
    // Sends the client to our Server as its directory. The caller's parameters are applied
    // afterwards, so they can override these.
    call.parameters().network.vocsList.set({"127.0.0.1"});
    call.parameters().network.vocsPort.set(server.port());
    set(parameters);
    JoinChannelCommand request;
    request.channelKey = "key";
    request.channelName = "room";
    call.joinChannel(request);
    // Client and server share this thread, so they take turns until the call is joined. runOnce
    // must not block here, or the server would not get to answer.
    while (!call.isJoined()) {
      m_server.serve();
      runOnce();
    }
  }

  void sendVoice(AudioLinkPacket& packet) {
    packet.createTimeMs = steadyMs();
    manager().sendAudioPacket(packet);
  }
  void set(const std::string& json) {
    m_context.parameterRegistry().setParameters(json.c_str(), false, true);
  }
  ICallManager& manager() { return *m_context.getTaskContext()->callManager(); }
  uint64_t receivedPackets() const { return m_context.networkEngine().traffic().rxPackets; }
  void runOnce() { event_base_loop(m_context.networkEngine().eventBase(), EVLOOP_ONCE | EVLOOP_NONBLOCK); }

 private:
  // Static because it runs in the initialiser list, before m_context exists. The lambda keeps a
  // copy of the companions, since it may be called after this function has returned.
  static CallServices services(CallCompanions companions) {
    CallServices services;
    services.callManager = [companions](CallContext& call) {
      return std::make_unique<CallManager>(call, companions);
    };
    if (companions.reporter)
      services.reportService = [](RtcContext& engine) { return std::make_unique<ReportService>(engine); };
    services.peerManager = [](CallContext& call) { return std::make_unique<PeerManager>(call); };
    return services;
  }

  Server& m_server;
  // Stands before m_context, which is given a pointer to it: members are destroyed in reverse
  // order, so the handler outlives the context.
  IRtcEngineEventHandler m_handler;
  RtcContext m_context;
};

// Sends a burst of voice to the client, one packet of each user in turn, and tells how long it took to hear
// it.
class Channel {
 public:
  Channel(Server& server, Client& client, uint32_t users, size_t payloadSize)
      : m_server(server), m_client(client), m_users(users), m_payload(payloadSize, 'v') {}

  double speak() {
    // The count to reach is fixed before the burst, and the burst is sent before the watch starts,
    // so the server's work stays out of the time.
    const uint64_t end = m_client.receivedPackets() + kBurst;
    for (int i = 0; i < kBurst; ++i, ++m_sent) {
      const uint32_t user = m_sent % m_users;
      // With 10 users, packet 25 comes from user 5 and is that user's third, number 2 + 5000 =
      // 5002. The 1000 between users keeps their numbers apart. Large sums wrap at 65536: user 100
      // starts at 34464.
      const auto seq = static_cast<uint16_t>(m_sent / m_users + 1000 * user);
      m_server.relay(voiceMessage(kFirstPeer + user, seq, m_payload));
    }
    const Stopwatch time;
    while (m_client.receivedPackets() < end) m_client.runOnce();
    return time.seconds();
  }

 private:
  Server& m_server;
  Client& m_client;
  const uint32_t m_users;
  const std::string m_payload;
  // Runs on from one burst to the next, so a user's packet numbers go on rising without a gap.
  uint32_t m_sent = 0;
};

void sockets(benchmark::State& state) {
  Socket client, server;
  SocketAddress from;
  Packer packer;
  const std::string payload(static_cast<size_t>(state.range(0)), 'v');
  // Packed once and sent again and again, so that the baseline holds nothing but the socket calls.
  const std::span<const uint8_t> message = voiceMessage(kFirstPeer, 0, payload).pack(packer);
  for (auto _ : state) {
    const Stopwatch out;
    for (int i = 0; i < kBurst; ++i) client.send(server.address(), message);
    const double outSeconds = out.seconds();
    // Untimed: empties the server's socket, so that the next burst finds room.
    while (!server.receive(from).empty()) {
    }
    for (int i = 0; i < kBurst; ++i) server.send(client.address(), message);
    const Stopwatch in;
    for (int i = 0; i < kBurst; ++i) client.receive(from);
    // The benchmark uses manual time: just the 50 sends and the 50 receives of the client.
    state.SetIterationTime(outSeconds + in.seconds());
  }
  // An iteration handles 100 packets, 50 each way, so items_per_second is a rate of packets.
  state.SetItemsProcessed(state.iterations() * kBurst * 2);
}
BENCHMARK(sockets)->ArgName("bytes")->Arg(73)->Arg(1000)->UseManualTime();

void exchangeVoice(benchmark::State& state, const CallCompanions& companions) {
  const auto payloadSize = static_cast<size_t>(state.range(0));
  Server server;
  Client client(server, companions);
  Channel channel(server, client, kMinUsers, payloadSize);
  AudioLinkPacket voice;
  voice.kind = 1;
  voice.payload.assign(payloadSize, 'v');
  for (auto _ : state) {
    const Stopwatch out;
    for (int i = 0; i < kBurst; ++i, ++voice.seq) client.sendVoice(voice);
    const double outSeconds = out.seconds();
    // Untimed. Takes the client's burst off the server's socket and answers pings that came with
    // it.
    server.serve();
    state.SetIterationTime(outSeconds + channel.speak());
  }
  state.SetItemsProcessed(state.iterations() * kBurst * 2);
}

void callEngine(benchmark::State& state) { exchangeVoice(state, {}); }
BENCHMARK(callEngine)->ArgName("bytes")->Arg(73)->Arg(1000)->UseManualTime();

void withTacticsAndReports(benchmark::State& state) {
  exchangeVoice(state, {.netObserver = netob::createNetObserver,
                        .reporter = [](CallContext& call) { return std::make_unique<CallReporter>(call); }});
}
BENCHMARK(withTacticsAndReports)->ArgName("bytes")->Arg(73)->UseManualTime();

void callEngineHears(benchmark::State& state) {
  Server server;
  Client client(server);
  Channel channel(server, client, static_cast<uint32_t>(state.range(0)), 73);
  for (auto _ : state) {
    server.serve();
    state.SetIterationTime(channel.speak());
  }
  // Just the receiving side is timed here, so a burst counts once. It is 50 packets for any number
  // of users, which lets the times for 100 and 1000 users be compared directly.
  state.SetItemsProcessed(state.iterations() * kBurst);
}
BENCHMARK(callEngineHears)->ArgName("users")->Arg(kMinUsers)->Arg(100)->Arg(1000)->UseManualTime();

// The other end of a direct path.
class DirectPeer {
 public:
  explicit DirectPeer(const testing::LocalIceServer& ice)
      : m_ice(SocketAddress::fromText(ice.address(), 3001)) {}

  // Asks to be brought together with whoever is there.
  void knock() {
    IceJoinRequest request;
    request.client = m_identity;
    m_socket.send(m_ice, request);
  }
  // Answers what waits, but for media.
  void serve() {
    SocketAddress from;
    for (std::span<const uint8_t> datagram; !(datagram = m_socket.receive(from)).empty();) {
      Unpacker unpacker(datagram);
      uint16_t service = 0, uri = 0;
      unpacker.checkHeader(service, uri);
      // The first step towards a direct path: the ICE server names who is there, and we ask to be
      // connected with the first of them.
      if (uri == IceJoinResponse::kMessageUri)
        askFor(testing::readMessage<IceJoinResponse>(unpacker)->peers.front());
      if (uri == PeerPing::kMessageUri) answer(*testing::readMessage<PeerPing>(unpacker), from);
    }
  }
  void relay(const Packet& media) { m_socket.send(m_client, media); }

 private:
  void askFor(const IcePeerInfo& peer) {
    IceStunRequest request;
    request.client = m_identity;
    request.remote = peer;
    m_socket.send(m_ice, request);
  }
  void answer(const PeerPing& ping, const SocketAddress& from) {
    PeerPong pong;
    pong.sender = {m_identity.peerId, m_identity.uid};
    pong.target = {m_identity.resource, ping.sender.peerId, ping.sender.uid};
    pong.timestampMs = ping.timestampMs;
    // Where the ping came from is where media must go; before the first ping relay() has no
    // address.
    m_client = from;
    m_socket.send(from, pong);
  }

  // The resource is the app id and the name of the channel that Client joins, so that both ends
  // ask for the same room. The uid is that of the first speaker.
  const IceIdentity m_identity = {kAppId + std::string("-room"), "peer", kFirstPeer};
  const SocketAddress m_ice;
  Socket m_socket;
  SocketAddress m_client;
};

void video(benchmark::State& state) {
  const bool isDirect = state.range(0);
  Server server;
  testing::LocalIceServer ice;
  DirectPeer peer(ice);
  // The client gets the transport in both variants, so they differ in the path taken and not in
  // how the client is built.
  const auto path = [](CallContext& call) { return std::make_unique<P2pTransport>(call); };
  Client client(server, {.directLink = path}, ice.clientParameters());
  client.set(R"({"rtc.video.enabled": true})");
  server.relay(voiceMessage(kFirstPeer, 0, "hello"));
  // Two links are the server's and the direct one. Knocking is repeated until both stand; the 10
  // ms give the ICE server, which this loop doesn't drive, time to answer. Without the direct path
  // the loop is skipped.
  while (isDirect && client.manager().getJoinedLinkCount() < 2) {
    peer.knock();
    usleep(10'000);
    peer.serve();
    client.runOnce();
  }
  VideoLinkPacket packet;
  packet.payload.assign(1000, 'v');
  for (auto _ : state) {
    const Stopwatch out;
    for (int i = 0; i < kBurst; ++i) client.manager().sendVideoPacket(packet);
    const double outSeconds = out.seconds();
    server.serve();
    peer.serve();
    const uint64_t end = client.receivedPackets() + kBurst;
    for (int i = 0; i < kBurst; ++i, ++packet.seq) {
      const auto message = videoMessage<VosVideoPacket>(packet, {.uid = kFirstPeer});
      isDirect ? peer.relay(message) : server.relay(message);
    }
    const Stopwatch in;
    while (client.receivedPackets() < end) client.runOnce();
    state.SetIterationTime(outSeconds + in.seconds());
  }
  state.SetItemsProcessed(state.iterations() * kBurst * 2);
}
BENCHMARK(video)->ArgName("direct")->Arg(0)->Arg(1)->UseManualTime();

using namespace comparison;
// For items_per_second more is better, hence AtLeast, while real is a time. The counter is what
// follows the last colon; the colon before it belongs to the argument, as in bytes:73.
const Rows kRows = {
    {"Call engine, packets of 73 bytes a second / bare sockets", "callEngine/bytes:73:items_per_second",
     "sockets/bytes:73:items_per_second", AtLeast(0.7)},
    {"Call engine, packets of 1000 bytes a second / bare sockets", "callEngine/bytes:1000:items_per_second",
     "sockets/bytes:1000:items_per_second", AtLeast(0.7)},
    {"Call engine, a packet among 1000 users / among 100", "callEngineHears/users:1000:real",
     "callEngineHears/users:100:real"},
    {"Call engine, packets a second with tactics and reports / without",
     "withTacticsAndReports/bytes:73:items_per_second", "callEngine/bytes:73:items_per_second", AtLeast(0.9)},
    {"Video packets a second, direct path / server link", "video/direct:1:items_per_second",
     "video/direct:0:items_per_second", AtLeast(1)},
};

}  // namespace
}  // namespace vocta::rtc
