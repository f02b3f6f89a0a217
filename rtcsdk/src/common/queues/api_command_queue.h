#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <string>

#include "common/formats/packet.h"
#include "common/queues/async_queue.h"
#include "rtc/json_value.h"

namespace vocta::rtc {

// Carries API commands, as packed messages, from the application's threads to their handlers on the engine
// thread. Some commands have an answer, for which the caller waits: the engine gives exactly one answer for
// each of them, in the order in which they came.
class ApiCommandQueue {
 public:
  // What the dispatcher's handlers see as their context.
  static constexpr uint8_t kCommandContext = 1;

  // The dispatcher outlives the queue.
  ApiCommandQueue(event_base* loop, EventPriority priority, const PacketDispatcher& dispatcher);
  // Ends the waiting of all callers.
  ~ApiCommandQueue();

  // Returns 0; -1 when the engine can't be reached; -2 when the command is too long for a message.
  int post(const Packet& command);

  // Posts the command and waits for its answer. Also returns -10 when the time is over (the command still
  // runs), and -11 when the queue ends meanwhile. Don't call it on the engine thread, which couldn't answer.
  // A time below 1 ms doesn't wait.
  int call(const Packet& command, JsonValue& result, int timeoutMs);

  // To be called on the engine thread: gives the answer to the oldest call that has none. The answer is
  // dropped when its caller has given up.
  void answer(JsonValue value);

  // Refuses new commands, and ends the waiting of all callers.
  void close();

  bool canWake() const { return m_commands.canWake(); }
  QueueStats readStats() const { return m_commands.readStats(); }
  QueueStats takeStats() { return m_commands.takeStats(); }

 private:
  struct Answer {
    JsonValue value;
    bool given = false;
  };

  std::mutex m_waiterLock;
  std::condition_variable m_waiterSignal;
  // Holds one answer for each call, in the order of their commands; it has expired when the caller has gone.
  std::deque<std::weak_ptr<Answer>> m_waiters;
  int m_callers = 0;
  bool m_closed = false;
  async_queue<std::string> m_commands;
};

}  // namespace vocta::rtc
