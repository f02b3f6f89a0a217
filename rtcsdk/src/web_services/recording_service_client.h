#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "common/signal.h"
#include "common/socket_address.h"
#include "context/call_services.h"
#include "network/dns_resolver.h"
#include "web_services/timed_get.h"

namespace vocta::rtc {

// The server that tells which server records a channel.
struct RecordingDiscovery {
  std::string host;       // may be empty
  SocketAddress address;  // until the host's own is known

  // Returns the server that the build was configured with.
  static RecordingDiscovery builtIn();
};

// Lets a recording service record the current channel. Requests answer -20 and report their outcome as the
// execution of an API call, or as the service's status.
class RecordingServiceClient : public IRecordingServiceClient, public SlotOwner {
 public:
  explicit RecordingServiceClient(CallContext& context,
                                  RecordingDiscovery discovery = RecordingDiscovery::builtIn());

  int startRecordingService(const std::string& key) override;
  int stopRecordingService(const std::string& key) override;
  int refreshRecordingServiceStatus() override;

 private:
  enum class Action { kStart, kStop, kQuery };
  struct ActionTexts;

  static const ActionTexts& textsOf(Action action);

  int requestWithKey(Action action, const std::string& key);
  int request(Action action);

  void discover();
  void onDiscovered(int result, const std::string& body);
  void onServerKnown(const std::string& address, const std::string& port);
  void failDiscovery(int error);
  template <class Run>
  void runPending(Run run);

  void send(Action action);
  std::string encryptionParameters() const;
  void onResult(Action action, int result, const std::string& body);
  void report(Action action, int error);

  CallContext& m_context;
  RecordingDiscovery m_discovery;
  std::unique_ptr<DnsLookup> m_discoveryLookup;
  std::unique_ptr<DnsLookup> m_serverLookup;

  std::string m_server;     // host and port, empty until known
  std::string m_publicKey;  // the server's, PEM
  std::string m_recordingKey;

  // These wait for the server.
  std::optional<Action> m_pendingChange;
  bool m_isQueryPending = false;

  TimedGet m_discoveryRequest;
  std::map<Action, TimedGet> m_requests;
};

}  // namespace vocta::rtc
