#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "testing/local_servers/directory_server.h"
#include "testing/local_servers/media_relay.h"
#include "testing/local_servers/server_thread.h"

namespace vocta::rtc::testing {

enum class Way { kFromRelay, kToRelay, kFromDirectory };

// A directory server and a media relay on loopback, on a thread of their own: all that two engines need for a
// call. Every method may be called from any thread.
//
// The relay has one or more doors, counted from 0: to a client each is a media server of its own.
class LocalServers {
 public:
  struct Ports {
    uint16_t directory = 0;  // 0 takes any free port
    uint16_t relay = 0;
    // One more way in, for tests that can't choose its port; 0 for none. With it the relay isn't at 127.0.0.1
    // but at an address of its own.
    uint16_t lastmile = 0;
    int doors = 1;  // that the directory lists; all but the first at any free port
  };
  using Watcher = std::function<void(std::span<const uint8_t> datagram, int door)>;

  LocalServers() : LocalServers(Ports()) {}
  // Throws std::system_error when a port can't be had.
  explicit LocalServers(Ports ports);

  uint16_t directoryPort() const { return m_directoryPort; }
  uint16_t relayPort(int door = 0) const { return m_doors.at(door).address.port(); }
  // The same directory answers there too. Throws as the constructor does.
  void openDirectoryAt(const SocketAddress& address);

  void setConditions(NetworkConditions conditions, Way way = Way::kFromRelay, int door = 0);
  // One user's own line to or from the relay, through whichever door; those above no longer hold for it.
  void setLine(uint32_t uid, Way way, NetworkConditions conditions);
  // A silent relay hears nothing and says nothing.
  void silenceRelay(bool silent);
  void refuseChannels(uint32_t code);
  void answerLoginsWith(VosLoginResponse::Result result);
  void restartRelay();
  // Sees what is sent to the relay, on the servers' thread; it must not call them. Null ends that.
  void watchRelay(Watcher watcher);

  // A user who came through two doors counts twice.
  size_t memberCount() const;
  // How many messages of this kind have arrived.
  int received(uint16_t service, uint16_t uri) const;

  // See ServerThread.
  void settle() { m_thread.settle(); }

 private:
  Endpoint openDirectory(const SocketAddress& address);
  // The last-mile port shares the conditions of the first door.
  int doorOf(const Endpoint& client) const;
  ServerThread::Line& lineOf(Way way, const Endpoint& client);
  void noteLogin(std::span<const uint8_t> datagram, const Endpoint& from);
  void count(std::span<const uint8_t> datagram);
  void sendToRelay(std::span<const uint8_t> datagram, const Endpoint& from);
  void sendFromRelay(const Endpoint& to, std::span<const uint8_t> datagram);

  uint16_t m_directoryPort = 0;
  std::vector<Endpoint> m_doors;
  std::optional<DirectoryServer> m_directory;
  MediaRelay m_relay;
  std::map<std::pair<Way, int>, ServerThread::Line> m_lines;           // of each door
  std::map<std::pair<Way, uint32_t>, ServerThread::Line> m_userLines;  // of those who have their own
  std::map<uint16_t, uint32_t> m_users;                                // by the client's port
  std::map<std::pair<uint16_t, uint16_t>, int> m_received;
  Watcher m_watcher;
  bool m_relaySilent = false;
  ServerThread m_thread;
};

}  // namespace vocta::rtc::testing
