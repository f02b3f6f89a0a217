#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "call_engine/directory/vocs_client.h"
#include "call_engine/statistics/receive_stat.h"
#include "common/formats/packet.h"
#include "common/signal.h"
#include "context/call_services.h"
#include "network/timer.h"
#include "network/udp_server.h"
#include "protocol/vos_messages.h"
#include "rtc/rtc_engine_event_handler.h"

namespace vocta::rtc {

// Exchanges as many bytes with a media server as the user's video would take, and grades the way there and
// back every two seconds.
class LastmileTester : public ILastmileTester, public SlotOwner {
 public:
  explicit LastmileTester(CallContext& context);
  ~LastmileTester() override;

  LastmileQuality lastQuality() const override { return m_quality; }

  static NetworkQuality gradeOf(int lossPercent, int jitterMs);

 private:
  void onServers(const VocsResult& result);
  void onNetworkChanged(bool ipv6OnlyChanged, int oldType, int newType);
  bool openSocket();
  void ping();
  size_t payloadSize() const;
  void onPong(const LastmilePong& pong, const SocketAddress& sender);
  void measure();
  void report(LastmileQuality quality);
  bool isIpv6Only() const;

  CallContext& m_context;
  PacketDispatcher m_dispatcher;
  udp_server m_udp;
  std::vector<SocketAddress> m_servers;  // whom we pinged; now only the last
  uint16_t m_nextSeq = 0;
  ReceiveStat m_pongs;
  LastmileQuality m_quality;

  // The directory client hears and tells these signals alone.
  Signal<> m_serversWanted;
  Signal<const VocsResult&> m_serversFound;
  std::unique_ptr<VocsClient> m_directory;

  std::unique_ptr<Timer> m_pingTimer;
  std::unique_ptr<Timer> m_reportTimer;
};

}  // namespace vocta::rtc
