#include "testing/soak/guest_process.h"

#include <fcntl.h>
#include <unistd.h>

#include <csignal>
#include <mutex>
#include <stdexcept>
#include <utility>

#include "testing/instruments/processes.h"

namespace soak {

ChildProcess::ChildProcess(uint32_t uid, std::vector<std::string> arguments) : m_uid(uid) {
  static std::mutex onlyOne;  // a process that another thread starts meanwhile would hold this one's end too
  std::lock_guard lock(onlyOne);
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET, 0, ends)) fail("gets no socket");
  m_socket = ends[0];
  fcntl(m_socket, F_SETFD, FD_CLOEXEC);
  arguments.insert(arguments.end(), {"--uid", std::to_string(uid), "--socket", std::to_string(ends[1])});
  m_process = startMyselfWith(arguments);
  close(ends[1]);
}

ChildProcess::~ChildProcess() {
  if (m_process > 0) kill(m_process, SIGKILL);
  succeeded(m_process);
  close(m_socket);
}

void ChildProcess::expectEnd() {
  if (!succeeded(std::exchange(m_process, -1))) fail("ends with a failure");
}

void ChildProcess::fail(const std::string& what) const {
  throw std::runtime_error("user " + std::to_string(m_uid) + " " + what);
}

}  // namespace soak
