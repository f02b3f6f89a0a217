#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string_view>
#include <vector>

#include "testing/instruments/voice_judge.h"

// What two parties write to each other on a reliable data stream: greetings; then, message by message, when
// each piece of their speech began; and a good-bye. Any thread may call it.
class Conversation {
 public:
  using Write = std::function<void(std::string_view)>;
  explicit Conversation(Write write) : m_write(std::move(write)) {}

  void read(std::string_view message);
  void otherHasCome() { note(m_isOtherHere); }
  void otherHasGone() { note(m_isOtherDone); }

  // Waits for the other, and until the other reads along. Returns false when that doesn't happen.
  bool greet();
  void tell(const std::vector<CallClock::time_point>& timesOfPieces);
  // Waits until the other has told so many times.
  void waitForMessages(int count);
  // Waits until the other is done too.
  void sayGoodbye();

  int messagesRead();
  std::vector<CallClock::time_point> otherTimesOfPieces();

 private:
  void note(bool& event);
  bool waitFor(const bool& event, std::chrono::milliseconds patience);

  const Write m_write;
  std::mutex m_lock;
  std::condition_variable m_changed;
  bool m_isOtherHere = false;
  bool m_readsOther = false;
  bool m_isReadByOther = false;
  bool m_isOtherDone = false;
  std::atomic<int> m_messagesWritten = 0;
  int m_messagesRead = 0;
  std::vector<CallClock::time_point> m_otherTimesOfPieces;
};
