/*
 * Puts one long-lived client into a call and plays the other parties from plain UDP sockets on
 * loopback. An input is cut into records by LLVMFuzzerTestOneInput(), and Client::act() turns each
 * into a datagram or a pause. The replaced sendto() learns the client's port from its traffic to
 * the ICE port and leaves it in g_clientPort, where act() finds the destination. RealInputs()
 * packs real messages into the same records as starting points.
 */
#include <event2/event.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "call_engine/call_manager.h"
#include "context/join_channel_command.h"
#include "network/test_loop.h"
#include "p2p/direct/p2p_transport.h"
#include "p2p/peer_manager.h"
#include "protocol/peer_messages.h"
#include "rtc/rtc_engine_ex.h"
#include "testing/fuzzing/fuzzer.h"
#include "testing/local_servers/local_ice_server.h"

// This fuzzer sends any messages to the direct path's socket, from its ICE server, its peer and a stranger,
// with pauses between them. Before the fields of each stand three bytes: who, the uri, and the length. Each
// input has a new call.
namespace vocta::rtc {
namespace {

// The order matters: the actors before kPause own sockets, so kPause is also the size of m_actors,
// and kActors is the modulus for the first byte of a record.
enum Actor : uint8_t { kServer, kPeer, kStranger, kPause, kActors };  // of a pause, the uri is its seconds

constexpr uint32_t kUser = 7, kPeerUid = 8;
// Must agree with the cid in join(): IceServerList::load() takes 3000 + (cid & 3), which is 3000
// for cid 100.
constexpr uint16_t kIcePort = 3000;
uint16_t g_clientPort = 0;

CallServices services() {
  CallServices services;
  services.callManager = [](CallContext& call) {
    const auto path = [](CallContext& context) { return std::make_unique<P2pTransport>(context); };
    return std::make_unique<CallManager>(call, CallCompanions{.directLink = path});
  };
  services.peerManager = [](CallContext& call) { return std::make_unique<PeerManager>(call); };
  return services;
}

class Client {
 public:
  Client() {
    std::string iceAddress, parameters;
    {
      // Lives just long enough to give its address and parameters. It has to be gone before the
      // server's socket is bound to that address below.
      const testing::LocalIceServer forItsAddress;
      iceAddress = forItsAddress.address();
      parameters = forItsAddress.clientParameters();
    }
    for (int& actor : m_actors) actor = socket(AF_INET, SOCK_DGRAM, 0);
    const SocketAddress server = SocketAddress::fromText(iceAddress, kIcePort);
    // The ICE server is recognised by its address, so without this bind its messages would count
    // as a stranger's. The other two sockets need no fixed port.
    if (bind(m_actors[kServer], server.data(), server.length())) std::abort();
    m_context.resetTaskContext(std::make_unique<CallContext>(m_context, ""));
    m_context.parameterRegistry().setParameters(parameters.c_str(), false, true);
    call().parameters().session.clientType.set(3);  // leaves without ceremony
  }

  // Hands the client the answer that a server would give, so none has to run. The packet from uid
  // 8 then makes the peer known as if it had been heard through the relay.
  void join() {
    JoinChannelCommand request;
    request.timeMs = 1;
    request.channelKey = request.channelName = "b";
    request.uid = kUser;
    call().joinChannel(request);
    call().signals().vocsResult({.cid = 100, .uid = kUser, .servers = {{"127.0.0.1", 9, "ticket"}}});
    PeerLinkPacket throughTheRelay;
    throughTheRelay.uid = kPeerUid;
    throughTheRelay.receiveTimeMs = steadyMs();
    call().peerManager()->onPeerMessage(throughTheRelay);
  }
  void leave() { call().leaveChannel(); }

  void act(Actor actor, uint8_t uri, std::span<const uint8_t> fields) {
    // At most 39 seconds, in steps of one: a uri of 45 pauses for 5.
    if (actor == kPause) return advance(m_context.networkEngine(), uri % 40 * 1000, 1000);
    Packer packer;
    packer.put(kIceService);
    packer.put(uint16_t{uri});
    packer.putRaw(fields.data(), fields.size());
    testing::ServerThread::send({m_actors[actor], SocketAddress::fromText("127.0.0.1", g_clientPort)},
                                packer.finish());
    // Lets the client read the datagram before the next record. The message sent afterwards gives
    // resend requests for stream 1 something to refer to; its sequence goes on from one input to
    // the next.
    event_base_loop(m_context.networkEngine().eventBase(), EVLOOP_NONBLOCK);
    call().callManager()->sendStreamMessage(1, ++m_sequence, "data");
  }

 private:
  CallContext& call() { return *m_context.getTaskContext(); }

