#include "testing/clocked_call/clocked_call.h"

#include <event2/event.h>

#include "call_engine/call_manager.h"
#include "common/clock.h"
#include "context/join_channel_command.h"
#include "network/network_monitor.h"
#include "network/test_loop.h"
#include "orvex/call_reporter.h"
#include "orvex/report_service.h"
#include "p2p/direct/p2p_transport.h"
#include "p2p/peer_manager.h"
#include "tactics/create_net_observer.h"

namespace vocta::rtc::testing {
namespace {

class KeepingMediaEngine : public MediaEngineControl {
 public:
  explicit KeepingMediaEngine(KeptMedia& kept) : m_kept(kept) {}

  int onAudioPacket(AudioLinkPacket& packet) override { return keep(m_kept.audio, packet); }
  int onVideoPacket(VideoLinkPacket& packet) override { return keep(m_kept.video, packet); }
  int setAudioCodec(const AudioCodecSettings& settings) override {
    return keep(m_kept.codecSettings, settings);
  }

  int onEngineMessage(uint32_t, std::string&, bool) override { return 0; }
  int startRender(uint32_t) override { return 0; }
  int setVideoSettings(const VideoSettings&) override { return 0; }
  int requestKeyFrame(uint32_t) override { return 0; }
  int getSendTargetBitrate(int32_t&) override { return 0; }
  int switchVideoStream(uint32_t, uint32_t) override { return 0; }
  int setVideoMinimumPlayout(uint32_t, int32_t) override { return 0; }
  int setActualSendBitrate(int32_t, int32_t) override { return 0; }
  int updateEngineMode(bool) override { return 0; }
  int muteLocalAudio(bool) override { return 0; }
  int muteLocalVideo(bool) override { return 0; }
  int getEngineEvents(media::ChatEngineEventData&) override { return 0; }

 private:
  static int keep(auto& list, const auto& item) {
    list.push_back(item);
    return 0;
  }

  KeptMedia& m_kept;
};

CallServices services(KeptMedia& media, const SocketAddress& collector) {
  CallServices services;
  services.callManager = [](CallContext& call) {
    return std::make_unique<CallManager>(
        call, CallCompanions{.directLink = [](CallContext& c) { return std::make_unique<P2pTransport>(c); },
                             .netObserver = netob::createNetObserver,
                             .reporter = [](CallContext& c) { return std::make_unique<CallReporter>(c); }});
  };
  services.peerManager = [](CallContext& call) { return std::make_unique<PeerManager>(call); };
  services.mediaEngine = [&media](CallContext&) { return std::make_unique<KeepingMediaEngine>(media); };
  services.reportService = [collector](RtcContext& engine) {
    return std::make_unique<ReportService>(
        engine, ReportServers{.addresses = {collector.addressText()}, .port = collector.port()});
  };
  return services;
}

template <class P>
P packetOf(uint16_t sequence, size_t size) {
  P packet;
  packet.seq = sequence;
  packet.createTimeMs = steadyMs();
  packet.senderClock = static_cast<uint16_t>(packet.createTimeMs);
  packet.payload.assign(size, 'm');
  return packet;
}

}  // namespace

ClockedClient::ClockedClient(ClockedCall& world, uint32_t uid)
    : context(services(media, world.collector.address())), m_world(world), m_uid(uid) {
  context->networkMonitor().update({.localIpv4 = "127.0.0.1", .type = kNetworkWifi});
  context->resetTaskContext(std::make_unique<CallContext>(*context, ""));
  call().parameters().network.vocsList.set({"127.0.0.1"});
  call().parameters().network.vocsPort.set(world.servers.directoryPort());
}

// Leaves without ceremony.
ClockedClient::~ClockedClient() { call().parameters().session.clientType.set(3); }

void ClockedClient::join() {
  JoinChannelCommand request;
  request.timeMs = steadyMs();
  request.channelKey = "key";
  request.channelName = "room";
  request.uid = m_uid;
  call().joinChannel(request);
  m_sessionId = call().session().sessionId;
}

std::vector<int32_t> ClockedClient::reportedUris() const {
  std::vector<int32_t> uris;
  for (const ReportCollector::Report& report : m_world.collector.reports()) {
    const std::string_view bytes(reinterpret_cast<const char*>(report.datagram.data()),
                                 report.datagram.size());
    if (report.header.sendKind == ReportDatagramHeader::kFirstSend && bytes.find(m_sessionId) != bytes.npos)
      uris.push_back(report.item.uri);
  }
  return uris;
}

void ClockedClient::sendMedia() {
  ICallManager* manager = call().callManager();
  if (!manager || !call().isJoined()) return;
  ++m_sequence;
  if (speaks) {
    auto packet = packetOf<AudioLinkPacket>(m_sequence, 60);
    packet.kind = 1;
    manager->sendAudioPacket(packet);
  }
  if (sendsVideo) {
    auto packet = packetOf<VideoLinkPacket>(m_sequence, 900);
    packet.frameNumber = m_sequence;
    packet.framePackets = 1;
    manager->sendVideoPacket(packet);
  }
}

ClockedCall::ClockedCall(LocalServers::Ports ports) : servers(ports) { letWallClockFollow(true); }

ClockedCall::~ClockedCall() { letWallClockFollow(false); }

void ClockedCall::run(uint32_t ms) {
  runUntil([] { return false; }, ms);
}

bool ClockedCall::runUntil(const std::function<bool()>& done, uint32_t limitMs) {
  for (uint32_t ms = 0; ms < limitMs && !done(); ms += kStepMs) step();
  return done();
}

// There and back again, twice over, takes no time.
void ClockedCall::step() {
  constexpr int kRounds = 4;
  advance(m_clock, kStepMs, kStepMs);
  for (ClockedClient& client : m_clients) client.sendMedia();
  for (int round = 0; round < kRounds; ++round) {
    servers.settle();
    ice.settle();
    for (ClockedClient& client : m_clients)
      event_base_loop(client.context->networkEngine().eventBase(), EVLOOP_NONBLOCK);
  }
  collector.settle();
}

}  // namespace vocta::rtc::testing
