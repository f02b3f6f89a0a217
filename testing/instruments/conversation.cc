/*
 * Handles messages by setting flags or collecting times under one lock; whoever waits sleeps on
 * its condition variable until they change. Greeting comes first, then telling, then the good-bye,
 * which waits for as many messages as were told here. So both sides have to tell equally often.
 */
#include "testing/instruments/conversation.h"

#include <sstream>
#include <string>
#include <thread>

using namespace std::chrono_literals;

namespace {

constexpr auto kPatience = 15s;

constexpr std::string_view kHello = "hello";
constexpr std::string_view kIReadYou = "I read you";
constexpr std::string_view kSaidAt = "said at";
constexpr std::string_view kGoodbye = "goodbye";

}  // namespace

// Whatever arrives shows that the other can be heard. "said at 100 200" adds two times but counts
// as one message.
void Conversation::read(std::string_view message) {
  note(m_readsOther);
  if (message == kIReadYou) return note(m_isReadByOther);
  if (message == kGoodbye) return note(m_isOtherDone);
  if (!message.starts_with(kSaidAt)) return;
  std::istringstream times{std::string(message.substr(kSaidAt.size()))};
  std::lock_guard lock(m_lock);
  for (CallClock::rep time; times >> time;) m_otherTimesOfPieces.emplace_back(CallClock::duration(time));
  ++m_messagesRead;
  m_changed.notify_all();
}

// Even a reliable stream begins with the first message that arrives. So each greets until the other says that
// it reads along: from then on nothing is lost.
bool Conversation::greet() {
  constexpr auto kInterval = 100ms;
  if (!waitFor(m_isOtherHere, kPatience)) return false;
  for (auto waited = 0ms; waited < kPatience; waited += kInterval) {
    m_write(waitFor(m_readsOther, 0ms) ? kIReadYou : kHello);
    if (!waitFor(m_isReadByOther, kInterval)) continue;
    // Said once more because this side may have said only hello so far, and the other would go on
    // waiting.
    m_write(kIReadYou);
    return true;
  }
  return false;
}

void Conversation::tell(const std::vector<CallClock::time_point>& timesOfPieces) {
  std::string message(kSaidAt);
  for (const auto time : timesOfPieces) message += " " + std::to_string(time.time_since_epoch().count());
  m_write(message);
  ++m_messagesWritten;
}

// Gives up silently when the patience ends; messagesRead tells whether enough came.
void Conversation::waitForMessages(int count) {
  std::unique_lock lock(m_lock);
  m_changed.wait_for(lock, kPatience, [&] { return m_messagesRead >= count; });
}

void Conversation::sayGoodbye() {
  waitForMessages(m_messagesWritten);
  m_write(kGoodbye);
  waitFor(m_isOtherDone, kPatience);
  std::this_thread::sleep_for(500ms);  // the last words are still on their way
}

int Conversation::messagesRead() {
  std::lock_guard lock(m_lock);
  return m_messagesRead;
}

std::vector<CallClock::time_point> Conversation::otherTimesOfPieces() {
  std::lock_guard lock(m_lock);
  return m_otherTimesOfPieces;
}

void Conversation::note(bool& event) {
  std::lock_guard lock(m_lock);
  event = true;
  m_changed.notify_all();
}

// The event is checked before sleeping, so one noted earlier isn't missed, and a patience of 0
// just looks.
bool Conversation::waitFor(const bool& event, std::chrono::milliseconds patience) {
  std::unique_lock lock(m_lock);
  return m_changed.wait_for(lock, patience, [&] { return event; });
}
