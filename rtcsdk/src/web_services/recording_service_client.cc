#include "web_services/recording_service_client.h"

#include <openssl/pem.h>
#include <openssl/rsa.h>

#include <cstdlib>
#include <utility>

#include "common/errors.h"
#include "common/formats/split_string.h"
#include "common/formats/text_codec.h"
#include "common/log.h"
#include "context/call_context.h"
#include "context/event_notifier.h"
#include "network/nat64.h"
#include "network/network_monitor.h"
#include "rtc/json_value.h"

namespace vocta::rtc {
namespace {

constexpr uint16_t kHttpPort = 80;
// Shared with the recording service.
constexpr uint64_t kAppIdSeed = 0x7265636f72646572;

template <auto kFree>
struct Free {
  void operator()(auto* object) const { kFree(object); }
};
using KeyPtr = std::unique_ptr<EVP_PKEY, Free<EVP_PKEY_free>>;
using KeyContextPtr = std::unique_ptr<EVP_PKEY_CTX, Free<EVP_PKEY_CTX_free>>;

KeyPtr readPublicKey(const std::string& pem) {
  const std::unique_ptr<BIO, Free<BIO_free>> input(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())));
  if (!input) {
    log(kLogError, "Failed to create key BIO");
    return nullptr;
  }
  KeyPtr key(PEM_read_bio_PUBKEY(input.get(), nullptr, nullptr, nullptr));
  if (!key) log(kLogError, "Failed to create RSA");
  return key;
}

// Returns the encrypted text for a URL, or an empty one when the key can't encrypt it.
std::string encrypt(EVP_PKEY& key, const std::string& text) {
  const KeyContextPtr context(EVP_PKEY_CTX_new(&key, nullptr));
  std::string bytes(EVP_PKEY_get_size(&key), '\0');
  size_t size = bytes.size();
  const bool isEncrypted = context && EVP_PKEY_encrypt_init(context.get()) > 0 &&
                           EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) > 0 &&
                           EVP_PKEY_encrypt(context.get(), reinterpret_cast<uint8_t*>(bytes.data()), &size,
                                            reinterpret_cast<const uint8_t*>(text.data()), text.size()) > 0;
  return isEncrypted ? urlEncode(commons::ZBase64::Encode(bytes.data(), size)) : "";
}

}  // namespace

struct RecordingServiceClient::ActionTexts {
  const char* api;
  const char* path;
  const char* sending;
  const char* url;
  const char* answered;
  const char* timedOut;
};

const RecordingServiceClient::ActionTexts& RecordingServiceClient::textsOf(Action action) {
  static constexpr ActionTexts kTexts[] = {
      {"rtc.api.start_recording_service", "start", "starting", "startRecordingUrl", "starting",
       "start request timeout"},
      {"rtc.api.stop_recording_service", "stop", "request stop", "stopStatusUrl", "stopping",
       "stop request timeout"},
      {"rtc.api.query_recording_service_status", "status", "request query", "queryRecordingUrl",
       "query status", "query request timeout"},
  };
  return kTexts[static_cast<size_t>(action)];
}

RecordingDiscovery RecordingDiscovery::builtIn() {
  return {RTC_RECORDING_HOST, SocketAddress::fromText(RTC_RECORDING_ADDRESS, kHttpPort)};
}

RecordingServiceClient::RecordingServiceClient(CallContext& context, RecordingDiscovery discovery)
    : m_context(context),
      m_discovery(std::move(discovery)),
      m_discoveryRequest(context.engineContext().networkEngine()) {
  // What still waits for the server was meant for the channel that is left.
  context.signals().leaveChannel.connect(this, [this] { failDiscovery(kErrorCanceled); });
  if (m_discovery.host.empty()) return;
  m_discoveryLookup = context.engineContext().resolveHost(
      &m_discoveryLookup, m_discovery.host,
      [this](int error, const std::vector<std::string>& addresses) {
        if (error || addresses.empty()) return;
        m_discovery.address = SocketAddress::fromText(addresses.front(), kHttpPort);
      },
      true);
}

int RecordingServiceClient::startRecordingService(const std::string& key) {
  log(kLogInfo, "[rec-s] start");
  return requestWithKey(Action::kStart, key);
}

int RecordingServiceClient::stopRecordingService(const std::string& key) {
  log(kLogInfo, "[rec-s] stopping");
  return requestWithKey(Action::kStop, key);
}

int RecordingServiceClient::refreshRecordingServiceStatus() {
  log(kLogInfo, "[rec-s] status querying");
  return request(Action::kQuery);
}

int RecordingServiceClient::requestWithKey(Action action, const std::string& key) {
  if (key.empty()) {
    log(kLogError, "[rec-s]: invalid parameter, empty key");
    return -kErrorInvalidArgument;
  }
  m_recordingKey = key;
  return request(action);
}

int RecordingServiceClient::request(Action action) {
  if (!m_context.session().uid) return -kErrorNotReady;
  if (!m_server.empty()) {
    send(action);
    return -kErrorNotCompleted;
  }
  if (action == Action::kQuery) {
    m_isQueryPending = true;
  } else {
    m_pendingChange = action;
  }
  discover();
  return -kErrorNotCompleted;
}

// --- The channel's server

