#include "party.h"

#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <cstdarg>
#include <cstdio>
#include <mutex>
#include <string>
#include <thread>

#include "rtc/parameter_accessor.h"
#include "rtc/rtc_engine.h"

using namespace vocta::rtc;
using namespace std::chrono_literals;

namespace {

constexpr const char* kNames[] = {"", "Ann", "Bob"};
constexpr auto kSentenceInterval = 200ms;
constexpr auto kPatience = 15s;

// Prints what happens to its party, and remembers what the party waits for. The engine calls it on its own
// thread.
class Listener : public IRtcEngineEventHandler {
 public:
  Listener(int party, int sentences) : m_name(kNames[party]), m_sentences(sentences) {}

  void onJoinChannelSuccess(const char* channel, uint32_t uid, int elapsed) override {
    say("is in the channel \"%s\" as user %u after %d ms", channel, uid, elapsed);
    note(m_isJoined);
  }
  void onUserJoined(uint32_t uid, int elapsed) override {
    say("sees user %u", uid);
    note(m_isOtherHere);
  }
  void onUserOffline(uint32_t uid, int reason) override {
    say("sees user %u go", uid);
    note(m_hasOtherHeardAll);
  }
  void onStreamMessage(uint32_t uid, int, const char* data, size_t length) override {
    const std::string text(data, length);
    say("hears \"%s\"", text.c_str());
    if (text == kGoodbye) return note(m_hasOtherHeardAll);
    std::lock_guard lock(m_lock);
    if (text == sentence(m_heard + 1)) ++m_heard;
    m_changed.notify_all();
  }
  void onStreamMessageError(uint32_t, int, int, int missed, int) override {
    say("missed %d messages", missed);
  }
  void onConnectionInterrupted() override { say("lost the connection"); }
  void onRejoinChannelSuccess(const char*, uint32_t, int) override { say("is back"); }
  void onError(int code, const char*) override {
    say("has a problem: %s (%d)", getVoctaRtcEngineErrorDescription(code), code);
  }
  void onLeaveChannel(const RtcStats& stats) override {
    say("left after %u s; sent %u bytes, received %u bytes", stats.duration, stats.txBytes, stats.rxBytes);
  }

  bool waitUntilTogether() {
    return wait([this] { return m_isJoined && m_isOtherHere; });
  }
  bool waitUntilAllHeard() {
    return wait([this] { return m_heard == m_sentences; });
  }
  void waitUntilOtherHeardAll() {
    wait([this] { return m_hasOtherHeardAll; });
  }
  int heard() {
    std::lock_guard lock(m_lock);
    return m_heard;
  }

  [[gnu::format(printf, 2, 3)]] void say(const char* format, ...) {
    char line[1200];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    std::printf("%s %s\n", m_name, line);
    std::fflush(stdout);
  }

  static std::string sentence(int number) { return "sentence " + std::to_string(number); }
  static constexpr const char* kGoodbye = "I have heard you. Goodbye!";

 private:
  void note(bool& event) {
    std::lock_guard lock(m_lock);
    event = true;
    m_changed.notify_all();
  }
  template <class Condition>
  bool wait(Condition condition) {
    std::unique_lock lock(m_lock);
    return m_changed.wait_for(lock, kPatience, condition);
  }

  const char* const m_name;
  const int m_sentences;
  std::mutex m_lock;
  std::condition_variable m_changed;
  bool m_isJoined = false;
  bool m_isOtherHere = false;
  bool m_hasOtherHeardAll = false;
  int m_heard = 0;
};

void useDirectory(IRtcEngine& engine, const std::string& directory) {
  const size_t colon = directory.rfind(':');
  const AutoPtr<ParameterAccessor> parameters = getParameterAccessor(engine);
  parameters->setObject("rtc.vocs_list", ("[\"" + directory.substr(0, colon) + "\"]").c_str());
  parameters->setInt("rtc.vocs_port", std::stoi(directory.substr(colon + 1)));
}

}  // namespace

bool talk(const Options& options) {
  const int sentences = static_cast<int>(options.seconds * 1000ms / kSentenceInterval);
  Listener listener(options.party, sentences);
  const RtcEnginePtr engine(createVoctaRtcEngine());
  engine->initialize({.eventHandler = &listener, .appId = "voice call example"});
  useDirectory(*engine, options.directory);
  if (!options.key.empty()) engine->setEncryptionSecret(options.key.c_str());
  engine->joinChannel(nullptr, "example", nullptr, 1000 + static_cast<uint32_t>(options.party));
  if (!listener.waitUntilTogether()) {
    listener.say("met nobody");
    return false;
  }

  int stream = 0;
  engine->createDataStream(&stream, true, true);
  for (int i = 1; i <= sentences; ++i) {
    const std::string sentence = Listener::sentence(i);
    engine->sendStreamMessage(stream, sentence.data(), sentence.size());
    std::this_thread::sleep_for(kSentenceInterval);
  }
  const bool allHeard = listener.waitUntilAllHeard();
  engine->sendStreamMessage(stream, Listener::kGoodbye, std::string(Listener::kGoodbye).size());
  listener.waitUntilOtherHeardAll();
  engine->leaveChannel();
  listener.say("heard %d of %d sentences", listener.heard(), sentences);
  return allHeard;
}
