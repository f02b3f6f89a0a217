/*
 * Sends commands as packed frames through a queue to a dispatcher, and lets a caller wait for the
 * answer. Answers carry no number: each goes to the oldest waiter, so they must come in the order
 * of the commands.
 */
#include "common/queues/api_command_queue.h"

#include <chrono>

#include "common/errors.h"

namespace vocta::rtc {
namespace {

void execute(const PacketDispatcher& dispatcher, const std::string& command) {
  Unpacker unpacker(command.data(), command.size());
  uint16_t service, uri;
  if (!unpacker.checkHeader(service, uri)) return;
  dispatcher.dispatch(SocketAddress(), unpacker, service, uri, ApiCommandQueue::kCommandContext);
}

}  // namespace

// The dispatcher is kept by reference and must outlive the queue.
ApiCommandQueue::ApiCommandQueue(event_base* loop, EventPriority priority, const PacketDispatcher& dispatcher)
    : m_commands(loop, priority,
                 [&dispatcher](const std::string& command) { execute(dispatcher, command); }) {}

ApiCommandQueue::~ApiCommandQueue() {
  close();
  std::unique_lock lock(m_waiterLock);
  // Callers woken by close still need the lock and the signal, so both must live until the last
  // has left.
  m_waiterSignal.wait(lock, [this] { return m_callers == 0; });
}

int ApiCommandQueue::post(const Packet& command) {
  Packer packer;
  const std::span<const uint8_t> message = command.pack(packer);
  if (message.empty()) return -kErrorInvalidArgument;
  return m_commands.push(std::string(message.begin(), message.end())) ? 0 : -kErrorFailed;
}

int ApiCommandQueue::call(const Packet& command, JsonValue& result, int timeoutMs) {
  const auto answer = std::make_shared<Answer>();
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::milliseconds(timeoutMs);
  // Held from the push on: no answer can come before its waiter is known, and both have the same order.
  std::unique_lock lock(m_waiterLock);
  const int error = post(command);
  // Nothing was queued, so a waiter added here would take the next command's answer.
  if (error == -kErrorInvalidArgument) return error;
  m_waiters.push_back(answer);
  // The answer finds nobody when the caller doesn't wait; after an error, too, the command may still run.
  if (error || timeoutMs < 1) return error;

  ++m_callers;
  // All callers share one signal, so each checks its own answer after waking.
  m_waiterSignal.wait_until(lock, deadline, [&] { return answer->given || m_closed; });
  --m_callers;
  // Lets a waiting destructor see the lower count.
  if (m_closed) m_waiterSignal.notify_all();
  if (!answer->given) return m_closed ? -kErrorCanceled : -kErrorTimedOut;
  result = std::move(answer->value);
  return 0;
}

void ApiCommandQueue::answer(JsonValue value) {
  std::lock_guard lock(m_waiterLock);
  if (m_waiters.empty()) return;
  const std::shared_ptr<Answer> waiter = m_waiters.front().lock();
  // The entry goes even if its caller has timed out. Otherwise that caller's late answer would
  // reach the next one in line.
  m_waiters.pop_front();
  if (!waiter) return;
  waiter->value = std::move(value);
  waiter->given = true;
  m_waiterSignal.notify_all();
}

void ApiCommandQueue::close() {
  m_commands.close();
  std::lock_guard lock(m_waiterLock);
  m_closed = true;
  m_waiterSignal.notify_all();
}

}  // namespace vocta::rtc
