// An application as the tests of whole calls need it: the shared library and its public headers, nothing
// else.
#pragma once

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <list>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "rtc/parameter_accessor.h"
#include "rtc/rtc_engine.h"
#include "testing/local_servers/local_servers.h"

namespace vocta::rtc::testing {

using namespace std::chrono_literals;

// Keeps what the engine tells, one line for each event.
class Events : public IRtcEngineEventHandler {
 public:
  void onJoinChannelSuccess(const char* channel, uint32_t uid, int) override {
    add("joined " + std::string(channel) + " " + std::to_string(uid));
  }
  void onRejoinChannelSuccess(const char*, uint32_t, int) override { add("rejoined"); }
  void onConnectionInterrupted() override { add("interrupted"); }
  void onConnectionLost() override { add("lost"); }
  void onLeaveChannel(const RtcStats&) override {
    add("left");
    // Runs after the line is added and with the lock released, so it may use this object or the
    // engine's events without a deadlock.
    if (whenLeft) whenLeft();
  }
  void onUserJoined(uint32_t uid, int) override { add("online " + std::to_string(uid)); }
  void onUserOffline(uint32_t uid, int reason) override {
    add("offline " + std::to_string(uid) + " " + std::to_string(reason));
  }
  void onStreamMessage(uint32_t uid, int, const char* data, size_t length) override {
    // An empty message stands for the end of a stream. From user 2, "hi" gives "message hi"
    // without the sender, and length 0 gives "ended 2".
    add(length ? "message " + std::string(data, length) : "ended " + std::to_string(uid));
  }
  void onError(int code, const char*) override { add("error " + std::to_string(code)); }
  void onWarning(int code, const char*) override { add("warning " + std::to_string(code)); }
  // The brackets make a std::string first, since two plain character pointers can't be added.
  void onApiCallExecuted(const char* api, int error) override { add(api + (" " + std::to_string(error))); }
  // One event can leave two lines: three lost messages of user 2 give "broken 2 3" and then
  // "missed". With another error code only "missed" is added.
  void onStreamMessageError(uint32_t uid, int, int error, int missed, int) override {
    if (error == kErrorStreamMessagesLost)
      add("broken " + std::to_string(uid) + " " + std::to_string(missed));
    if (missed) add("missed");
  }
  void onNetworkQuality(uint32_t uid, int up, int down) override {
    add("network " + std::to_string(uid) + " " + std::to_string(up) + " " + std::to_string(down));
  }
  void onFirstRemoteVideoDecoded(uint32_t uid, int, int, int) override {
    add("video decoded " + std::to_string(uid));
  }
  // Kept apart from the lines, so that waitFor doesn't throw the numbers away.
  void onAudioQuality(uint32_t, int, uint16_t, uint16_t lost) override {
    std::lock_guard lock(m_lock);
    m_concealedPercents.push_back(lost);
  }
  void onRequestChannelKey() override { add("key wanted"); }
  void onAudioVolumeIndication(const AudioVolumeInfo*, uint32_t, int) override { add("volume"); }

  std::function<void()> whenLeft;  // inside the event; set it before the first call

  // Whether the event comes in time. Those before it are forgotten with it.
  bool waitFor(const std::string& event, std::chrono::milliseconds patience = 30s) {
    std::unique_lock lock(m_lock);
    const auto find = [&] { return std::find(m_events.begin(), m_events.end(), event); };
    // The condition is checked before any waiting, so an event that has already come counts at
    // once. On a timeout nothing is removed, and a later wait can still find all lines.
    if (!m_changed.wait_for(lock, patience, [&] { return find() != m_events.end(); })) return false;
    // With the lines a, b, c a wait for b leaves only c. Tests must therefore wait for events in
    // the order in which they come.
    m_events.erase(m_events.begin(), std::next(find()));
    return true;
  }

  // A hit uses the event up, as in waitFor, so asking twice needs two events.
  bool hasCome(const std::string& event) { return waitFor(event, 0ms); }

  std::list<std::string> takeAll() {
    std::lock_guard lock(m_lock);
    return std::exchange(m_events, {});
  }

  // How much of the others' sound had to be made up, in each two seconds since the last time.
  std::vector<int> takeConcealedPercents() {
    std::lock_guard lock(m_lock);
    return std::exchange(m_concealedPercents, {});
  }

 private:
  // The handlers above run on the engine's threads while a test waits on its own, so lines are
  // added under the lock and each waiter is woken.
  void add(std::string event) {
    std::lock_guard lock(m_lock);
    m_events.push_back(std::move(event));
    m_changed.notify_all();
  }

  // Guards both lists. It is not recursive, so don't call add or waitFor while holding it.
  std::mutex m_lock;
  std::condition_variable m_changed;
  std::list<std::string> m_events;
  std::vector<int> m_concealedPercents;
};

class Party {
 public:
  explicit Party(const LocalServers& servers) : Party(servers.directoryPort()) {}
  explicit Party(uint16_t directoryPort) : m_engine(createVoctaRtcEngine()) {
    m_engine->initialize({.eventHandler = &events, .appId = "0123456789abcdef"});
    const AutoPtr<ParameterAccessor> parameters = getParameterAccessor(*m_engine);
    // Directory address and port must be set before the first join, as that is when the engine
    // looks for a directory.
    parameters->setObject("rtc.vocs_list", "[\"127.0.0.1\"]");
    parameters->setInt("rtc.vocs_port", directoryPort);
  }
  IRtcEngine* operator->() { return m_engine.get(); }
  IRtcEngine& operator*() { return *m_engine; }
  // Everyone who joins this way lands in the same channel and differs only by the uid, which tests
  // must keep distinct.
  void join(uint32_t uid) { m_engine->joinChannel(nullptr, "room", nullptr, uid); }
  void set(const std::string& json) { getParameterAccessor(*m_engine)->setParameters(json.c_str()); }

  // Declared before the engine and so destroyed after it, because the engine has a pointer to it
  // and may report events until its end.
  Events events;

 private:
  RtcEnginePtr m_engine;
};

// Asks the condition on the caller's thread, at least once and then every 5 ms. It may have
// effects of its own, such as sending a message or running an event loop, and must bear being
// repeated.
template <class Condition>
bool eventually(Condition condition, std::chrono::milliseconds patience = 30s) {
  const auto end = std::chrono::steady_clock::now() + patience;
  while (!condition()) {
    // Looked at only between two tries, so a condition that blocks can stretch the patience by its
    // own length.
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(5ms);
  }
  return true;
}

}  // namespace vocta::rtc::testing
