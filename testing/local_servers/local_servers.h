#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <queue>
#include <random>
#include <thread>
#include <vector>

#include "local_servers/directory_server.h"
#include "local_servers/media_relay.h"

namespace vocta::rtc::testing {

// What a way through the network does to each datagram.
struct NetworkConditions {
  double lossPercent = 0;
  int delayMs = 0;
  int jitterMs = 0;  // up to this much more, drawn for each datagram, so that they overtake each other
  double duplicatePercent = 0;
  int kbitPerSecond = 0;  // that each client's line carries; 0 for any amount
};

enum class Way { kFromRelay, kToRelay, kFromDirectory };

// A directory server and a media relay on loopback, on a thread of their own: all that two engines need for a
// call. Every method may be called from any thread.
class LocalServers {
 public:
  struct Ports {
    uint16_t directory = 0;  // 0 takes any free port
    uint16_t relay = 0;
    uint16_t lastmile = 0;  // a second door of the relay, for tests that can't choose its port; 0 for none
  };

  LocalServers() : LocalServers(Ports()) {}
  // Throws std::system_error when a port can't be had.
  explicit LocalServers(Ports ports);
  ~LocalServers();

  uint16_t directoryPort() const { return m_directoryPort; }
  uint16_t relayPort() const { return m_relayPort; }

  void setConditions(NetworkConditions conditions, Way way = Way::kFromRelay);
  // A silent relay hears nothing and says nothing.
  void silenceRelay(bool silent);
  void refuseChannels(uint32_t code);
  void answerLoginsWith(VosLoginResponse::Result result);
  void restartRelay();

  size_t memberCount() const;
  // How many messages of this kind have arrived.
  int received(uint16_t service, uint16_t uri) const;

 private:
  using Clock = std::chrono::steady_clock;
  struct Delayed {
    Clock::time_point due;
    Way way;
    Endpoint client;
    std::vector<uint8_t> datagram;

    bool operator<(const Delayed& other) const { return due > other.due; }
  };
  struct Socket;

  void run();
  void receive(const Socket& socket);
  void sendOverNetwork(Way way, const Endpoint& client, std::span<const uint8_t> datagram);
  // When the client's line has carried the datagram; nothing when too many wait for it.
  std::optional<Clock::time_point> lineCarries(Way way, const Endpoint& client, size_t size);
  void deliverDue();
  void deliver(const Delayed& delayed);
  int msToNextDue() const;

  mutable std::mutex m_mutex;
  std::vector<Socket> m_sockets;
  uint16_t m_directoryPort = 0;
  uint16_t m_relayPort = 0;
  std::unique_ptr<DirectoryServer> m_directory;
  MediaRelay m_relay;
  std::map<Way, NetworkConditions> m_conditions;
  std::map<std::pair<Way, uint16_t>, Clock::time_point> m_lineBusyUntil;  // by the client's port
  std::mt19937 m_random;
  std::priority_queue<Delayed> m_delayed;
  std::map<std::pair<uint16_t, uint16_t>, int> m_received;
  bool m_relaySilent = false;
  int m_stopPipe[2] = {-1, -1};
  std::thread m_thread;
};

}  // namespace vocta::rtc::testing
