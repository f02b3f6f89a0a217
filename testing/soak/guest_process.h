#pragma once

#include <sys/types.h>

#include <chrono>
#include <string>
#include <vector>

#include "testing/soak/records.h"

namespace soak {

using namespace std::chrono_literals;
using std::chrono::milliseconds;

// A process that runs this program as a guest, and is killed when this ends.
class ChildProcess {
 public:
  // Throws std::runtime_error, here and below, when the process is gone or doesn't answer.
  ChildProcess(uint32_t uid, std::vector<std::string> arguments);
  ~ChildProcess();
  ChildProcess(const ChildProcess&) = delete;

 protected:
  static constexpr milliseconds kPatience = 120s;

  int socket() const { return m_socket; }
  // Waits for it. The sanitizers have their say in how a process ends.
  void expectEnd();
  [[noreturn]] void fail(const std::string& what) const;

 private:
  const uint32_t m_uid;
  int m_socket = -1;
  pid_t m_process = -1;
};

// A guest, seen from outside: it answers each order with a status.
template <class Order, class Status>
class GuestProcess : public ChildProcess {
 public:
  using ChildProcess::ChildProcess;

  const Status& ask(const Order& order, const char* failure = "has crashed, or hangs") {
    sendRecord(socket(), order);
    const std::optional<Status> answer = receiveRecord<Status>(socket(), kPatience);
    if (!answer) fail(failure);
    return m_status = *answer;
  }
  // Gives the order to release the engine, and waits for the process to end.
  void dismiss(const Order& release) {
    ask(release, "doesn't return from release");
    expectEnd();
  }

  // The status as of the last answer.
  const Status& status() const { return m_status; }

 private:
  Status m_status;
};

}  // namespace soak
