#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <queue>
#include <random>
#include <thread>
#include <vector>

#include "local_servers/directory_server.h"
#include "local_servers/media_relay.h"

namespace vocta::rtc::testing {

// What the way from the relay to a client does to each datagram.
struct NetworkConditions {
  double lossPercent = 0;
  int delayMs = 0;
  int jitterMs = 0;  // up to this much more, drawn for each datagram, so that they overtake each other
};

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

  void setConditions(NetworkConditions conditions);
  // A silent server hears nothing and says nothing.
  void silenceDirectory(bool silent);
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
    Endpoint to;
    std::vector<uint8_t> datagram;

    bool operator<(const Delayed& other) const { return due > other.due; }
  };
  struct Socket;

  void run();
  void receive(const Socket& socket);
  void sendOverNetwork(const Endpoint& to, std::span<const uint8_t> datagram);
  void sendDue();
  int msToNextDue() const;

  mutable std::mutex m_mutex;
  std::vector<Socket> m_sockets;
  uint16_t m_directoryPort = 0;
  uint16_t m_relayPort = 0;
  std::unique_ptr<DirectoryServer> m_directory;
  MediaRelay m_relay;
  NetworkConditions m_conditions;
  std::mt19937 m_random;
  std::priority_queue<Delayed> m_delayed;
  std::map<std::pair<uint16_t, uint16_t>, int> m_received;
  bool m_directorySilent = false;
  bool m_relaySilent = false;
  int m_stopPipe[2] = {-1, -1};
  std::thread m_thread;
};

}  // namespace vocta::rtc::testing
