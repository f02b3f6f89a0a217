#include "call_engine/directory/vocs_client.h"

#include <arpa/inet.h>

#include <algorithm>
#include <cerrno>

#include "common/clock.h"
#include "common/errors.h"
#include "common/log.h"
#include "context/call_context.h"
#include "context/join_channel_command.h"
#include "network/nat64.h"
#include "network/network_engine.h"
#include "network/network_monitor.h"
#include "protocol/vocs_messages.h"

namespace vocta::rtc {
namespace {

constexpr uint32_t kTimerMs = 1000;
constexpr uint32_t kAnswerTimeoutMs = 2000;
constexpr uint32_t kNoChannel = 0xffffffff;
// The port at which media servers answer clients that come without a channel.
constexpr uint16_t kVosListPort = 5888;

bool isAddressText(const std::string& text) { return isIpv4Text(text) || isIpv6Text(text); }

std::string withoutZone(const std::string& address) {
  if (isIpv4Text(address)) return address;
  return isIpv6Text(address) ? address.substr(0, address.find('%')) : std::string();
}

// Returns the text of an address that an answer holds as octets, or as 4 or 16 bytes in a string. The text is
// empty when the address leads nowhere.
std::string addressText(const Ipv4Octets& ip) {
  char text[INET_ADDRSTRLEN];
  return inet_ntop(AF_INET, ip.data(), text, sizeof text);
}
std::string addressText(const std::string& ip) {
  constexpr size_t kIpv4Size = 4, kIpv6Size = 16;
  char text[INET6_ADDRSTRLEN];
  if (ip.size() == kIpv4Size) return inet_ntop(AF_INET, ip.data(), text, sizeof text);
  if (ip.size() != kIpv6Size || ip == std::string(kIpv6Size, '\0')) return "";
  return inet_ntop(AF_INET6, ip.data(), text, sizeof text);
}

template <class Ticket>
std::vector<VosEntry> toEntries(const std::vector<Ticket>& tickets) {
  std::vector<VosEntry> entries;
  for (const Ticket& ticket : tickets) {
    std::string address = addressText(ticket.ip);
    if (!address.empty()) entries.push_back({std::move(address), ticket.port, ticket.ticket});
  }
  return entries;
}

std::string findDetail(const std::map<std::string, std::string>& details, const char* key) {
  const auto detail = details.find(key);
  return detail == details.end() ? std::string() : detail->second;
}

int errorOfChannelRefusal(uint32_t code) {
  switch (code) {
    case 5:
    case 11:
      return kErrorInvalidAppId;
    case 7:
      return kErrorInvalidChannelName;
    case 9:
    case 12:
      return kErrorInvalidChannelKey;
    case 10:
    case 13:
      return kErrorChannelKeyExpired;
    default:
      return kErrorLookupChannelRejected;
  }
}

int errorOfListRefusal(uint32_t code) {
  switch (code) {
    case 5:
      return kErrorInvalidAppId;
    case 7:
      return kErrorInvalidChannelName;
    default:
      return kErrorLookupChannelRejected;
  }
}

}  // namespace

VocsClient::VocsClient(CallContext& context, const VocsSignals& signals)
    : m_context(context), m_signals(signals), m_udp(context.engineContext().networkEngine()) {
  startLookup();
  if (signals.joinChannel) signals.joinChannel->connect(this, &VocsClient::onJoinChannel);
  if (signals.serversNeeded) signals.serversNeeded->connect(this, &VocsClient::onServersNeeded);
  if (signals.vosListRequest) signals.vosListRequest->connect(this, &VocsClient::onVosListRequest);
  if (signals.networkChanged) signals.networkChanged->connect(this, &VocsClient::onNetworkChanged);
  registerChannelAnswer<VocsCreateChannelResponse>();
  registerChannelAnswer<VocsCreateChannelV6Response>();
  registerListAnswer<VocsVosListResponse>();
  registerListAnswer<VocsVosListV6Response>();
  // The client of a mere network test has no key, and must not take the listener's place from the call's.
  if (signals.joinChannel) {
    m_context.parameters().network.renewChannelKey.setListener(
        [this](const std::string& key) { onRenewChannelKey(key); });
  }
  log(kLogInfo, "[vocs] vocs initialized");
}

VocsClient::~VocsClient() {
  if (m_signals.joinChannel) m_context.parameters().network.renewChannelKey.setListener(nullptr);
}

// --- Jobs

void VocsClient::onJoinChannel(const JoinChannelCommand& command) {
  log(kLogInfo, "[vocs] lookup channel...");
  m_key = command.channelKey;
  m_channelName = command.channelName;
  m_info = command.info;
  m_uid = command.uid;
  startJob(Mode::kCreateChannel);
}

void VocsClient::onServersNeeded() { runJob(m_mode); }

void VocsClient::onVosListRequest() { startJob(Mode::kVosList); }

void VocsClient::onNetworkChanged(bool ipv6OnlyChanged, int, int) {
  if (ipv6OnlyChanged) {
    m_udp.close();
    m_tcp.reset();
  }
  m_servers.reset();
  startLookup();
  if (m_isRunning) return;
  if (m_mode == Mode::kCreateChannel && m_signals.serversNeeded) {
    runJob(Mode::kCreateChannel);
  } else if (m_mode == Mode::kVosList && m_signals.vosListRequest) {
    startJob(Mode::kVosList);
  }
}

void VocsClient::onRenewChannelKey(const std::string& key) {
  if (key.empty()) {
    log(kLogError, "[vocs] invalid dynamic key to renew");
  } else if (key == m_key && std::ranges::count(m_asked, key, &Question::key)) {
    // One that no server has seen is news, also when it is given once more.
    log(kLogError, "[vocs] dynamic key is not updated");
  } else {
    m_key = key;
    ConnectionState& state = m_context.session().connectionState;
    if (state != ConnectionState::kAborted) return;
    state = ConnectionState::kLost;
    // When a media server ended the call, the directory had answered long before.
    m_isRunning = true;
    requestFromNextServer();  // `runJob` would wait for the answers to the old key
  }
}

void VocsClient::startLookup() {
  m_lookup.reset();
  const NetworkParameters& parameters = m_context.parameters().network;
  const std::vector<std::string>& configured = parameters.vocsList();
  if (!configured.empty()) {
    m_servers.clear();
    if (!parameters.vocsPort()) {
      m_servers.setAddresses(configured);
      return;
    }
    std::vector<VocsServerList::Endpoint> endpoints;
    for (const std::string& address : configured) endpoints.emplace_back(address, parameters.vocsPort());
    m_servers.setEndpoints(endpoints);
    return;
  }
  m_lookup =
      std::make_unique<HostLookup>(m_context.engineContext(), RTC_DIRECTORY_HOST, !m_servers.availableCount(),
                                   [this](const std::vector<std::string>& addresses) {
                                     m_servers.setAddresses(addresses);
                                     if (m_isRunning) runJob(m_mode);
                                   });
}

void VocsClient::startJob(Mode mode) {
  m_answerCount = 0;
  m_jobStartMs = steadyMs();
  m_asked.clear();
  runJob(mode);
}

// Keeps several questions open, but only one while the call has lost its connection.
int VocsClient::runJob(Mode mode) {
  m_mode = mode;
  const ConnectionState state = m_context.session().connectionState;
  if (state == ConnectionState::kAborted) return -kErrorNotCompleted;
  const size_t limit = state == ConnectionState::kConnected ? 3 : 1;
  m_isRunning = true;
  while (m_servers.pendingCount() < limit && m_servers.availableCount() > 0) {
    if (const int error = requestFromNextServer()) return error;
  }
  return 0;
}

int VocsClient::requestFromNextServer() {
  if (m_mode == Mode::kCreateChannel && m_channelName.empty()) {
    log(kLogError, "[vocs] invalid channel name to create channel");
    return -kErrorInvalidChannelName;
  }
  if (m_mode == Mode::kCreateChannel && m_key.empty()) {
    log(kLogError, "[vocs] invalid app ID or channel key to create channel");
    return -kErrorInvalidAppId;
  }
  if (m_mode == Mode::kVosList && m_context.engineContext().appId().empty()) {
    log(kLogError, isIpv6Only() ? "[vocs/6] app id must be specified" : "[vocs] app id must be specified");
    return -kErrorInvalidAppId;
  }
  if (!m_timer) {
    m_timer = m_context.engineContext().networkEngine().createTimer([this] { onTimer(); }, kTimerMs, true);
  }
  SocketAddress server;
  if (const int error = selectServer(server)) return error;

  // An IPv4 server behind NAT64 still reads IPv4 questions; for lists the network decides.
  const bool isNative = m_mode == Mode::kVosList || !ipv4Inside(server);
  return ask(server, isIpv6Only() && isNative, "",
             [&](const Packet& question) { return m_udp.send_message(server, question); });
}

int VocsClient::selectServer(SocketAddress& server) {
  if (!m_servers.availableCount()) {
    log(kLogError, "[vocs] no available vocs to be selected");
    return -kErrorNoChannelAvailable;
  }
  if (!m_udp.isOpen() && !openSocket()) {
    log(kLogError, "[vocs] cannot bind to socket, err=%d", errno);
    return -kErrorBindSocket;
  }
  if (!m_servers.select(!isIpv6Only(), server)) {
    log(kLogError, "[vocs] no available vocs");
    return -kErrorNoChannelAvailable;
  }
  std::erase_if(m_asked, [&](const Question& question) { return question.server == server; });
  m_asked.push_back({server, m_key});
  connectCompanion(server);
  return 0;
}

bool VocsClient::openSocket() {
  const auto onPacket = [this](udp_server&, const SocketAddress& sender, Unpacker& unpacker, uint16_t service,
                               uint16_t uri) {
    if (!findQuestion(sender)) return;
    m_dispatcher.dispatch(sender, unpacker, service, uri, kUdp);
  };
  return m_udp.open(onPacket, isIpv6Only() ? AF_INET6 : AF_INET);
}

// Only a server that was asked may tell us where our channel is.
const VocsClient::Question* VocsClient::findQuestion(const SocketAddress& server) const {
  const auto question = std::ranges::find(m_asked, server, &Question::server);
  return question == m_asked.end() ? nullptr : &*question;
}

void VocsClient::connectCompanion(const SocketAddress& server) {
  if (m_context.session().connectionState != ConnectionState::kConnected) return;
  if (m_tcp && !m_tcp->is_idle()) return;
  if (server.family() != AF_INET && !ipv4Inside(server)) return;
  m_tcp = std::make_unique<tcp_client>(m_context.engineContext().networkEngine(), server, *this, true);
  if (!m_tcp->connect()) m_tcp.reset();
}

void VocsClient::onTimer() {
  if (m_servers.pendingCount()) {
    VocsResult result;
    result.timedOut = m_servers.collectTimeouts(kAnswerTimeoutMs);
    if (!result.timedOut.empty() && m_isRunning) {
      log(kLogInfo, "[vocs] waiting for response timeout, size %d", static_cast<int>(result.timedOut.size()));
      result.error = kErrorLookupChannelTimedOut;
      emitResult(result);
    }
  }
  if (!m_servers.pendingCount() && !m_isRunning) {
    log(kLogDebug, "[vocs] job done, timer canceled");
    m_tcp.reset();
    m_timer.reset();
  }
  if (m_isRunning) runJob(m_mode);
}

// --- Questions

template <class Send>
int VocsClient::ask(const SocketAddress& server, bool speaksIpv6, const char* via, Send send) {
  const char* prefix = speaksIpv6 ? "[vocs/6]" : "[vocs]";
  if (m_mode == Mode::kVosList) {
    log(kLogInfo, "%s %srequest vos list.......", prefix, via);
    const auto sendQuestion = [&](auto question) {
      question.appId = m_context.engineContext().appId();
      return send(question);
    };
    return speaksIpv6 ? sendQuestion(VocsVosListV6Request()) : sendQuestion(VocsVosListRequest());
  }
  const auto sendQuestion = [&](auto question) {
    question.clientTs = wallClockMs();
    question.key = m_key;
    question.channelName = m_channelName;
    question.info = m_info;
    question.uid = m_uid;
    log(kLogInfo, "%s %screating channel with %s, ts %llu.......", prefix, via, server.text().c_str(),
        static_cast<unsigned long long>(question.clientTs));
    return send(question);
  };
  return speaksIpv6 ? sendQuestion(VocsCreateChannelV6Request()) : sendQuestion(VocsCreateChannelRequest());
}

bool VocsClient::isIpv6Only() const { return m_context.engineContext().networkMonitor().info().isIpv6Only(); }

void VocsClient::onConnection(tcp_client& client, bool connected) {
  if (!m_isRunning || !m_tcp) return;
  log(kLogInfo, "[vocs/t] tcp %s %s with %p", m_mode == Mode::kCreateChannel ? "create channel" : "find vos",
      connected ? "connected" : "disconnected", static_cast<void*>(&client));
  if (!connected) {
    client.close();
    return;
  }
  const SocketAddress& server = client.address();
  const bool isMapped = m_mode == Mode::kCreateChannel && ipv4Inside(server);
  ask(server, server.family() == AF_INET6 && !isMapped, "tcp - ",
      [&](const Packet& question) { return client.send_message(question); });
}

void VocsClient::onPacket(tcp_client& client, Unpacker& unpacker, uint16_t service, uint16_t uri) {
  // The answer may end the client.
  const SocketAddress server = client.address();
  m_dispatcher.dispatch(server, unpacker, service, uri, kTcp);
}

void VocsClient::onSocketError(tcp_client& client) {
  log(kLogError, "[vocs] socket error on tcp link %p", static_cast<void*>(&client));
  client.close();
}

// --- Answers

template <class Answer>
void VocsClient::registerChannelAnswer() {
  m_dispatcher.registerHandler<Answer>(
      [this](const Answer& answer, const SocketAddress& sender, uint8_t transport) {
        onChannelAnswer(answer, toEntries(answer.servers), {sender, static_cast<Transport>(transport)});
      });
}

template <class Answer>
void VocsClient::registerListAnswer() {
  m_dispatcher.registerHandler<Answer>(
      [this](const Answer& answer, const SocketAddress& sender, uint8_t transport) {
        std::vector<std::string> addresses;
        for (const auto& server : answer.servers) {
          if constexpr (std::is_same_v<Answer, VocsVosListResponse>) {
            addresses.push_back(addressText(server.ip));
          } else {
            addresses.push_back(server.ip);
          }
        }
        onListAnswer(answer.code, addresses, {sender, static_cast<Transport>(transport)});
      });
}

template <class Answer>
void VocsClient::onChannelAnswer(const Answer& answer, std::vector<VosEntry> servers,
                                 const Responder& responder) {
  const std::string name = responder.address.text();
  const char via = responder.transport == kUdp ? 'u' : 't';
  const uint64_t now = steadyMs();
  const int elapsedMs = static_cast<int>(now - m_context.session().joinTimeMs);
  const auto serverTs = static_cast<unsigned long long>(answer.serverTs);

  VocsResult result;
  result.cid = answer.cid;
  result.uid = answer.uid;
  result.responder = responder.address;
  result.elapsedMs = static_cast<uint32_t>(now - m_jobStartMs);
  result.code = answer.code;
  if (answer.code) {
    log(kLogError,
        "[vocs/%c] responsed from %s with error: %d, elapsed: %d, server ts: %llu. connection aborted", via,
        name.c_str(), answer.code, elapsedMs, serverTs);
    const bool isNews = m_servers.reportResult(responder.address, static_cast<int>(answer.code));
    // A refusal of a key that was renewed meanwhile would end the call again, and the application may have no
    // other key to give.
    const Question* question = findQuestion(responder.address);
    if (question && question->key != m_key) return;
    result.error = errorOfChannelRefusal(answer.code);
    if (result.error == kErrorLookupChannelRejected) {
      // The application can't help. Other servers may still say yes, or this one when it's asked again.
      if (isNews) emitResult(result);
      return;
    }
    emitResult(result);
    m_context.session().connectionState = ConnectionState::kAborted;
    return;
  }
  if (servers.empty()) {
    log(kLogError, "[vocs/%c] responsed from %s without vos, elapsed: %d, server ts: %llu", via, name.c_str(),
        elapsedMs, serverTs);
    m_servers.reportResult(responder.address, -1);
    result.error = kErrorNoChannelAvailable;
    emitResult(result);
    return;
  }
  log(kLogInfo, "[vocs/%c] **responsed from %s, %u vos, elapsed %d, server ts %llu, wan ip %s", via,
      name.c_str(), static_cast<unsigned>(servers.size()), elapsedMs, serverTs,
      findDetail(answer.details, "uip").c_str());
  m_servers.reportSuccess(responder.address);
  result.servers = std::move(servers);
  takeChannelAnswer(result, answer.serverTs, answer.details);
  emitResult(result);
  m_tcp.reset();
}

void VocsClient::takeChannelAnswer(VocsResult& result, uint64_t serverTs,
                                   const std::map<std::string, std::string>& details) {
  result.wanAddress = withoutZone(findDetail(details, "uip"));
  result.count = ++m_answerCount;
  CallSession& session = m_context.session();
  if (findDetail(details, "country") == "CN") session.countryFlag = 1;
  if (const std::string app = findDetail(details, "app"); !app.empty()) m_context.setBroadcastLogin(app);
  m_isRunning = false;
  session.serverTime = {.serverMs = serverTs, .receivedMs = steadyMs()};
  std::vector<VosEntry> configured = configuredServers(m_context.parameters().network.vosPort());
  if (!configured.empty()) result.servers = std::move(configured);
  if (!m_uid) m_uid = result.uid;
}

void VocsClient::onListAnswer(uint32_t code, const std::vector<std::string>& addresses,
                              const Responder& responder) {
  const std::string name = responder.address.text();
  const char via = responder.transport == kUdp ? 'u' : 't';
  const uint64_t now = steadyMs();
  const int elapsedMs = static_cast<int>(now - m_context.session().joinTimeMs);

  VocsResult result;
  result.cid = kNoChannel;
  result.uid = kNoChannel;
  result.responder = responder.address;
  result.code = code;
  if (code) {
    log(kLogError, "[vocs/%c] responsed from %s with error: %d, elapsed: %d", via, name.c_str(), code,
        elapsedMs);
    m_servers.reportResult(responder.address, static_cast<int>(code));
    result.error = errorOfListRefusal(code);
    emitResult(result);
    return;
  }
  if (addresses.empty()) {
    log(kLogError, "[vocs/%c] responsed from %s without vos, elapsed: %d", via, name.c_str(), elapsedMs);
    m_servers.reportResult(responder.address, -1);
    result.error = kErrorNoChannelAvailable;
    emitResult(result);
    return;
  }
  log(kLogInfo, "[vocs/%c] **responsed from %s, %u vos refreshed", via, name.c_str(),
      static_cast<unsigned>(addresses.size()));
  m_servers.reportSuccess(responder.address);
  ++m_answerCount;
  m_isRunning = false;
  result.elapsedMs = static_cast<uint32_t>(now - m_jobStartMs);
  result.servers = configuredServers(kVosListPort);
  if (result.servers.empty()) {
    for (const std::string& address : addresses) {
      result.servers.push_back({withoutZone(address), kVosListPort, ""});
    }
  }
  emitResult(result);
  m_tcp.reset();
}

void VocsClient::emitResult(const VocsResult& result) {
  if (m_signals.result) m_signals.result->emit(result);
}

// The media servers that the application chose in place of the directory's.
std::vector<VosEntry> VocsClient::configuredServers(uint16_t port) const {
  std::vector<VosEntry> servers;
  for (const std::string& address : m_context.parameters().network.vosList()) {
    if (isAddressText(address)) servers.push_back({address, port, ""});
  }
  return servers;
}

}  // namespace vocta::rtc
