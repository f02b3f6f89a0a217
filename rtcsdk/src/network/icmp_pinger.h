#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <string>

#include "network/event_ptr.h"
#include "network/network_engine.h"
#include "platform/icmp_socket.h"

namespace vocta::rtc {

// Pings IPv4 hosts, each again one interval after its reply or its loss.
class IcmpPinger {
 public:
  static constexpr uint32_t kTimeoutMs = 5000;

  enum Status : int32_t { kReply = 0, kLoss = 1 };

  struct Target {
    std::string address;
    uint8_t sequence = 1;
    std::unique_ptr<Timer> timeoutTimer;
    std::unique_ptr<Timer> sendTimer;
    uint64_t requests = 0;
    uint64_t replies = 0;
    uint64_t losses = 0;
    uint64_t bytesSent = 0;
    uint64_t bytesReceived = 0;
    // These times are milliseconds of the steady clock.
    uint64_t firstRequestMs = 0;
    uint64_t firstReplyMs = 0;
    uint64_t lastRequestMs = 0;
    uint64_t lastReplyMs = 0;
    uint32_t minRttMs = UINT32_MAX;
    uint32_t maxRttMs = 0;
    uint32_t rttSum = 0;
    uint32_t rttSquareSum = 0;
    bool isIdle = false;  // the last request could not be sent
  };

  struct Counters {
    uint64_t sendFailures = 0;
    uint64_t sent = 0;
    uint64_t receiveErrors = 0;
    uint64_t received = 0;
    uint64_t tooShort = 0;
    uint64_t foreign = 0;  // of another size or identifier
    uint64_t unknownSender = 0;
  };

  // `value` is the round-trip time of a reply, or the time-out of a loss, in milliseconds. The callback may
  // add and remove targets.
  using ResultCallback = std::function<void(const Target& target, Status status, int32_t value)>;

  IcmpPinger(NetworkEngine& engine, ResultCallback onResult, uint32_t intervalMs);
  IcmpPinger(const IcmpPinger&) = delete;
  IcmpPinger& operator=(const IcmpPinger&) = delete;

  enum Result : int {
    kOk = 0,
    kUnknownTarget = -1,
    kOpenFailed = -5,
    kNoSocket = -19,
    kInvalidAddress = -22
  };

  // Returns kOpenFailed when the system gives no ICMP socket.
  int open(std::unique_ptr<host::IcmpSocket> socket = host::IcmpSocket::open());

  // Pings the target at once. A target that is already there goes on as it is, but wakes when it is idle.
  int addTarget(const std::string& address);
  int removeTarget(const std::string& address);
  void clear() { m_targets.clear(); }

  const Counters& counters() const { return m_counters; }

 private:
  std::list<Target>::iterator find(const std::string& address);
  void send(Target& target);
  void receive();
  void onReply(Target& target, uint64_t sendTimeMs, size_t size);
  void onLoss(Target& target);
  void scheduleNext(Target& target);

  NetworkEngine& m_engine;
  const ResultCallback m_onResult;
  const uint32_t m_intervalMs;
  const uint16_t m_identifier;
  std::unique_ptr<host::IcmpSocket> m_socket;
  EventPtr m_readEvent;
  Counters m_counters;
  std::list<Target> m_targets;  // newest first
};

}  // namespace vocta::rtc
