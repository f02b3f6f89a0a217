#pragma once

#include <functional>
#include <list>
#include <string>
#include <vector>

#include "context/call_context.h"
#include "context/test_context.h"
#include "network/network_engine.h"
#include "protocol/link_packet.h"
#include "testing/local_servers/local_ice_server.h"
#include "testing/local_servers/local_servers.h"
#include "testing/local_servers/report_collector.h"

// Whole calls on a clock that the test moves: real clients and servers on loopback, where minutes pass in a
// second. Only the media engine is missing; in its place stands one that keeps what it is given.
namespace vocta::rtc::testing {

struct KeptMedia {
  std::vector<AudioLinkPacket> audio;
  std::vector<VideoLinkPacket> video;
  std::vector<AudioCodecSettings> codecSettings;
};

class ClockedCall;

// One engine, on Wi-Fi, in the channel "room".
class ClockedClient {
 public:
  ClockedClient(ClockedCall& world, uint32_t uid);
  ~ClockedClient();

  CallContext& call() { return *context->getTaskContext(); }
  void set(const std::string& json) { context->parameterRegistry().setParameters(json.c_str(), true, true); }
  void join();
  // The kinds of this client's reports in its last call, in their order.
  std::vector<int32_t> reportedUris() const;

  KeptMedia media;
  TestContext context;
  // Whether it sends a voice packet in each step.
  bool speaks = true;
  bool sendsVideo = false;

 private:
  friend class ClockedCall;

  void sendMedia();

  ClockedCall& m_world;
  const uint32_t m_uid;
  std::string m_sessionId;
  uint16_t m_sequence = 0;
};

class ClockedCall {
 public:
  static constexpr uint32_t kStepMs = 20;

  explicit ClockedCall(LocalServers::Ports ports = {});
  ~ClockedCall();

  // It has not joined yet.
  ClockedClient& addClient(uint32_t uid) { return m_clients.emplace_back(*this, uid); }

  void run(uint32_t ms);
  // Returns false when `done` still doesn't hold after `limitMs`.
  bool runUntil(const std::function<bool()>& done, uint32_t limitMs);

  LocalServers servers;
  LocalIceServer ice{Nat::kRestricted};
  ReportCollector collector;

 private:
  void step();

  NetworkEngine m_clock;
  std::list<ClockedClient> m_clients;
};

}  // namespace vocta::rtc::testing
