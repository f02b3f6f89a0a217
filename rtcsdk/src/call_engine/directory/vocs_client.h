#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "call_engine/directory/vocs_server_list.h"
#include "common/formats/packet.h"
#include "common/signal.h"
#include "context/host_lookup.h"
#include "network/tcp_client.h"
#include "network/timer.h"
#include "network/udp_server.h"
#include "protocol/call_events.h"

namespace vocta::rtc {

class CallContext;
struct JoinChannelCommand;

// What a directory client listens to and where it tells its results. Absent members are null.
struct VocsSignals {
  Signal<const JoinChannelCommand&>* joinChannel = nullptr;
  Signal<>* serversNeeded = nullptr;
  Signal<const VocsResult&>* result = nullptr;
  Signal<>* vosListRequest = nullptr;
  Signal<bool, int, int>* networkChanged = nullptr;
};

// Asks the directory servers for the media servers of a channel, or for any media servers. A question goes to
// several servers until one answers; to each by UDP, and to one of them by TCP too, for networks that swallow
// UDP. Every outcome is a `VocsResult`.
class VocsClient : public SlotOwner, public TcpClientObserver {
 public:
  VocsClient(CallContext& context, const VocsSignals& signals);
  ~VocsClient() override;

  // The network now reaches servers in another way than before, so this begins anew with all of them.
  void reset() { onNetworkChanged(true, 0, 0); }

 private:
  enum class Mode { kCreateChannel, kVosList };
  enum Transport : uint8_t { kTcp = 0, kUdp = 1 };
  struct Responder {
    SocketAddress address;
    Transport transport;
  };
  struct Question {
    SocketAddress server;
    std::string key;
  };

  void onJoinChannel(const JoinChannelCommand& command);
  void onServersNeeded();
  void onVosListRequest();
  void onNetworkChanged(bool ipv6OnlyChanged, int oldType, int newType);
  void onRenewChannelKey(const std::string& key);

  void startLookup();
  void startJob(Mode mode);
  int runJob(Mode mode);
  int requestFromNextServer();
  int selectServer(SocketAddress& server);
  bool openSocket();
  const Question* findQuestion(const SocketAddress& server) const;
  void connectCompanion(const SocketAddress& server);
  void onTimer();

  // Calls `send` with the question of the job, in the form that the server at this address reads.
  template <class Send>
  int ask(const SocketAddress& server, bool speaksIpv6, const char* via, Send send);
  bool isIpv6Only() const;

  template <class Answer>
  void registerChannelAnswer();
  template <class Answer>
  void registerListAnswer();
  template <class Answer>
  void onChannelAnswer(const Answer& answer, std::vector<VosEntry> servers, const Responder& responder);
  void onListAnswer(uint32_t code, const std::vector<std::string>& addresses, const Responder& responder);
  void takeChannelAnswer(VocsResult& result, uint64_t serverTs,
                         const std::map<std::string, std::string>& details);
  void emitResult(const VocsResult& result);
  std::vector<VosEntry> configuredServers(uint16_t port) const;

  void onConnection(tcp_client& client, bool connected) override;
  void onPacket(tcp_client& client, Unpacker& unpacker, uint16_t service, uint16_t uri) override;
  void onKeepAlive(tcp_client&) override {}
  void onSocketError(tcp_client& client) override;

  CallContext& m_context;
  const VocsSignals m_signals;
  VocsServerList m_servers;
  PacketDispatcher m_dispatcher;
  udp_server m_udp;
  std::unique_ptr<tcp_client> m_tcp;
  std::unique_ptr<Timer> m_timer;
  std::unique_ptr<HostLookup> m_lookup;

  std::string m_key;
  std::string m_channelName;
  std::string m_info;
  uint32_t m_uid = 0;

  uint32_t m_answerCount = 0;
  uint64_t m_jobStartMs = 0;
  std::vector<Question> m_asked;  // in this job, the last one of each server
  bool m_isRunning = false;
  Mode m_mode = Mode::kCreateChannel;
};

}  // namespace vocta::rtc
