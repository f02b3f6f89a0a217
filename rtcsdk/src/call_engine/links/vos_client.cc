/*
 * Runs the login and the life of a link to one media server over UDP. `join` stores the server and
 * the ticket, and `login` opens the socket and sends the request; a good answer, or another
 * datagram from the server, leads to `becomeJoined`, which starts the timers. From then on
 * `onKeepAlive` pings, and gives the link up after a long silence or a change of the local
 * address. Joining, refusal and loss go through `setState`, which tells the call manager first and
 * then the listeners, while `logout` tells only the manager.
 */
#include "call_engine/links/vos_client.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "call_engine/call_manager.h"
#include "common/clock.h"
#include "common/errors.h"
#include "common/log.h"
#include "common/version.h"
#include "context/call_context.h"
#include "network/network_engine.h"
#include "network/network_monitor.h"

namespace vocta::rtc {
namespace {

constexpr uint32_t kKeepAliveMs = 600;
constexpr uint32_t kRepeatLoginMs = 200;
constexpr uint32_t kPacerMs = 20;
constexpr int kLogins = 3;

// The many packets of media take this short way past the dispatcher.
template <class M, class Handle>
void readThen(Unpacker& unpacker, Handle handle) {
  M message;
  message.unmarshal(unpacker);
  // A message that the unpacker couldn't read is dropped without a call.
  if (unpacker.ok()) handle(message);
}

}  // namespace

VosClient::VosClient(CallContext& context, CallManager& manager, int id)
    : m_context(context),
      m_manager(manager),
      m_id(id),
      m_udp(context.engineContext().networkEngine()),
      m_qos(id),
      m_streamFlags(VosStreamTypeSync::kAudio |
                    (context.parameters().video.enabled() ? VosStreamTypeSync::kHighVideo : 0)),
      m_answers([this](PacedAnswers::Media media, std::span<const uint8_t> datagram) {
        sendAnswer(media, datagram);
      }) {
  CallSignals& signals = context.signals();
  signals.leaveChannel.connect(this, &VosClient::onLeave);
  signals.switchVideoStream.connect(this, &VosClient::onSwitchVideoStream);
  signals.videoEnabled.connect(this, &VosClient::onVideoEnabled);
  // Drops the user's last sequence number, so that one who comes back isn't measured against a
  // number from before.
  signals.peerOffline.connect(this, [this](uint32_t uid, int) { m_lastAudioSeqs.erase(uid); });
  registerHandlers();
  registerMediaHandlers();
  registerControlHandlers();
  log(kLogInfo, "[ch%d] vos initialized", m_id);
}

VosClient::~VosClient() {
  // Sends nothing if the link isn't joined, as after `onLeave`. Otherwise the manager is called
  // from here, so it has to outlive the link.
  logout(kEnded);
  log(kLogInfo, "[ch%d] vos destroyed", m_id);
}

void VosClient::registerHandlers() {
  handle(&VosClient::onLoginResponse);
  handle(&VosClient::onPing1Response);
  m_dispatcher.registerHandler<VosSpeakerStat>(
      [this](const VosSpeakerStat& stat, const SocketAddress&, uint8_t) {
        m_qos.onSpeakerStat(stat);
        m_context.signals().speakerStat(stat);
      });
  m_dispatcher.registerHandler<VosStreamStatList>(
      [this](const VosStreamStatList& stats, const SocketAddress&, uint8_t) {
        m_context.signals().vosQualityGrade(m_id, stats);
      });
}

bool VosClient::isLive() const {
  return m_context.parameters().session.channelProfile() == kChannelLiveBroadcasting;
}

int VosClient::send(const Packet& message) { return m_udp.send_message(m_server, message); }

int VosClient::sendWhenJoined(const Packet& message) { return m_isJoined ? send(message) : -kErrorNotReady; }

// --- Login

int VosClient::join(const SocketAddress& server, const std::string& ticket, int tries) {
  if (m_isJoined) return -kErrorRefused;
  m_server = server;
  m_ticket = ticket;
  m_loginTriesLeft = tries;
  // Stays the same over repeated logins, so the elapsed time in `setState` covers all tries since
  // `join`.
  m_joinStartMs = steadyMs();
  return login();
}

int VosClient::login(int tries) {
  if (m_isJoined) return -kErrorRefused;
  // With 2 tries left, `login(0)` goes on with those 2, while `login(5)` starts anew with 5.
  if (tries > 0) {
    m_loginTriesLeft = tries;
  } else if (m_loginTriesLeft <= 0) {
    return -kErrorCanceled;
  }
  const bool needsTicket =
      m_context.parameters().network.vosList().empty() && m_context.state() == CallState::kCall;
  // A missing ticket uses up no try, unlike a failed bind or send below.
  if (needsTicket && m_ticket.empty()) {
    log(kLogError, "[ch%d] invalid ticket to login", m_id);
    return -kErrorInvalidArgument;
  }
  // A socket that is still open is kept, so a repeated login comes from the same port.
  if (!m_udp.isOpen() && !openSocket()) {
    log(kLogError, "[ch%d] cannot bind to socket, err=%d", m_id, errno);
    --m_loginTriesLeft;
    return -kErrorBindSocket;
  }
  m_qos.reset();
  const int result = sendLogin();
  // Counted down whatever the result, and after sending, so that the log line in `sendLogin` still
  // counts the present try.
  --m_loginTriesLeft;
  return result;
}

bool VosClient::openSocket() {
  constexpr int kBufferSize = 1024 * 1024;
  const bool isIpv6Only = m_context.engineContext().networkMonitor().info().isIpv6Only();
  const auto onPacket = [this](udp_server&, const SocketAddress& sender, Unpacker& unpacker, uint16_t service,
                               uint16_t uri) { onDatagram(sender, unpacker, service, uri); };
  if (!m_udp.open(onPacket, isIpv6Only ? AF_INET6 : AF_INET)) return false;
  // Only a lack of buffer space leads to a second request, for 512 KiB. No result of these
  // requests keeps the socket from being used.
  if (m_udp.set_socket_buffer_size(kBufferSize) == -ENOBUFS) m_udp.set_socket_buffer_size(kBufferSize / 2);
  return true;
}

int VosClient::sendLogin() {
  const CallSession& session = m_context.session();
  // `onLoginResponse` sets this state when the server aborts the connection; while it lasts,
  // logins stop here without sending.
  if (session.connectionState == ConnectionState::kAborted) return -kErrorNotCompleted;
  // The repeats call this method too; the test for the timer keeps them from setting the count
  // back to 3 and going on for ever.
  if (session.connectionState == ConnectionState::kConnected && !m_repeatLoginTimer) {
    m_repeatedLoginsLeft = kLogins;
    m_repeatLoginTimer = m_context.engineContext().networkEngine().createTimer([this] { onRepeatLogin(); },
                                                                               kRepeatLoginMs, true);
  }
  VosLoginRequest request;
  request.cid = session.channelId;
  request.uid = session.uid;
  request.wallClockMs = wallClockMs();
  request.properties = loginProperties();
  request.ticket = m_ticket;
  log(kLogInfo, "[ch%d] Login VOS (proto:%d, cid:%u, uid:%u, ts:%llu, ticket size:%u stream:%s) %d: %s", m_id,
      static_cast<int>(request.protocolVersion), request.cid, request.uid,
      static_cast<unsigned long long>(request.wallClockMs), static_cast<unsigned>(m_ticket.size()),
      streamFlagsText().c_str(), m_loginTriesLeft, m_server.text().c_str());
  // Kept for `hasMoved`, which compares it with the address that would be used now.
  m_loginSource = sourceAddressTo(m_server);
  return send(request);
}

std::map<uint32_t, std::string> VosClient::loginProperties() const {
  // The numbers go out as the keys of the login's properties, so they can't be changed on this
  // side alone.
  enum Key : uint32_t {
    kVersion = 1,
    kNetworkType = 2,
    kAppId = 3,
    kLocalAddress = 4,
    kSessionId = 5,
    kLimits = 10,
    kStreams = 11,
    kMode = 12,
    kClientKind = 13,
    kChannelName = 14,
    kInfo = 15,
    kBroadcastLogin = 16,
    kPermissionKey = 17,
  };
  const RtcContext& engine = m_context.engineContext();
  const CallSession& session = m_context.session();
  const NetworkInfo& network = engine.networkMonitor().info();

  std::map<uint32_t, std::string> properties = {
      {kVersion, kSdkVersion},
      {kAppId, engine.appId()},
      {kSessionId, session.sessionId},
      {kStreams, std::to_string(m_streamFlags)},
      {kClientKind, "8"},
      {kChannelName, session.channelName},
      {kInfo, session.info},
      {kMode, std::to_string(loginMode())},
  };
  if (network.type != kNetworkUnknown) properties[kNetworkType] = networkTypeName(network.type);
  const std::string& localAddress = network.isIpv6Only() ? network.localIpv6 : network.localIpv4;
  if (!localAddress.empty()) properties[kLocalAddress] = localAddress;

  const int limit = bitrateLimit();
  if (limit > 0) properties[kLimits] = "{\"bitrateLimit\":" + std::to_string(limit) + "}";

  const std::string& permissionKey = m_context.parameters().session.clientRole().permissionKey;
  // The two belong together: with either of them empty, or outside a live channel, neither is
  // sent.
  if (isLive() && !m_context.broadcastLogin().empty() && !permissionKey.empty()) {
    properties[kBroadcastLogin] = m_context.broadcastLogin();
    properties[kPermissionKey] = permissionKey;
  }
  return properties;
}

// Returns the limit in bit/s; 0 or less means that there is none.
int VosClient::bitrateLimit() const {
  constexpr int kZelappBitrate = 540000;
  const int configured = m_context.parameters().video.bitrateLimit();
  if (configured > 0) return configured;
  const JsonValue mediaProfile = m_context.engineContext().getChatEngineProfile();
  return isZelappAudioProfile(mediaProfile) ? getMaxAudioBitrateSupported(mediaProfile, kZelappBitrate)
                                            : configured;
}

// Returns 0 in a communication. In a broadcast the number tells the role, and is two higher with two streams.
int VosClient::loginMode() const {
  if (!isLive()) return 0;
  // One stream gives 1 or 2; two streams give 3 for a broadcaster and 4 for others.
  const int mode = m_context.clientRole() == kRoleBroadcaster ? 1 : 2;
  return m_context.parameters().session.dualStreamMode() ? mode + 2 : mode;
}

std::string VosClient::streamFlagsText() const {
  std::string text = wantsAudio() ? "+A" : "-A";
  if (!wantsVideo()) return text + "-V";
  text += "+V";
  if (m_streamFlags & VosStreamTypeSync::kLowVideo) text += "L";
  if (m_streamFlags & VosStreamTypeSync::kHighVideo) text += "H";
  return text;
}

void VosClient::onRepeatLogin() {
  // The count starts at 3 and is compared before it falls: the ticks at 200 and 400 ms find 3 and
  // 2 and send, the one at 600 ms finds 1 and ends the timer. With the first login that makes
  // three.
  if (!m_isJoined && m_repeatedLoginsLeft-- >= 2) {
    sendLogin();
    return;
  }
  m_repeatedLoginsLeft = 0;
  m_repeatLoginTimer.reset();
}

void VosClient::onLoginResponse(const VosLoginResponse& response) {
  // The two clocks are compared by their low 32 bits; the difference comes out right, with its
  // sign, as long as they are less than about 24 days apart.
  log(kLogInfo, "[ch%d] **VOS response to login request (res %u elapsed %d, server ts %llu, s-c:%d) from %s",
      m_id, response.result, static_cast<int>(steadyMs() - m_context.session().joinTimeMs),
      static_cast<unsigned long long>(response.serverTimeMs),
      static_cast<int>(static_cast<uint32_t>(response.serverTimeMs) - static_cast<uint32_t>(wallClockMs())),
      m_server.text().c_str());
  const int detail = static_cast<int>(response.result);
  switch (response.result) {
    case VosLoginResponse::kJoined:
      becomeJoined();
      return;
    case VosLoginResponse::kAborted:
      log(kLogError, "[ch%d] connection aborted", m_id);
      // Set before `setState`, after which this object may be gone; it also makes later logins
      // fail in `sendLogin`.
      m_context.session().connectionState = ConnectionState::kAborted;
      setState(kErrorChannelKeyExpired, detail);
      return;
    case VosLoginResponse::kRefused:
    case VosLoginResponse::kTicketRefused:
      setState(kErrorLoginRefused, detail);
      return;
    default:
      setState(kErrorOpenChannelRejected, detail);
  }
}

void VosClient::becomeJoined() {
  NetworkEngine& engine = m_context.engineContext().networkEngine();
  ++m_joinCount;
  m_keepAliveTimer = engine.createTimer([this] { onKeepAlive(); }, kKeepAliveMs, true);
  // Without this the first tick would measure from an earlier join, or from 0, and could take the
  // gap for a standstill.
  m_lastKeepAliveMs = steadyMs();
  if (isLive()) {
    m_answers.restart();
    m_pacerTimer = engine.createTimer([this] { onPacerTick(); }, kPacerMs, true);
  }
  m_repeatLoginTimer.reset();
  m_repeatedLoginsLeft = 0;
  // Has to come before the ping: it marks the link as joined, without which `sendPing1` returns at
  // once.
  setState(0, 0);
  sendPing1();
  if (isLive()) m_context.setClientRole(m_context.parameters().session.clientRole().role);
}

// Whoever hears of a lost or refused link may end it: nothing of this object may be used after the signal,
// except when the link has joined.
void VosClient::setState(int code, int detail) {
  // Comes first, so that whoever is told below already finds the new state in `isJoined`.
  m_isJoined = code == 0;
  m_qos.reset();
  m_manager.onLinkStateChanged(m_id, code);
  const VosLoginResult result = {this, m_joinCount, static_cast<uint32_t>(steadyMs() - m_joinStartMs), code,
                                 detail};
  m_context.signals().vosLoginResult(result);
}

// --- Life of the link

void VosClient::onDatagram(const SocketAddress& sender, Unpacker& unpacker, uint16_t service, uint16_t uri) {
  // Other senders are dropped before the time is noted, so they can't make a lost link look alive.
  if (!(sender == m_server)) return;
  m_lastReceiveMs = steadyMs();
  // The server would not speak to us had it not let us in, so its answer to the login was lost.
  if (!m_isJoined && uri != VosLoginResponse::kMessageUri) {
    becomeJoined();
    // Has to follow `becomeJoined`, which resets `m_qos`.
    m_qos.beginWithNextReport();
  }
  switch (uri) {
    case VosAudioPacket::kMessageUri:
      return readThen<VosAudioPacket>(unpacker, [this](const auto& message) { onAudio(message); });
    case VosVideoPacket::kMessageUri:
      return readThen<VosVideoPacket>(unpacker, [this](const auto& message) { onVideo(message); });
    case VosVideoRexferPacket::kMessageUri:
      return readThen<VosVideoRexferPacket>(unpacker,
                                            [this](const auto& message) { onVideoAnswer(message); });
    default:
      m_dispatcher.dispatch(sender, unpacker, service, uri);
  }
}

void VosClient::onKeepAlive() {
  constexpr uint64_t kLostMs = 4000;
  constexpr uint64_t kQuietMs = 1000;
  constexpr uint64_t kPingIntervalMs = 2000;
  constexpr uint64_t kStandstillMs = 1500;
  constexpr uint64_t kAnswerMs = 2000;  // as long as a login may take
  const uint64_t now = steadyMs();
  // This client may have stood still itself, as while a sound device hangs. Then the silence was our own, and
  // the server still has time to answer.
  if (now - std::exchange(m_lastKeepAliveMs, now) > kKeepAliveMs + kStandstillMs)
    m_lastReceiveMs = std::max(m_lastReceiveMs, now - (kLostMs - kAnswerMs));
  // After a hang of ten seconds this gives at most 2000 ms, not 10000: enough for a ping in this
  // very tick, and 2000 ms short of a loss.
  const uint64_t silenceMs = now - m_lastReceiveMs;
  if (hasMoved()) {
    log(kLogInfo, "[ch%d] another way to the vos: login again", m_id);
    m_udp.close();  // what still comes the old way is no sign that the server knows the new one
    // Released before the signal, after which this object may no longer exist. `becomeJoined`
    // makes a new timer.
    m_keepAliveTimer.reset();
    setState(kErrorOpenChannelTimedOut, 0);
  } else if (silenceMs > kLostMs) {
    log(kLogError,
        m_isJoined ? "[ch%d] lost vos connection, diff %d ms" : "[ch%d] login vos timeout, diff %d ms", m_id,
        static_cast<int>(silenceMs));
    m_keepAliveTimer.reset();
    setState(kErrorOpenChannelTimedOut, 0);
  } else if (silenceMs >= kQuietMs || now - m_lastPingMs >= kPingIntervalMs) {
    // With ticks every 600 ms, a busy link whose pings are answered gets one at every fourth tick,
    // after 2400 ms. A quiet second brings it sooner.
    sendPing1();
    if (wantsVideo()) syncStreamType();
  } else if (m_isPingOpen) {
    // The last ping is still unanswered, so it is followed by another at the next tick rather than
    // after two seconds.
    sendPing1();
  }
}

// Another network has become the preferred one, beside the old or in its place. The server drops what comes
// from an address that hasn't logged in.
bool VosClient::hasMoved() const {
  if (!m_isJoined) return false;
  const SocketAddress source = sourceAddressTo(m_server, m_loginSource.port());
  // Without a usable address nothing is known to have moved; a link that is really down is found
  // by its silence.
  return source.family() != AF_UNSPEC && source != m_loginSource;
}

int VosClient::sendPing1() {
  if (!m_isJoined) return -kErrorNotReady;
  VosPing1 ping;
  ping.cid = m_context.session().channelId;
  ping.uid = m_context.session().uid;
  // Shared with the second ping in `onPing1Response`; wraps from 65535 to 0.
  ping.seq = m_pingSeq++;
  ping.audioPacketsSent = m_qos.audioSent();
  ping.videoPacketsSent = m_qos.videoSent();
  ping.clientTimeMs = steadyMs();
  // Noted whether or not sending succeeds, so a ping that failed is followed by another at the
  // next tick.
  m_lastPingMs = ping.clientTimeMs;
  m_isPingOpen = true;
  log(kLogPeer, "[ch%d] Ping1 (cid:%u, uid:%u): %s", m_id, ping.cid, ping.uid, m_server.text().c_str());
  return send(ping);
}

void VosClient::onPing1Response(const VosPing1Response& response) {
  m_isPingOpen = false;
  if (m_isJoined) {
    VosPing2 ping;
    ping.cid = m_context.session().channelId;
    ping.uid = m_context.session().uid;
    ping.seq = m_pingSeq++;
    // The server gets its own time back, which lets it measure the round trip on one clock.
    ping.serverTimeMs = response.serverTimeMs;
    log(kLogPeer, "[ch%d] Ping2 (cid:%u, uid:%u): %s", m_id, ping.cid, ping.uid, m_server.text().c_str());
    send(ping);
  }
  const LinkQuality quality = m_qos.calculate(response);
  m_manager.updateRtt();
  if (IPeerManager* peers = m_context.peerManager()) {
    peers->setVideoStreamDelay(quality.rttMs);
    for (const auto& [uid, delayMs] : response.peerDelays) peers->setPeerDelay(uid, delayMs);
  }
  m_context.signals().vosQualityUpdated(static_cast<uint32_t>(m_id), quality);
}

void VosClient::logout(LogoutReason reason) {
  // Makes a second call harmless: after `onLeave` the destructor neither sends nor reports again.
  if (!m_isJoined) return;
  VosLogout message;
  message.cid = m_context.session().channelId;
  message.uid = m_context.session().uid;
  send(message);
  m_joinCount = 0;
  m_isJoined = false;
  m_isPingOpen = false;
  m_qos.reset();
  m_manager.onLinkStateChanged(m_id, reason);
}

void VosClient::onLeave() {
  // Stopped here because `logout` leaves the timer alone, and a later tick would report the
  // silence after leaving as a timeout.
  m_keepAliveTimer.reset();
  logout(kLeft);
}

}  // namespace vocta::rtc
