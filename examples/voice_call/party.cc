#include "party.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "platform/simulated_audio.h"
#include "rtc/parameter_accessor.h"
#include "rtc/rtc_engine_ex.h"
#include "voice.h"

using namespace vocta::rtc;
using namespace std::chrono_literals;

namespace {

constexpr const char* kNames[] = {"", "Ann", "Bob"};
constexpr auto kPatience = 15s;

constexpr std::string_view kHello = "hello";
constexpr std::string_view kIReadYou = "I read you";
constexpr std::string_view kGoodbye = "goodbye";

// Prints what happens to its party, and remembers what the party waits for. The engine calls it on its own
// thread.
class Listener : public IRtcEngineEventHandler {
 public:
  explicit Listener(int party) : m_name(kNames[party]) {}

  void onJoinChannelSuccess(const char* channel, uint32_t uid, int elapsed) override {
    say("is in the channel \"%s\" as user %u after %d ms", channel, uid, elapsed);
    note(m_isJoined);
  }
  void onUserJoined(uint32_t uid, int) override {
    say("sees user %u", uid);
    note(m_isOtherHere);
  }
  void onUserOffline(uint32_t uid, int) override {
    say("sees user %u go", uid);
    note(m_isOtherDone);
  }
  // After the greetings, the other writes every second when it began to speak, on the clock that both share;
  // and at the end a good-bye.
  void onStreamMessage(uint32_t, int, const char* data, size_t length) override {
    const std::string text(data, length);
    note(m_readsOther);
    if (text == kHello) return;
    if (text == kIReadYou) return note(m_isReadByOther);
    if (text == kGoodbye) return note(m_isOtherDone);
    if (text.empty()) return;  // the end of the stream
    std::lock_guard lock(m_lock);
    ++m_messages;
    m_otherSpeakingSince = Voice::Clock::time_point(Voice::Clock::duration(std::atoll(text.c_str())));
    m_changed.notify_all();
  }
  void onAudioQuality(uint32_t, int, uint16_t delay, uint16_t lost) override {
    std::lock_guard lock(m_lock);
    m_delayMs = delay;
    m_lostPercent = lost;
  }
  void onRtcStats(const RtcStats& stats) override {
    std::lock_guard lock(m_lock);
    m_sentKbps = stats.txAudioKBitrate;
    m_receivedKbps = stats.rxAudioKBitrate;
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
  void waitUntilOtherIsDone() {
    wait([this] { return m_isOtherDone; });
  }
  Voice::Clock::time_point otherSpeakingSince() {
    std::lock_guard lock(m_lock);
    return m_otherSpeakingSince;
  }

  std::string_view greeting() {
    std::lock_guard lock(m_lock);
    return m_readsOther ? kIReadYou : kHello;
  }
  bool waitUntilRead(std::chrono::milliseconds patience) {
    return wait([this] { return m_isReadByOther; }, patience);
  }
  bool waitForAllMessages(int sent) {
    return wait([this, sent] { return m_messages == sent; });
  }
  int messages() {
    std::lock_guard lock(m_lock);
    return m_messages;
  }

  // The engine measures every two seconds; it has bitrates from the second time on.
  void tellHowItGoes(double level) {
    std::unique_lock lock(m_lock);
    const int sent = m_sentKbps, received = m_receivedKbps, delayMs = m_delayMs, lost = m_lostPercent;
    lock.unlock();
    if (!delayMs) return say("hears %3.0f dB", level);
    if (!sent) return say("hears %3.0f dB; loss %2d %%, delay %3d ms", level, lost, delayMs);
    say("hears %3.0f dB; loss %2d %%, delay %3d ms; sends %2d and receives %2d kbit/s", level, lost, delayMs,
        sent, received);
  }

  [[gnu::format(printf, 2, 3)]] void say(const char* format, ...) {
    char line[400];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    std::printf("%s %s\n", m_name, line);
    std::fflush(stdout);
  }

 private:
  void note(bool& event) {
    std::lock_guard lock(m_lock);
    event = true;
    m_changed.notify_all();
  }
  template <class Condition>
  bool wait(Condition condition, std::chrono::milliseconds patience = kPatience) {
    std::unique_lock lock(m_lock);
    return m_changed.wait_for(lock, patience, condition);
  }

  const char* const m_name;
  std::mutex m_lock;
  std::condition_variable m_changed;
  bool m_isJoined = false;
  bool m_isOtherHere = false;
  bool m_readsOther = false;
  bool m_isReadByOther = false;
  bool m_isOtherDone = false;
  Voice::Clock::time_point m_otherSpeakingSince;
  int m_messages = 0;
  int m_sentKbps = 0;
  int m_receivedKbps = 0;
  int m_delayMs = 0;
  int m_lostPercent = 0;
};

// The application stands in for microphone and loudspeaker.
void useVoice(IRtcEngine& engine, Voice& voice) {
  void* registrar = nullptr;
  engine.queryInterface(kMediaEngineRegistrar, &registrar);
  static_cast<MediaEngineRegistrar*>(registrar)->registerAudioFrameObserver(&voice);
  const AutoPtr<ParameterAccessor> parameters = getParameterAccessor(engine);
  const auto format = [](int sampleRate, int mode) {
    return "{\"sampleRate\": " + std::to_string(sampleRate) +
           ", \"channelCnt\": 1, \"mode\": " + std::to_string(mode) + "}";
  };
  parameters->setBool("che.audio.external_device", true);
  parameters->setObject("che.audio.set_capture_raw_audio_format", format(voice.speakingRate(), 1).c_str());
  parameters->setObject("che.audio.set_render_raw_audio_format", format(voice.hearingRate(), 0).c_str());
}

// The engine finds a microphone, which speaks, and a loudspeaker, which hears.
void plugInVoice(Voice& voice) {
  simulated_audio::Device microphone{.name = "Microphone", .inputChannels = 1};
  microphone.sampleRate = voice.speakingRate();
  microphone.microphone = [&voice](std::span<float> samples, uint64_t) {
    std::vector<int16_t> sound(samples.size());
    voice.speak(sound);
    std::transform(sound.begin(), sound.end(), samples.begin(),
                   [](int16_t sample) { return sample / 32768.0f; });
  };
  simulated_audio::plugIn(std::move(microphone));

  simulated_audio::Device loudspeaker{.name = "Loudspeaker", .outputChannels = 1};
  loudspeaker.sampleRate = voice.hearingRate();
  loudspeaker.loudspeaker = [&voice](std::span<const float> samples, uint64_t) {
    std::vector<int16_t> sound(samples.size());
    std::transform(samples.begin(), samples.end(), sound.begin(), [](float sample) {
      return static_cast<int16_t>(std::clamp(sample, -1.0f, 1.0f) * 32767);
    });
    voice.hear(sound);
  };
  simulated_audio::plugIn(std::move(loudspeaker));
}

void useDirectory(IRtcEngine& engine, const std::string& directory) {
  const size_t colon = directory.rfind(':');
  const AutoPtr<ParameterAccessor> parameters = getParameterAccessor(engine);
  parameters->setObject("rtc.vocs_list", ("[\"" + directory.substr(0, colon) + "\"]").c_str());
  parameters->setInt("rtc.vocs_port", std::stoi(directory.substr(colon + 1)));
}

void applyOptions(IRtcEngine& engine, const Options& options, Voice& voice) {
  useDirectory(engine, options.directory);
  if (options.device == "external") {
    useVoice(engine, voice);
  } else {
    plugInVoice(voice);
  }
  if (!options.codec.empty())
    getParameterAccessor(engine)->setString("che.audio.specify.codec", options.codec.c_str());
  if (!options.key.empty()) engine.setEncryptionSecret(options.key.c_str());
}

void write(IRtcEngine& engine, int stream, std::string_view message) {
  engine.sendStreamMessage(stream, message.data(), message.size());
}

// Even a reliable stream begins with the first message that arrives. So each greets until the other says that
// it reads along: from then on nothing is lost.
bool greet(IRtcEngine& engine, int stream, Listener& listener) {
  constexpr auto kInterval = 100ms;
  for (auto waited = 0ms; waited < kPatience; waited += kInterval) {
    write(engine, stream, listener.greeting());
    if (!listener.waitUntilRead(kInterval)) continue;
    write(engine, stream, kIReadYou);
    return true;
  }
  return false;
}

// Speaks, and writes a message every second. Answers whether all messages of the other came.
bool converse(IRtcEngine& engine, Listener& listener, Voice& voice, int seconds) {
  int stream = 0;
  engine.createDataStream(&stream, true, true);
  if (!greet(engine, stream, listener)) return false;
  voice.startToSpeak();
  for (int second = 1; second <= seconds; ++second) {
    std::this_thread::sleep_for(1s);
    write(engine, stream, std::to_string(voice.speakingSince().time_since_epoch().count()));
    listener.tellHowItGoes(voice.levelOfLastSecond());
  }
  const bool hasAllMessages = listener.waitForAllMessages(seconds);
  write(engine, stream, kGoodbye);
  listener.waitUntilOtherIsDone();
  std::this_thread::sleep_for(500ms);  // the last words are still on their way
  return hasAllMessages;
}

}  // namespace

bool talk(const Options& options) {
  const bool isFirst = options.party == 1;
  const Sound otherSpeech = readWavFile(options.speech[isFirst ? 1 : 0]);
  Voice voice(readWavFile(options.speech[isFirst ? 0 : 1]), otherSpeech.sampleRate);
  Listener listener(options.party);

  const RtcEnginePtr engine(createVoctaRtcEngine());
  engine->initialize({.eventHandler = &listener, .appId = "voice call example"});
  applyOptions(*engine, options, voice);
  engine->joinChannel(nullptr, "example", nullptr, 1000 + static_cast<uint32_t>(options.party));
  if (!listener.waitUntilTogether()) {
    listener.say("met nobody");
    return false;
  }
  const bool hasAllMessages = converse(*engine, listener, voice, options.seconds);
  engine->leaveChannel();

  const Sound heard = voice.heard();
  if (!options.folder.empty()) {
    writeWavFile(options.folder + (isFirst ? "/heard-by-first.wav" : "/heard-by-second.wav"), heard);
  }
  const std::chrono::duration<double, std::milli> headStart =
      voice.hearingSince() - listener.otherSpeakingSince();
  const Reception reception = compare(otherSpeech, heard, headStart.count());
  constexpr double kUnderstandable = 0.5;
  listener.say("heard %.0f %% of what the other said, %.0f ms after it was said, and read %d of %d messages",
               reception.arrivedShare * 100, reception.delayMs, listener.messages(), options.seconds);
  return reception.arrivedShare >= kUnderstandable && hasAllMessages;
}
