#include "orvex/call_reporter.h"

#include <thrift/protocol/TCompactProtocol.h>
#include <thrift/transport/TBufferTransports.h>

#include "call_engine/links/vos_client.h"
#include "common/chat_engine_exports.h"
#include "common/clock.h"
#include "common/errors.h"
#include "common/version.h"
#include "context/join_channel_command.h"
#include "network/network_monitor.h"
#include "orvex/report_kinds.h"
#include "protocol/call_events.h"

namespace vocta::rtc {
namespace {

using apache::thrift::protocol::TCompactProtocolT;
using apache::thrift::transport::TMemoryBuffer;

constexpr int kEventRetries = 5;
constexpr int32_t kPlatformMacOs = 8;

std::string ipText(const SocketAddress& address) { return AddressEntry::fromSocketAddress(address).ip; }

const std::string& localIp(const NetworkInfo& network) {
  return network.isIpv6Only() ? network.localIpv6 : network.localIpv4;
}

// What a directory's answer and a media server's have in common.
struct Outcome {
  int32_t error;
  int32_t serverCode;
  uint32_t successes;
  uint32_t responseMs;
};

void describeOutcome(const Outcome& outcome, PelkoHeader& header, auto& record) {
  header.__set_success(!outcome.error);
  if (outcome.error) record.__set_ec(outcome.error);
  if (outcome.serverCode) record.__set_sc(outcome.serverCode);
  if (!outcome.error && outcome.successes == 1) record.__set_firstSuccess(true);
  record.__set_responseTime(static_cast<int32_t>(outcome.responseMs));
}

void describeVersions(PelkoSession& record) {
  int engineBuild = 0;
  record.__set_ver(std::string(kSdkVersion) + "_" + kSdkSourceVersion);
  record.__set_sdkBuildNumber(kSdkBuild);
  record.__set_cheVer(std::string(getMediaEngineVersion(&engineBuild)) + "_" + getMediaEngineSourceVersion());
  record.__set_cheBuildNumber(engineBuild);
}

template <class Record>
Record pictureRecord(int width, int height) {
  Record record;
  record.__set_width(width);
  record.__set_height(height);
  return record;
}

// The stages of the direct path that most of its records begin with.
template <class Record>
Record stunRecord(uint32_t uid, uint64_t openMs, uint64_t joinMs) {
  Record record;
  record.__set_peerUid(uid);
  record.__set_openTs(static_cast<int64_t>(openMs));
  record.__set_joinIceTs(static_cast<int64_t>(joinMs));
  return record;
}

}  // namespace

CallReporter::CallReporter(CallContext& context) : m_context(context) {
  m_counterValues[counter::kMagicId] = -1;  // 0 is a value
  CallSignals& signals = context.signals();
  signals.joinChannel.connect(this, &CallReporter::onJoinChannel);
  signals.vocsResult.connect(this, &CallReporter::onVocsResult);
  signals.vosLoginResult.connect(this, &CallReporter::onVosLoginResult);
  signals.peerOnline.connect(this, &CallReporter::onPeerOnline);
  signals.leaveChannel.connect(this, &CallReporter::onLeaveChannel);
  signals.firstVideoFrame.connect(this, &CallReporter::onFirstVideoFrameDrawn);
  signals.firstRemoteVideoDecoded.connect(this, &CallReporter::onFirstRemoteVideoDecoded);
  signals.audioStats.connect(this, &CallReporter::onAudioJitterStats);
  signals.videoStats.connect(this, &CallReporter::onVideoStats);
  signals.peerCounters.connect(this, &CallReporter::onDataStreamStats);
  signals.p2pOpen.connect(this, &CallReporter::onP2pOpened);
  signals.p2pJoinIce.connect(this, &CallReporter::onP2pIceJoined);
  signals.p2pStartStun.connect(this, &CallReporter::onP2pStunStarted);
  signals.p2pStunSucceeded.connect(this, &CallReporter::onP2pStunSucceeded);
  signals.p2pSendDataBeginning.connect(this, &CallReporter::onP2pFirstData);
  signals.p2pSwitch.connect(this, &CallReporter::onP2pSwitched);
  signals.networkChanged.connect(this, &CallReporter::onNetworkChanged);
  signals.p2pStunStat.connect(this, &CallReporter::onP2pStunStat);
  signals.streamMessageError.connect(this, &CallReporter::onDataStreamError);
  signals.videoStreamSwitchEvent.connect(this, &CallReporter::onVideoStreamSwitch);
}

// --- Sending

int CallReporter::sendReportItem(const ReportItem& item, RtcContext& engine, int retries) {
  constexpr uint32_t kUsualSize = 1024;
  IReportService* service = engine.getReportService();
  if (!service) return -kErrorNotSupported;
  const auto buffer = std::make_shared<TMemoryBuffer>(kUsualSize);
  TCompactProtocolT<TMemoryBuffer> protocol(buffer);
  if (!item.write(&protocol)) return -kErrorFailed;
  uint8_t* bytes = nullptr;
  uint32_t size = 0;
  buffer->getBuffer(&bytes, &size);
  return service->sendReport({bytes, size}, retries);
}

PelkoHeader CallReporter::counterHeader() const {
  PelkoHeader header;
  header.__set_sid(m_context.session().sessionId);
  header.__set_lts(static_cast<int64_t>(wallClockMs()));
  return header;
}

PelkoHeader CallReporter::eventHeader() const {
  const CallSession& session = m_context.session();
  PelkoHeader header = counterHeader();
  if (!session.channelName.empty()) header.__set_cname(session.channelName);
  if (session.channelId) header.__set_cid(session.channelId);
  if (session.uid) header.__set_uid(session.uid);
  return header;
}

PelkoHeader CallReporter::timedHeader() const {
  return timedHeader(static_cast<int64_t>(steadyMs() - m_context.session().joinTimeMs));
}

PelkoHeader CallReporter::timedHeader(int64_t elapsedMs) const {
  PelkoHeader header = eventHeader();
  header.__set_elapse(elapsedMs);
  return header;
}

template <class Record>
int CallReporter::sendEvent(const PelkoHeader& header, Record& record) {
  return sendReportItem(toReportItem(header, record), m_context.engineContext(), kEventRetries);
}

// --- Told by others

int CallReporter::reportRating(RtcContext& engine, const std::string& callId, int32_t rating,
                               const std::string& description) {
  PelkoHeader header;
  header.__set_sid(callId);
  PelkoRating record;
  record.__set_vk(engine.appId());
  record.__set_rating(rating);
  record.__set_description(description);
  return sendReportItem(toReportItem(header, record), engine, kEventRetries);
}

template <class Record>
int CallReporter::sendPacked(std::string_view packed) {
  if (packed.empty()) return -kErrorInvalidArgument;
  Record record;
  record.__set_payload({packed.begin(), packed.end()});
  return sendEvent(eventHeader(), record);
}

int CallReporter::reportNetOb2(std::string_view text) { return sendPacked<PelkoNetOb2>(text); }
int CallReporter::reportNetOb3(std::string_view packed) { return sendPacked<PelkoNetOb3>(packed); }
int CallReporter::reportNetOb4(std::string_view packed) { return sendPacked<PelkoNetOb4>(packed); }

// --- The network

// The names of a Wi-Fi network are told in one country alone.
template <class Record>
void CallReporter::describeWifi(Record& record) const {
  const NetworkInfo& network = m_context.engineContext().networkMonitor().info();
  if (network.type != kNetworkWifi || m_context.session().countryFlag != 1) return;
  record.__set_ssid(network.ssid);
  record.__set_bssid(network.bssid);
}

template <class Record>
void CallReporter::describeSignal(Record& record) const {
  const NetworkInfo& network = m_context.engineContext().networkMonitor().info();
  describeWifi(record);
  record.__set_siglevel(network.level);
  if (isCellular(network.type)) record.__set_rssi(network.rssi);
}

void CallReporter::onNetworkChanged(bool, int, int) {
  const NetworkInfo& network = m_context.engineContext().networkMonitor().info();
  PelkoNetworkInformation record;
  record.__set_networkType(network.type);
  record.__set_networkSubType(network.subtype);
  record.__set_localIp(localIp(network));
  describeSignal(record);
  sendEvent(eventHeader(), record);
}

// --- From the join to the end

void CallReporter::onJoinChannel(const JoinChannelCommand& request) {
  m_firstPeerReported = false;
  const RtcContext& engine = m_context.engineContext();
  PelkoSession record;
  record.__set_vk(engine.appId());
  record.__set_os1(kPlatformMacOs);
  record.__set_did(engine.deviceDescription());
  record.__set_info(request.info);
  describeVersions(record);

  const NetworkInfo& network = engine.networkMonitor().info();
  record.__set_net1(network.type);
  record.__set_netSubType(network.subtype);
  if (!localIp(network).empty()) record.__set_localIp(localIp(network));
  describeSignal(record);

  const RtcParameters& parameters = m_context.parameters();
  record.__set_channelMode(parameters.network.channelMode());
  record.__set_channelProfile(parameters.session.channelProfile());
  record.__set_clientType(parameters.session.clientType());
  record.__set_clientRole(m_context.clientRole());

  const PreviousSessionInfo& before = m_context.previousSession();
  if (parameters.network.lastmileTest()) {
    record.__set_pnq(before.lastmileQuality.grade);
    record.__set_lost(before.lastmileQuality.lostPercent);
  }
  if (!before.lastSid.empty()) record.__set_lsid(before.lastSid);
  if (!before.failedSid.empty()) record.__set_fsid(before.failedSid);
  sendEvent(eventHeader(), record);
}

// The session learns channel and user from the same signal, after us.
void CallReporter::onVocsResult(const VocsResult& result) {
  PelkoHeader header = timedHeader();
  if (!header.cid && result.cid) header.__set_cid(result.cid);
  if (!header.uid && result.uid) header.__set_uid(result.uid);
  PelkoVocs record;
  describeOutcome({.error = result.error,
                   .serverCode = static_cast<int32_t>(result.code),
                   .successes = result.count,
                   .responseMs = result.elapsedMs},
                  header, record);
  if (result.responder.family() != AF_UNSPEC) {
    record.__set_serverIp(ipText(result.responder));
  } else if (!result.timedOut.empty()) {
    record.__set_serverIpList({});
    for (const SocketAddress& server : result.timedOut) record.serverIpList.push_back(ipText(server));
  }
  describeWifi(record);
  sendEvent(header, record);
}

void CallReporter::onVosLoginResult(const VosLoginResult& result) {
  PelkoHeader header = timedHeader();
  PelkoVos record;
  describeOutcome({.error = result.code,
                   .serverCode = result.serverCode,
                   .successes = result.loginCount,
                   .responseMs = result.elapsedMs},
                  header, record);
  record.__set_serverIp(ipText(result.link->server()));
  const ICallManager* call = m_context.callManager();  // gone when the links of a call end with it
  record.__set_channelCount(call ? static_cast<int32_t>(call->getJoinedLinkCount()) : 0);
  sendEvent(header, record);
}

void CallReporter::onPeerOnline(uint32_t uid, int elapsedMs) {
  if (std::exchange(m_firstPeerReported, true)) return;
  PelkoPeer record;
  record.__set_peerUid(uid);
  sendEvent(timedHeader(elapsedMs), record);
}

void CallReporter::onLeaveChannel() {
  PelkoQuit record;
  sendEvent(eventHeader(), record);
  if (IReportService* service = m_context.engineContext().getReportService()) service->logStats();
}

// --- Video

void CallReporter::onFirstVideoFrameDrawn(bool local, uint32_t uid, int width, int height, int elapsedMs) {
  if (local) {
    auto record = pictureRecord<PelkoViLocalFrame>(width, height);
    sendEvent(timedHeader(elapsedMs), record);
  } else {
    auto record = pictureRecord<PelkoViRemoteFrame>(width, height);
    record.__set_peerUid(uid);
    sendEvent(timedHeader(elapsedMs), record);
  }
}

void CallReporter::onFirstRemoteVideoDecoded(uint32_t uid, int width, int height, int elapsedMs) {
  auto record = pictureRecord<PelkoViRemoteFrameDecoded>(width, height);
  record.__set_peerUid(uid);
  sendEvent(timedHeader(elapsedMs), record);
}

void CallReporter::onVideoStreamSwitch(const VideoStreamSwitchEvent& event) {
  PelkoHeader header = timedHeader();
  header.__set_peer(event.uid);
  PelkoSwitchVideoStream record;
  record.__set_eventType(static_cast<int16_t>(event.type));
  record.__set_expectedStream(static_cast<int16_t>(event.stream));
  record.__set_requestId(event.requestId);
  record.__set_beginTs(static_cast<int64_t>(event.beginMs));
  record.__set_endTs(static_cast<int64_t>(event.endMs));
  sendEvent(header, record);
}

// --- The direct path

void CallReporter::onP2pOpened() {
  PelkoP2POpen record;
  sendEvent(timedHeader(), record);
}

void CallReporter::onP2pIceJoined(uint32_t uid, uint64_t openMs,
                                  const std::map<AddressEntry, AddressEntry>& seenAs,
                                  const AddressList& localAddresses) {
  PelkoP2PJoinIce record;
  record.__set_peerUid(uid);
  record.__set_openTs(static_cast<int64_t>(openMs));
  record.__set_externalAddresses({});
  for (const auto& [server, address] : seenAs)
    record.externalAddresses[formatAddressEntry(server)] = formatAddressEntry(address);
  record.__set_localAddress({});
  for (const AddressEntry& address : localAddresses)
    record.localAddress.push_back(formatAddressEntry(address));
  sendEvent(timedHeader(), record);
}

void CallReporter::onP2pStunStarted(uint32_t uid, uint64_t openMs, uint64_t joinMs) {
  auto record = stunRecord<PelkoP2PStartStun>(uid, openMs, joinMs);
  sendEvent(timedHeader(), record);
}

void CallReporter::onP2pStunSucceeded(uint32_t uid, uint64_t openMs, uint64_t joinMs, uint64_t startMs,
                                      const std::string& peerAddress) {
  auto record = stunRecord<PelkoP2PSuccStun>(uid, openMs, joinMs);
  record.__set_startStunTs(static_cast<int64_t>(startMs));
  record.__set_peerAddr(peerAddress);
  sendEvent(timedHeader(), record);
}

void CallReporter::onP2pFirstData(uint32_t uid, uint64_t openMs, uint64_t joinMs, uint64_t startMs,
                                  uint64_t successMs) {
  auto record = stunRecord<PelkoP2PSendDataBeginning>(uid, openMs, joinMs);
  record.__set_startStunTs(static_cast<int64_t>(startMs));
  record.__set_succStunTs(static_cast<int64_t>(successMs));
  sendEvent(timedHeader(), record);
}

void CallReporter::onP2pSwitched(int status) {
  PelkoP2PSwitch record;
  record.__set_status(static_cast<int16_t>(status));
  record.__set_reportTs(static_cast<int64_t>(wallClockMs()));
  sendEvent(timedHeader(), record);
}

void CallReporter::onP2pStunStat(const P2pStunStat& stat) {
  PelkoP2PStunStat record;
  record.__set_code(static_cast<int16_t>(stat.code));
  record.__set_stunId(stat.stunId);
  record.__set_resource(stat.resource);
  record.__set_fromId(stat.ownPeerId);
  record.__set_toId(stat.peerId);
  record.__set_sourceIp(stat.publicAddress);
  record.__set_destIp(stat.peerAddress);
  sendEvent(timedHeader(), record);
}

}  // namespace vocta::rtc
