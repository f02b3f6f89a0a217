/*
 * Feeds each input twice through loopback sockets, first as a UDP datagram and then as bytes on an
 * accepted TCP connection. Both ways end in `dispatchToAll`, which offers the packet to a row of
 * dispatchers whose handlers pack the parsed message again. One Surface with its engine and
 * sockets serves all inputs, so each round must turn the loop until its bytes are handled and
 * close its connection.
 */
#include <event2/event.h>
#include <unistd.h>

#include "network/tcp_client.h"
#include "network/udp_server.h"
#include "protocol/peer_messages.h"
#include "protocol/report_messages.h"
#include "protocol/vocs_messages.h"
#include "protocol/vos_messages.h"
#include "testing/fuzzing/fuzzer.h"

// This fuzzer sends any bytes, as a datagram and as a stream, through the framing to every message that a
// client reads.
namespace vocta::rtc {
namespace {

// Registers one handler for each message type by folding over the pack. Packing the message again
// makes use of the parsed fields, so that bad values left by the parsing have a chance to show.
template <class... Messages>
PacketDispatcher dispatcherOf() {
  PacketDispatcher dispatcher;
  const auto packAgain = [](const auto& message, const SocketAddress&, uint8_t) {
    Packer packer;
    message.pack(packer);
  };
  (dispatcher.registerHandler<Messages>(packAgain), ...);
  return dispatcher;
}

// Each packet is offered to every row, so a message in one row is reached whatever another row
// does with the same service and uri.
const PacketDispatcher kDispatchers[] = {
    dispatcherOf<VocsVosListResponse, VocsVosListV6Response, VocsCreateChannelResponse,
                 VocsCreateChannelV6Response, PeerStateMessage>(),
    dispatcherOf<VosLoginResponse, VosPing1Response, VosSetParameters, VosNotice83, VosNotice95,
                 VosSpeakerStat, VosStreamStatList, VosAudioPacket, VosAudioRexferPacket,
                 VosAudioRexferRequest, VosVideoPacket, VosVideoRexferRequest, VosVideoRexferPacket,
                 VosVideoPacketStream0, VosVideoPacketStream1, VosVideoPacketStream2, VosRtcpFromVos,
                 VosKeyFrameRequest, VosPeerMessage, VosCompatPeerMessage, VosStreamMessage,
                 VosStreamResendRequest, VosStreamMessageResend, VosStreamSync, VosClientRoleResponse,
                 VosLiveVideoStreamResponse, LastmilePong>(),
    dispatcherOf<PeerEngineMessage>(),
    dispatcherOf<PeerTacticsMessage>(),
    dispatcherOf<PeerAudioCodecSwitch>(),
    dispatcherOf<PeerVideoCodecSwitch>(),
};

void dispatchToAll(const Unpacker& packet, uint16_t service, uint16_t uri) {
  for (const PacketDispatcher& dispatcher : kDispatchers) {
    // Reading moves an unpacker forward, so each dispatcher starts from its own copy of the unread
    // packet.
    Unpacker unread = packet;
    dispatcher.dispatch({}, unread, service, uri);
  }
  // Belongs to no dispatcher, so it is read directly, whatever the service and uri.
  Unpacker(packet).read<ReportAck>();
}

class Surface : TcpClientObserver {
 public:
  Surface() : m_listener(socket(AF_INET, SOCK_STREAM, 0)) {
    m_udp.open([](udp_server&, const SocketAddress&, Unpacker& unpacker, uint16_t service, uint16_t uri) {
      dispatchToAll(unpacker, service, uri);
    });
    m_address = SocketAddress::fromText("127.0.0.1", 0);
    bind(m_listener, m_address.data(), m_address.length());
    listen(m_listener, 1);
    // The socket was bound to port 0, which lets the system choose; this writes the chosen port
    // into `m_address`, where `receiveStream` connects to.
    socklen_t length = SocketAddress::capacity();
    getsockname(m_listener, m_address.data(), &length);
  }

  void receiveDatagram(std::span<const uint8_t> bytes) {
    m_engine.sendDatagram(m_sender, SocketAddress::fromText("127.0.0.1", m_udp.localPort()), bytes);
    turn();
  }

  // The kernel completes the handshake without the loop, so `accept` may block here although the
  // client runs on the same thread. The turns around `send` let the client first notice its
  // connection and then read; the last one lets it see the reset before it is destroyed.
  void receiveStream(std::span<const uint8_t> bytes) {
    tcp_client client(m_engine, m_address, *this, false);
    client.connect();
    const int server = accept(m_listener, nullptr, nullptr);
    turn();
    // The client may have closed already after bad bytes. Without MSG_NOSIGNAL the write could
    // then end the process with SIGPIPE.
    send(server, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    turn();
    // Reset, so that no port stays taken.
    const linger reset{1, 0};
    setsockopt(server, SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
    close(server);
    turn();
  }

 private:
  // Handles what is ready and returns, so an input that causes no event can't stall the run.
  void turn() { event_base_loop(m_engine.eventBase(), EVLOOP_NONBLOCK); }

  void onConnection(tcp_client&, bool) override {}
  void onPacket(tcp_client&, Unpacker& unpacker, uint16_t service, uint16_t uri) override {
    dispatchToAll(unpacker, service, uri);
  }
  void onKeepAlive(tcp_client&) override {}
  void onSocketError(tcp_client&) override {}

  NetworkEngine m_engine;
  udp_server m_udp{m_engine};
  const int m_sender = socket(AF_INET, SOCK_DGRAM, 0);
  const int m_listener;
  SocketAddress m_address;
};

}  // namespace
}  // namespace vocta::rtc

std::vector<FuzzInput> RealInputs() {
  using namespace vocta::rtc;
  const auto framed = [](const auto& message) {
    Packer packer;
    message.pack(packer);
    const auto bytes = packer.finish();
    return FuzzInput(bytes.begin(), bytes.end());
  };
  VocsCreateChannelResponse servers;
  // One entry, so that the list of servers is not empty in at least this frame.
  servers.servers.push_back({0, {127, 0, 0, 1}, 4000, "ticket"});
  return {framed(servers),
          framed(VocsCreateChannelV6Response()),
          framed(VosLoginResponse()),
          framed(VosSetParameters()),
          framed(VosStreamStatList()),
          framed(VosAudioPacket()),
          framed(VosVideoPacket()),
          framed(VosPeerMessage()),
          framed(VosStreamMessage())};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // Made at the first input and never deleted: the sockets are set up once, and no destructor runs
  // at exit.
  static auto& surface = *new vocta::rtc::Surface;
  surface.receiveDatagram({data, size});
  surface.receiveStream({data, size});
  return 0;
}