  IRtcEngineEventHandler m_handler;
  RtcContext m_context{nullptr, {.eventHandler = &m_handler, .appId = "a"}, services()};
  int m_actors[kPause];
  uint32_t m_sequence = 0;
};

}  // namespace
}  // namespace vocta::rtc

// This function stands before the C library's. The client would probe any address that an input names, so
// only what goes to it is really sent; and what it sends to its ICE server tells its port.
extern "C" ssize_t sendto(int socket, const void* data, size_t size, int flags, const sockaddr* to,
                          socklen_t length) {
  using namespace vocta::rtc;
  // Reporting the full size makes the client believe that the datagram went out.
  if (!length || to->sa_family != AF_INET) return static_cast<ssize_t>(size);
  const SocketAddress destination(*reinterpret_cast<const sockaddr_in*>(to));
  // Calls the kernel directly, since sendto() here would call itself.
  if (destination == SocketAddress::fromText("127.0.0.1", g_clientPort))
    return syscall(SYS_sendto, socket, data, size, flags, to, length);
  SocketAddress own;
  socklen_t ownLength = SocketAddress::capacity();
  if (destination.port() == kIcePort && !getsockname(socket, own.data(), &ownLength))
    g_clientPort = own.port();
  return static_cast<ssize_t>(size);
}

std::vector<FuzzInput> RealInputs() {
  using namespace vocta::rtc;
  FuzzInput input;
  // Fills just the fields that a message type has, with the identities that Client uses: app "a",
  // channel "b", uid 7 and peer 8. The frame header is cut off because act() writes a new one. The
  // length has one byte, so a message's fields must fit into 255.
  const auto add = [&](Actor actor, auto message) {
    const IceIdentity self = {"a-b", "peer-1", kUser};
    if constexpr (requires { message.client; }) message.client = self;
    if constexpr (requires { message.target; }) message.target = self;
    if constexpr (requires { message.sender; }) message.sender = {"peer-2", kPeerUid};
    if constexpr (requires { message.remote; }) message.remote = {"peer-2", kPeerUid};
    if constexpr (requires { message.peers; }) message.peers = {{"peer-1", kUser}, {"peer-2", kPeerUid}};
    if constexpr (requires { message.remoteAddresses; }) message.remoteAddresses = {{"127.0.0.1", {9}}};
    if constexpr (requires { message.options; }) message.options = {{IceStartStun::kMode, "1"}};
    if constexpr (requires { message.uid; }) message.uid = kPeerUid;
    if constexpr (requires { message.streamId; }) message.streamId = 1;
    if constexpr (requires { message.seqs; }) message.seqs = {1, 2};
    const std::string fields = message.packed().substr(kFrameHeaderSize);
    input.insert(input.end(),
                 {actor, static_cast<uint8_t>(message.uri), static_cast<uint8_t>(fields.size())});
    input.insert(input.end(), fields.begin(), fields.end());
  };
  std::vector<FuzzInput> inputs;
  // Opens the path with four messages before the given ones, which would otherwise meet a path
  // that isn't connected. The closing pauses are 0, 11, 22 and 33 seconds, all below act()'s 40.
  const auto connectedThen = [&](Actor actor, auto... messages) {
    add(kServer, IceJoinResponse());
    add(kServer, IceStartStun());
    add(kPeer, PeerPing());
    add(kPeer, PeerPong());
    (add(actor, messages), ...);
    input.insert(input.end(), {kPause, static_cast<uint8_t>(inputs.size() * 11), 0});
    inputs.push_back(std::exchange(input, {}));
  };
  const std::string state = PeerStateMessage().packed();
  VosPeerMessage command;
  command.message = state;
  connectedThen(kPeer, P2pAudioPacket(), VosVideoPacket(), VosVideoPacketStream0(), command);
  connectedThen(kPeer, VosStreamMessage(), VosStreamSync(), VosStreamResendRequest(),
                VosStreamMessageResend());
  connectedThen(kServer, IcePeerAddressChanged(), IceStartStun(), IceQuitResponse());
  connectedThen(kServer, IcePong(), IceStartStun());
  return inputs;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace vocta::rtc;
  constexpr size_t kHeaderSize = 3;
  // Kept for the whole process and not destroyed; join() and leave() separate the inputs.
  static auto& client = *new Client;
  client.join();
  for (std::span rest(data, size); rest.size() >= kHeaderSize;) {
    // A length beyond the end is cut: 200 with 10 bytes left gives 10. Fewer than three bytes at
    // the end are ignored, and each round uses up at least three.
    const size_t length = std::min<size_t>(rest[2], rest.size() - kHeaderSize);
    client.act(static_cast<Actor>(rest[0] % kActors), rest[1], rest.subspan(kHeaderSize, length));
    rest = rest.subspan(kHeaderSize + length);
  }
  client.leave();
  return 0;
}