void RecordingServiceClient::discover() {
  log(kLogInfo, "[rec-s] init");
  if (m_discoveryRequest.isRunning()) {
    log(kLogInfo, "[rec-s] init request is not null");
    return;
  }
  const std::string& channelName = m_context.session().channelName;
  const std::string encodedName = urlEncode(channelName);
  if (encodedName.empty()) {
    log(kLogError, "[rec-s] failed to encord channelName: [%s]", channelName.c_str());
    return failDiscovery(kErrorFailed);
  }
  const std::string& appId = m_context.engineContext().appId();
  const bool isIpv6Only = m_context.engineContext().networkMonitor().info().isIpv6Only();
  const SocketAddress address = reachable(m_discovery.address, isIpv6Only);
  const std::string url = "http://" + urlAuthority(address.addressText(), std::to_string(address.port())) +
                          "/vocta/recording/getRecordingServerAndPublicKey?key=" +
                          std::to_string(CityHash64WithSeed(appId.data(), appId.size(), kAppIdSeed)) +
                          "&channelname=" + encodedName;
  log(kLogDebug, "[rec-s] recordingAddressUrl: %s", url.c_str());
  m_discoveryRequest.start(url, m_discovery.host,
                           [this](int result, const std::string& body) { onDiscovered(result, body); });
}

void RecordingServiceClient::onDiscovered(int result, const std::string& body) {
  if (result == TimedGet::kTimedOut) {
    log(kLogError, "[rec-s] init request timeout");
    return failDiscovery(kErrorTimedOut);
  }
  log(kLogInfo, "[rec-s] get address code: %d", result);
  if (result) return failDiscovery(kErrorFailed);

  const JsonValue answer(body.c_str());
  m_publicKey = answer.getString("publicKey", "");
  const std::vector<std::string> server = splitString(answer.getString("serverAddr", ""), ':');
  if (server.empty()) {
    log(kLogError, "[rec-s] empty response for the service, error: not initailized");
    return failDiscovery(kErrorNotInitialized);
  }
  const std::string port = server.size() > 1 ? server[1] : std::to_string(kHttpPort);
  if (isIpv4Text(server[0])) return onServerKnown(server[0], port);

  // Requests that wait for the server go on waiting until their time is up.
  m_serverLookup.reset();
  m_serverLookup = m_context.engineContext().resolveHost(
      &m_serverLookup, server[0],
      [this, port](int error, const std::vector<std::string>& addresses) {
        if (!error && !addresses.empty()) onServerKnown(addresses.front(), port);
      },
      true);
}

void RecordingServiceClient::onServerKnown(const std::string& address, const std::string& port) {
  m_server = urlAuthority(address, port);
  log(kLogInfo, "[rec-s] result: %s", m_server.c_str());
  m_discoveryRequest.finish();
  runPending([this](Action action) { send(action); });
}

void RecordingServiceClient::failDiscovery(int error) {
  m_discoveryRequest.finish();
  m_serverLookup.reset();
  runPending([this, error](Action action) { report(action, error); });
}

template <class Run>
void RecordingServiceClient::runPending(Run run) {
  if (const auto change = std::exchange(m_pendingChange, std::nullopt)) run(*change);
  if (std::exchange(m_isQueryPending, false)) run(Action::kQuery);
}

// --- Requests to it

void RecordingServiceClient::send(Action action) {
  const ActionTexts& texts = textsOf(action);
  log(kLogInfo, "[rec-s] %s", texts.sending);
  const CallSession& session = m_context.session();
  if (!session.uid) {
    log(kLogError, "[rec-s] not initialized yet.");
    return;
  }
  TimedGet& request = m_requests.try_emplace(action, m_context.engineContext().networkEngine()).first->second;
  if (request.isRunning()) {
    log(kLogError, "[rec-s] repeated request.");
    return;
  }
  std::string url = "http://" + m_server + "/vocta/recording/" + texts.path + "/" +
                    urlEncode(session.channelName) + "/" + std::to_string(session.uid);
  // What follows is secret.
  log(kLogDebug, "[rec-s] %s: %s", texts.url, url.c_str());
  if (action != Action::kQuery) url += "/" + urlEncode(m_recordingKey);
  if (action == Action::kStart) url += encryptionParameters();
  request.start(url, "",
                [this, action](int result, const std::string& body) { onResult(action, result, body); });
}

// With these the server can decrypt the channel.
std::string RecordingServiceClient::encryptionParameters() const {
  const SessionParameters& session = m_context.parameters().session;
  if (session.encryptionMode().empty() || session.encryptionMasterKey.empty()) return "";
  const KeyPtr publicKey = readPublicKey(m_publicKey);
  if (!publicKey) return "";
  const std::string type = encrypt(*publicKey, session.encryptionMode());
  const std::string secret = encrypt(*publicKey, session.encryptionMasterKey());
  return type.empty() || secret.empty() ? "" : "?type=" + type + "&secret=" + secret;
}

void RecordingServiceClient::onResult(Action action, int result, const std::string& body) {
  const ActionTexts& texts = textsOf(action);
  if (result == TimedGet::kTimedOut) {
    log(kLogError, "[rec-s] %s", texts.timedOut);
    return report(action, kErrorTimedOut);
  }
  log(kLogInfo, "[rec-s] %s code: %d", texts.answered, result);
  m_requests.at(action).finish();
  if (result || action != Action::kQuery) return report(action, result ? kErrorFailed : kErrorNone);

  log(kLogInfo, "[rec-s] status: %s", body.c_str());
  const auto status = static_cast<int>(std::strtol(body.c_str(), nullptr, 10));
  m_context.engineContext().eventNotifier().onRefreshRecordingServiceStatus(status);
}

void RecordingServiceClient::report(Action action, int error) {
  m_context.engineContext().eventNotifier().onApiCallExecuted(textsOf(action).api, -error);
}

}  // namespace vocta::rtc
