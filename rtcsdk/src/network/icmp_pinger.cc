/*
 * Sends ICMP echo requests to a list of hosts over one socket and measures the time to each
 * answer. A request starts the target's time-out timer. A reply or the time-out stops that timer,
 * starts the interval timer and reports the result, and the interval timer then sends the next
 * request. Replies arrive through a read event on the engine's loop and are matched by identifier
 * and sender address. open() must succeed before targets can be added.
 */
#include "network/icmp_pinger.h"

#include <netinet/ip_icmp.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cerrno>
#include <cstring>

#include "common/clock.h"
#include "common/log.h"
#include "common/system_info.h"
#include "network/network_info.h"

namespace vocta::rtc {
namespace {

constexpr size_t kIpHeaderSize = 20;
constexpr size_t kIcmpHeaderSize = 8;

struct EchoMessage {
  uint8_t type = ICMP_ECHO;
  uint8_t code = 0;
  uint16_t checksum = 0;
  uint16_t identifier = 0;
  uint16_t sequence = 0;
  uint64_t sendTimeMs = 0;
  in_addr target{};
  // Fills the four bytes that 8-byte alignment would otherwise add as padding, so bit_cast and the
  // checksum read only defined bytes.
  uint32_t zero = 0;
};
static_assert(sizeof(EchoMessage) == 24);

using EchoBytes = std::array<uint8_t, sizeof(EchoMessage)>;

// Expects the checksum field to be 0, as pack() leaves it. Carries are folded back until none is
// left, which can take two rounds: 0x2FFFF gives 0x10001, and that gives 2.
uint16_t internetChecksum(const EchoBytes& bytes) {
  uint32_t sum = 0;
  for (size_t i = 0; i < bytes.size(); i += 2) {
    uint16_t word;
    std::memcpy(&word, &bytes[i], sizeof word);
    sum += word;
  }
  while (sum >> 16) sum = (sum & 0xFFFF) + (sum >> 16);
  return static_cast<uint16_t>(~sum);
}

EchoBytes pack(EchoMessage message) {
  message.checksum = internetChecksum(std::bit_cast<EchoBytes>(message));
  return std::bit_cast<EchoBytes>(message);
}

}  // namespace

// The identifier is the low 16 bits of the object's address. It needs no byte swapping, since it
// comes back as it was sent.
IcmpPinger::IcmpPinger(NetworkEngine& engine, ResultCallback onResult, uint32_t intervalMs)
    : m_engine(engine),
      m_onResult(std::move(onResult)),
      m_intervalMs(intervalMs),
      m_identifier(static_cast<uint16_t>(reinterpret_cast<uintptr_t>(this))) {}

int IcmpPinger::open(std::unique_ptr<host::IcmpSocket> socket) {
  if (!socket) {
    log(kLogWarning, "create socket error: %s", getErrorString(errno).c_str());
    return kOpenFailed;
  }
  const auto onReadable = [](evutil_socket_t, short, void* self) {
    static_cast<IcmpPinger*>(self)->receive();
  };
  m_socket = std::move(socket);
  // EV_PERSIST keeps the event armed after each datagram. The member is declared after the socket,
  // so destruction frees the event while the descriptor is still open.
  m_readEvent.reset(
      event_new(m_engine.eventBase(), m_socket->descriptor(), EV_READ | EV_PERSIST, onReadable, this));
  event_add(m_readEvent.get(), nullptr);
  return 0;
}

int IcmpPinger::addTarget(const std::string& address) {
  if (!isIpv4Text(address) && !isIpv6Text(address)) return kInvalidAddress;
  if (!m_socket) return kNoSocket;
  if (const auto known = find(address); known != m_targets.end()) {
    // A failed send starts no timer, so this call is what wakes the target.
    if (known->isIdle) send(*known);
    return kOk;
  }
  log(kLogInfo, "add ping address %s", address.c_str());
  Target& target = m_targets.emplace_front();
  target.address = address;
  // Both callbacks hold a reference to the target. It stays valid because a std::list doesn't move
  // its elements when others come or go.
  target.sendTimer = m_engine.createTimer([this, &target] { send(target); }, m_intervalMs, false);
  target.timeoutTimer = m_engine.createTimer([this, &target] { onLoss(target); }, kTimeoutMs, false);
  send(target);
  return kOk;
}

int IcmpPinger::removeTarget(const std::string& address) {
  const auto target = find(address);
  if (target == m_targets.end()) return kUnknownTarget;
  m_targets.erase(target);
  return kOk;
}

std::list<IcmpPinger::Target>::iterator IcmpPinger::find(const std::string& address) {
  return std::ranges::find(m_targets, address, &Target::address);
}

void IcmpPinger::send(Target& target) {
  target.timeoutTimer->cancel();
  const SocketAddress to = SocketAddress::fromText(target.address, 0);
  const uint64_t now = steadyMs();
  const EchoBytes request = pack({.identifier = m_identifier,
                                  .sequence = target.sequence,
                                  .sendTimeMs = now,
                                  .target = to.v4().sin_addr});
  const ssize_t sent = m_socket->send(request, to.v4());
  // The size is made signed because a failed send gives -1, which as an unsigned number would pass
  // for a full send.
  target.isIdle = sent < static_cast<ssize_t>(request.size());
  if (target.isIdle) {
    ++m_counters.sendFailures;
    return;
  }
  ++m_counters.sent;
  if (target.requests++ == 0) {
    // Logged as 16(44): 24 bytes less the ICMP header of 8, and 24 plus the IP header of 20.
    constexpr int kPayloadSize = sizeof(EchoMessage) - kIcmpHeaderSize;
    log(kLogInfo, "PING %s %d(%d) bytes of data", to.text().c_str(), kPayloadSize,
        static_cast<int>(sent + kIpHeaderSize));
    target.firstRequestMs = now;
  }
  target.lastRequestMs = now;
  target.bytesSent += sent;
  target.timeoutTimer->restart(kTimeoutMs);
}

void IcmpPinger::receive() {
  constexpr size_t kMaxDatagramSize = 65507;
  uint8_t datagram[kMaxDatagramSize];
  sockaddr_in from{};
  const ssize_t received = m_socket->receive(datagram, from);
  if (received < 0) {
    ++m_counters.receiveErrors;
    return;
  }
  ++m_counters.received;

  const auto size = static_cast<size_t>(received);
  // The low four bits of the first byte count 32-bit words, so 0x45 gives 5 * 4 = 20 bytes. An
  // empty datagram gives 0 and ends as too short.
  const size_t ipHeaderSize = size ? 4u * (datagram[0] & 0x0F) : 0;
  if (ipHeaderSize < kIpHeaderSize || size < ipHeaderSize + kIcmpHeaderSize) {
    ++m_counters.tooShort;
    return;
  }
  if (size != kIpHeaderSize + sizeof(EchoMessage) || ipHeaderSize != kIpHeaderSize) {
    ++m_counters.foreign;
    return;
  }
  EchoMessage reply;
  std::memcpy(&reply, datagram + ipHeaderSize, sizeof reply);
  if (reply.identifier != m_identifier) {
    ++m_counters.foreign;
    return;
  }
  const auto target = find(SocketAddress(from).addressText());
  if (target == m_targets.end()) {
    ++m_counters.unknownSender;
  } else if (reply.type == ICMP_ECHOREPLY) {
    onReply(*target, reply.sendTimeMs, size);
  } else {
    // Any other ICMP type with our size and identifier ends the wait early.
    onLoss(*target);
  }
}

void IcmpPinger::onReply(Target& target, uint64_t sendTimeMs, size_t size) {
  const uint64_t now = steadyMs();
  const auto rttMs = static_cast<uint32_t>(now - sendTimeMs);
  if (target.replies++ == 0) target.firstReplyMs = now;
  target.lastReplyMs = now;
  target.bytesReceived += size;
  target.minRttMs = std::min(target.minRttMs, rttMs);
  target.maxRttMs = std::max(target.maxRttMs, rttMs);
  target.rttSum += rttMs;
  target.rttSquareSum += rttMs * rttMs;
  // Must come before the callback, which may remove this target; nothing touches the target
  // afterwards.
  scheduleNext(target);
  m_onResult(target, kReply, static_cast<int32_t>(rttMs));
}

void IcmpPinger::onLoss(Target& target) {
  ++target.losses;
  scheduleNext(target);
  m_onResult(target, kLoss, kTimeoutMs);
}

void IcmpPinger::scheduleNext(Target& target) {
  ++target.sequence;
  target.timeoutTimer->cancel();
  target.sendTimer->restart(m_intervalMs);
}

}  // namespace vocta::rtc
