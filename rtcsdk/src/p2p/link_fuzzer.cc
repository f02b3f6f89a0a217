#include <event2/event.h>

#include "call_engine/call_manager.h"
#include "context/call_context.h"
#include "context/join_channel_command.h"
#include "network/udp_server.h"
#include "p2p/peer_manager.h"
#include "rtc/rtc_engine_event_handler.h"
#include "rtc/rtc_engine_ex.h"
#include "testing/fuzzing/fuzzer.h"

// This fuzzer sends any messages from the media server of a joined call. One byte of uri and one of length
// stand before the fields of each.
namespace vocta::rtc {
namespace {

CallServices services() {
  CallServices services;
  services.callManager = [](CallContext& call) {
    return std::make_unique<CallManager>(call, CallCompanions());
  };
  services.peerManager = [](CallContext& call) { return std::make_unique<PeerManager>(call); };
  return services;
}

class Call {
 public:
  Call() {
    m_context.resetTaskContext(std::make_unique<CallContext>(m_context, ""));
    call().parameters().session.clientType.set(3);  // leaves without ceremony
    call().parameters().session.channelProfile.set(kChannelLiveBroadcasting);
    call().parameters().session.clientRole.set({kRoleBroadcaster, ""});
    call().parameters().video.enabled.set(true);
    call().parameters().network.vocsList.set({"127.0.0.1"});
    m_server.open([this](udp_server&, const SocketAddress& client, Unpacker&, uint16_t, uint16_t uri) {
      m_client = client;
      if (uri == VocsCreateChannelRequest::kMessageUri) {
        VocsCreateChannelResponse answer;
        answer.cid = 1;
        answer.uid = 1001;
        answer.servers.push_back({0, {127, 0, 0, 1}, m_server.localPort(), "ticket"});
        m_server.send_message(client, answer);
      } else if (uri == VosLoginRequest::kMessageUri) {
        m_server.send_message(client, VosLoginResponse());
      }
    });
    call().parameters().network.vocsPort.set(m_server.localPort());
    JoinChannelCommand request;
    request.channelKey = "key";
    request.channelName = "room";
    call().joinChannel(request);
    while (!isJoined()) turn();
  }

  bool isJoined() const { return m_context.getTaskContext()->isJoined(); }

  void receive(uint16_t uri, std::span<const uint8_t> fields) {
    Packer packer;
    packer.put(kMediaService);
    packer.put(uri);
    packer.putRaw(fields.data(), fields.size());
    m_server.send_buffer(m_client, packer.finish());
    turn();
  }

 private:
  CallContext& call() { return *m_context.getTaskContext(); }
  void turn() { event_base_loop(m_context.networkEngine().eventBase(), EVLOOP_NONBLOCK); }

  IRtcEngineEventHandler m_handler;
  RtcContext m_context{nullptr, {.eventHandler = &m_handler, .appId = "0123456789abcdef"}, services()};
  udp_server m_server{m_context.networkEngine()};
  SocketAddress m_client;
};

}  // namespace
}  // namespace vocta::rtc

std::vector<FuzzInput> RealInputs() {
  using namespace vocta::rtc;
  constexpr size_t kFrameHeaderSize = 6;
  FuzzInput input;
  const auto add = [&](auto message) {
    if constexpr (requires { message.uid; }) message.uid = 7;
    if constexpr (requires { message.cid; }) message.cid = 1;
    Packer packer;
    message.pack(packer);
    const auto bytes = packer.finish();
    input.insert(input.end(), {static_cast<uint8_t>(message.kMessageUri),
                               static_cast<uint8_t>(bytes.size() - kFrameHeaderSize)});
    input.insert(input.end(), bytes.begin() + kFrameHeaderSize, bytes.end());
  };
  std::vector<FuzzInput> inputs;
  const auto stream = [&](auto... messages) {
    (add(messages), ...);
    inputs.push_back(std::exchange(input, {}));
  };
  stream(VosAudioPacket(), VosAudioRexferRequest(), VosAudioRexferPacket(), VosSpeakerStat());
  stream(VosVideoPacket(), VosVideoRexferRequest(), VosVideoRexferPacket(), VosKeyFrameRequest(),
         VosRtcpFromVos());
  stream(VosStreamMessage(), VosStreamSync(), VosStreamResendRequest(), VosStreamMessageResend());
  stream(VosPeerMessage(), VosPing1Response(), VosSetParameters(), VosStreamStatList(),
         VosClientRoleResponse());
  return inputs;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  constexpr size_t kHeaderSize = 2;
  constexpr int kInputs = 1000;  // then memory would fill up with users
  static std::unique_ptr<vocta::rtc::Call> call;
  static int left = 0;
  if (!left-- || !call->isJoined()) {
    call = std::make_unique<vocta::rtc::Call>();
    left = kInputs;
  }
  std::span<const uint8_t> rest(data, size);
  while (rest.size() >= kHeaderSize) {
    const size_t length = std::min<size_t>(rest[1], rest.size() - kHeaderSize);
    call->receive(rest[0], rest.subspan(kHeaderSize, length));
    rest = rest.subspan(kHeaderSize + length);
  }
  return 0;
}
