#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <vector>

#include "call_engine/directory/vocs_client.h"
#include "call_engine/directory/vos_server_list.h"
#include "call_engine/links/vos_client.h"
#include "common/errors.h"
#include "common/signal.h"
#include "network/timer.h"
#include "protocol/call_signals.h"

namespace vocta::rtc {

class CallContext;
class CallManager;
struct VideoStatsReport;

// The media-server links of a call, and the directory client that finds servers for them. Keeps as many links
// as it may (one, or two when the tactics ask for it), each joined or on its way to the next server.
class VosController : public SlotOwner {
 public:
  VosController(CallContext& context, CallManager& manager);

  void setLinkCount(uint32_t count);
  // Returns -2 when no link has the id.
  int shutDownLink(int linkId);
  bool hasJoinedLink() const { return getJoinedLinkCount() > 0; }
  uint32_t getJoinedLinkCount() const;
  // Returns the smallest round trip of all links, or 0 when none is known.
  uint16_t getMinRtt() const;

  // Sends by every link. `send` is called with each of them, and the result is that of the first that sent,
  // or of the last that refused.
  template <class Send>
  int sendToAll(Send send) {
    int result = -kErrorNotReady;
    bool sent = false;
    for (const auto& link : m_links) {
      const int linkResult = send(*link);
      if (!sent) result = linkResult;
      sent |= linkResult == 0;
    }
    return result;
  }

 private:
  using Links = std::vector<std::unique_ptr<VosClient>>;

  void reinitializeVoses();
  int joinVos(VosClient& link, bool reportWhenNone);
  void joinAll(bool reportWhenNone);
  void dropLink(Links::iterator link);
  void dropAllLinks();
  Links::iterator findLink(const VosClient* link);
  int freeId() const;
  void startRetryTimer();
  bool isIpv6Only() const;

  void onDirectoryAnswer(const VocsResult& result);
  void onLinkState(const VosLoginResult& state);
  void onRetryTimer();
  void retry(const VosClient* link);
  void onNetworkChanged(bool ipv6OnlyChanged, int oldType, int newType);
  void onNat64PrefixLearned();

  template <class Message>
  void sendNetStat(char medium, uint32_t uid, const PeerNetStat& stat);
  void sendAudioReport(const VosAudioReceiveReport& report);
  void sendVideoLinkValues(const VideoStatsReport& report);

  CallContext& m_context;
  CallManager& m_manager;
  VocsClient m_directory;
  VosServerList m_servers;
  Links m_links;
  // These links were refused by their servers, and wait a moment before they ask again.
  std::set<const VosClient*> m_refused;
  std::unique_ptr<Timer> m_retryTimer;
  size_t m_linkLimit = 1;
};

}  // namespace vocta::rtc
