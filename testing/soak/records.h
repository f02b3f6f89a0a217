// What the program and its guests tell each other. Both ends are the same program, so the records travel as
// they are, over a socket that keeps them apart.
#pragma once

#include <poll.h>
#include <sys/socket.h>

#include <chrono>
#include <optional>

namespace soak {

template <class Record>
void sendRecord(int socket, const Record& record) {
  send(socket, &record, sizeof record, MSG_NOSIGNAL);
}

// Returns nothing when none comes in time, or the other end is gone.
template <class Record>
std::optional<Record> receiveRecord(int socket, std::chrono::milliseconds patience) {
  pollfd polled = {socket, POLLIN, 0};
  Record record;
  if (poll(&polled, 1, static_cast<int>(patience.count())) <= 0) return std::nullopt;
  return recv(socket, &record, sizeof record, 0) == sizeof record ? std::optional(record) : std::nullopt;
}

}  // namespace soak
