#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <list>
#include <map>
#include <mutex>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "testing/local_servers/endpoint.h"

namespace vocta::rtc::testing {

// What a way through the network does to each datagram.
struct NetworkConditions {
  double lossPercent = 0;
  int delayMs = 0;
  int jitterMs = 0;  // up to this much more, drawn for each datagram, so that they overtake each other
  double duplicatePercent = 0;
  int kbitPerSecond = 0;   // that a line carries; 0 for any amount
  int queueMs = 500;       // how long a datagram may wait for that; what would wait longer is lost
  bool hasUpload = false;  // of somebody else, which fills the queue over and over, as TCP does
};

// The thread on which a local server hears its UDP sockets, and the bad network around it. It calls back with
// its lock held; any other thread takes `lock` before it touches the server or this.
//
// Make it the server's last member, so that it ends first.
class ServerThread {
 public:
  using Clock = std::chrono::steady_clock;
  using Receive = std::function<void(std::span<const uint8_t> datagram, const Endpoint& from)>;

  // One way between the server and its clients.
  struct Line {
    NetworkConditions conditions;
    bool isShared = false;  // by all who use it; else each client has as much for itself
    std::map<uint16_t, Clock::time_point> busyUntil = {};  // by the client's port; 0 when it is shared
    Clock::time_point uploadBegan = {};                    // to fill the queue from nothing
  };

  ServerThread();
  ~ServerThread();

  [[nodiscard]] std::unique_lock<std::mutex> lock() const { return std::unique_lock(m_mutex); }

  // Answers the socket and where it is; port 0 takes any. Throws std::system_error when the address can't be
  // had.
  Endpoint open(const SocketAddress& address, Receive receive);
  // For ports that clients fix: opens them at an address in 127.0.0.0/8 at which no other server has them,
  // and answers that. Throws as `open` does.
  std::string openAtOwnAddress(std::initializer_list<uint16_t> ports, const Receive& receive);
  // Sends the datagram at once.
  static void send(const Endpoint& to, std::span<const uint8_t> datagram);
  // Hands the datagram to `deliver` when, and as often as, the line brings it.
  void carry(Line& line, const Endpoint& client, std::span<const uint8_t> datagram,
             SendDatagram deliver = send);

  // For tests that move the clock: does at once, on the calling thread, all that has arrived or is due. Takes
  // the lock itself.
  void settle();

 private:
  struct Socket {
    int fd;
    Receive receive;
  };

  void run();
  bool serve();
  bool receive(const Socket& socket);
  void deliverDue();
  int msToNextDue() const;
  void wake() const;

  mutable std::mutex m_mutex;
  std::list<Socket> m_sockets;
  std::multimap<Clock::time_point, std::function<void()>> m_delayed;
  std::vector<uint8_t> m_buffer = std::vector<uint8_t>(65536);
  std::mt19937 m_random;
  bool m_isStopping = false;
  int m_wakePipe[2] = {-1, -1};
  std::thread m_thread;
};

}  // namespace vocta::rtc::testing
