#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

#include "testing/soak/orders.h"

namespace soak {

// A guest, seen from outside. It is killed when this ends.
class GuestProcess {
 public:
  // Throws std::runtime_error, here and below, when the process is gone or doesn't answer.
  GuestProcess(uint32_t uid, std::vector<std::string> arguments);
  ~GuestProcess();
  GuestProcess(const GuestProcess&) = delete;

  const Status& ask(Order order = {});
  // Has it release its engine and end.
  void dismiss();

  // As of the last answer.
  const Status& status() const { return m_status; }

 private:
  [[noreturn]] void fail(const std::string& what) const;

  const uint32_t m_uid;
  int m_socket = -1;
  pid_t m_process = -1;
  Status m_status;
};

}  // namespace soak
