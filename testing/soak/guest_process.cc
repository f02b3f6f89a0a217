#include "testing/soak/guest_process.h"

#include <fcntl.h>
#include <unistd.h>

#include <csignal>
#include <stdexcept>
#include <utility>

#include "testing/instruments/processes.h"

namespace soak {

GuestProcess::GuestProcess(uint32_t uid, std::vector<std::string> arguments) : m_uid(uid) {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET, 0, ends)) fail("gets no socket");
  m_socket = ends[0];
  fcntl(m_socket, F_SETFD, FD_CLOEXEC);
  arguments.insert(arguments.end(), {"--uid", std::to_string(uid), "--socket", std::to_string(ends[1])});
  m_process = startMyselfWith(arguments);
  close(ends[1]);
}

GuestProcess::~GuestProcess() {
  if (m_process > 0) kill(m_process, SIGKILL);
  succeeded(m_process);
  close(m_socket);
}

const Status& GuestProcess::ask(Order order) {
  constexpr milliseconds kPatience = 120s;
  sendRecord(m_socket, order);
  const std::optional<Status> answer = receiveRecord<Status>(m_socket, kPatience);
  if (!answer) fail(order.kind == Order::kRelease ? "doesn't return from release" : "has crashed, or hangs");
  return m_status = *answer;
}

// The sanitizers have their say in how the process ends.
void GuestProcess::dismiss() {
  ask({Order::kRelease});
  if (!succeeded(std::exchange(m_process, -1))) fail("ends with a failure");
}

void GuestProcess::fail(const std::string& what) const {
  throw std::runtime_error("user " + std::to_string(m_uid) + " " + what);
}

}  // namespace soak
