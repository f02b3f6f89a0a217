#include "testing/soak/guest.h"

#include <malloc.h>
#include <sys/prctl.h>

#include <csignal>
#include <cstdio>
#include <map>
#include <numeric>
#include <sstream>

#include "platform/main_loop.h"
#include "testing/calls/video_party.h"
#include "testing/instruments/processes.h"
#include "testing/instruments/voice.h"
#include "testing/soak/orders.h"
#include "testing/soak/records.h"
#include "testing/source_tree/source_tree.h"

namespace soak {
namespace {

using namespace vocta::rtc;
using testing::VideoParty;

constexpr int kWidestSmallStream = 192;
constexpr double kEchoLossDb = 15;
constexpr milliseconds kMessageInterval = 100ms;
constexpr milliseconds kAftermath = 5s;  // of a trouble: so long it explains errors

// What the engine may report while a device is missing.
const std::map<int, Trouble> kExplanations = {
    {kErrorStartCamera, kCameraUnplugged},    {kErrorStartCall, kHeadsetUnplugged},
    {kErrorAudioDevice, kHeadsetUnplugged},   {kErrorInitPlayout, kHeadsetUnplugged},
    {kErrorStartPlayout, kHeadsetUnplugged},  {kErrorPlayout, kHeadsetUnplugged},
    {kErrorInitRecording, kHeadsetUnplugged}, {kErrorStartRecording, kHeadsetUnplugged},
    {kErrorRecording, kHeadsetUnplugged},
};

std::string setting(const std::string& key, bool value) {
  return "{\"" + key + "\": " + (value ? "true" : "false") + "}";
}

// A screen shows the film in its other colours: more red than blue.
bool isOfScreen(const pictures::Picture& picture) {
  return std::reduce(picture.plane(2), picture.plane(3), 0) >
         std::reduce(picture.plane(1), picture.plane(2), 0);
}

int64_t ticksNow() { return CallClock::now().time_since_epoch().count(); }

class Guest {
 public:
  explicit Guest(const Options& options);

  // Serves until the order to release.
  void serve();
  Status status();
  void release();

 private:
  // What has come on the data stream of another's stay in the channel.
  struct Reading {
    int64_t stay = 0;
    int number = 0;
    bool isBroken = false;  // the engine has said so since that message
    int missed = 0;  // of those it has reported, not yet passed; a stream that ends has one report for all
  };

  // It is a fault once a later message shows that the writer had stayed: what the end of a stream has
  // overtaken comes in any order.
  struct Disorder {
    int64_t time = 0;
    std::string what;
  };

  testing::Party& party() { return m_video->party(); }
  bool has(Trouble trouble) const { return m_troubleUntil[trouble] == CallClock::time_point::max(); }
  bool isAudience() const { return m_setting.isAudience(m_options.uid) != has(kOtherRole); }
  void fault(const std::string& what);

  void obey(const Order& order);
  void change(Trouble trouble, bool begins);
  void join();
  void leave();
  void takeRole();
  void showUser(uint32_t uid);
  void showAll();
  void shareScreen(bool shares);
  void plugInCamera();
  void plugInHeadset();
  void see(uint32_t uid, const pictures::Picture& picture);

  void onEvent(const std::string& event);
  void onError(int code);
  void writeMessage();
  void readMessage(std::istream& message);

  const Options& m_options;
  const Setting m_setting = m_options.settings().front();
  const Film m_film{{.width = 320, .height = 180, .frameRate = m_options.isLenient ? 5 : 15}};
  const Resources m_before = resourcesOfProcess();
  std::array<CallClock::time_point, kTroubleCount> m_troubleUntil = {};

  int m_stream = 0;
  int64_t m_stay = 0;  // when the guest came in; 0 outside
  int m_messagesWritten = 0;
  CallClock::time_point m_nextMessage;
  std::map<uint32_t, Reading> m_readings;
  std::map<int64_t, Disorder> m_disorders;  // by the stay

  std::mutex m_statusLock;  // pictures come on the engine's threads
  Status m_status;
  std::map<uint32_t, int64_t> m_lastSeen;  // of each user's film
  Voice m_voice{
      readWavFile(InSourceTree(m_options.uid % 2 ? "testing/sounds/first.wav" : "testing/sounds/second.wav")),
      32000};
  std::optional<Projector> m_screen;
  std::optional<VideoParty> m_video;
};

Guest::Guest(const Options& options) : m_options(options) {
  m_voice.enterRoom(kEchoLossDb, std::nullopt);
  m_voice.plugInDevices();
  m_voice.startToSpeak();
  m_video.emplace(
      options.directoryPort, [this](uint32_t uid, const OwnView::Shown& shown) { see(uid, shown.picture); },
      m_film.format());
  m_video->useCamera();
  if (!options.logFolder.empty()) {
    const std::string name =
        options.call + "-" + std::to_string(options.uid) + "-" + std::to_string(getpid());
    party().set(R"({"rtc.log_file": ")" + options.logFolder + "/" + name + ".log\"}");
  }
  if (options.isLenient) party().set(R"({"che.audio.specify.codec": "G722"})");
  party().set(options.parameters);
  if (m_setting.isBroadcast) {
    party()->setChannelProfile(kChannelLiveBroadcasting);
    party().set(setting("rtc.dual_stream_mode", true));
    takeRole();
  }
  join();
}

void Guest::serve() {
  for (;; platform::runMainLoop()) {
    for (const std::string& event : party().events.takeAll()) onEvent(event);
    writeMessage();
    m_voice.forgetAllButLastSecond();
    const std::optional<Order> order = receiveRecord<Order>(m_options.socket, 20ms);
    if (!order) continue;
    if (order->kind == Order::kRelease) return;
    obey(*order);
    sendRecord(m_options.socket, status());
  }
}

Status Guest::status() {
  std::lock_guard lock(m_statusLock);
  m_status.heardDb = m_voice.levelOfLastSecond();
  m_status.residentMb = resourcesOfProcess().residentMb;
  return m_status;
}

// Called in the middle of the call.
void Guest::release() {
  m_screen.reset();
  m_video.reset();
  m_voice.unplugDevices();
  Resources after;
  const auto isAsBefore = [&] {
    after = resourcesOfProcess();
    return after.threads <= m_before.threads && after.descriptors <= m_before.descriptors;
  };
  if (platform::runMainLoopUntil(isAsBefore, m_options.limit(5s))) return;
  fault("is left with " + std::to_string(after.threads - m_before.threads) + " more threads and " +
        std::to_string(after.descriptors - m_before.descriptors) + " more descriptors");
}

void Guest::fault(const std::string& what) {
  std::printf("  FAULT: user %u %s\n", m_options.uid, what.c_str());
  std::lock_guard lock(m_statusLock);
  ++m_status.counts.faults;
}

// --- What the guest does

void Guest::obey(const Order& order) {
  if (order.kind == Order::kTrimHeap) malloc_trim(0);
  if (order.kind == Order::kEndEcho) m_voice.enterRoom(std::nullopt, std::nullopt);
  if (order.kind != Order::kBegin && order.kind != Order::kEnd) return;
  // A trouble may have begun in the life before this one.
  const bool begins = order.kind == Order::kBegin;
  if (begins == has(order.trouble)) return;
  m_troubleUntil[order.trouble] = begins ? CallClock::time_point::max() : CallClock::now();
  change(order.trouble, begins);
}

void Guest::change(Trouble trouble, bool begins) {
  switch (trouble) {
    case kAway:
      return begins ? leave() : join();
    case kSilent:
      return begins ? m_voice.stopSpeaking() : m_voice.startToSpeak();
    case kVoiceMuted:
      return party().set(setting("rtc.audio.mute_me", begins));
    case kVideoMuted:
      return party().set(setting("rtc.video.mute_me", begins));
    case kVideoOff:
      begins ? party()->disableVideo() : party()->enableVideo();
      return showAll();
    case kOtherViews:
      return showAll();
    case kScreenShared:
      return shareScreen(begins);
    case kCameraUnplugged:
      return begins ? m_video->unplugCamera() : plugInCamera();
    case kHeadsetUnplugged:
      return begins ? m_voice.unplugDevices() : plugInHeadset();
    case kOtherRole:
      return takeRole();
    default:
      return;
  }
}

void Guest::join() {
  party()->setEncryptionSecret("secret");
  party().join(m_options.uid);
  if (party()->createDataStream(&m_stream, /*reliable=*/true, /*ordered=*/true) < 0)
    fault("gets no data stream");
}

void Guest::leave() {
  m_stay = 0;
  party()->leaveChannel();
}

void Guest::takeRole() { party()->setClientRole(isAudience() ? kRoleAudience : kRoleBroadcaster, nullptr); }

// Shows every other user in a large view and with the large stream.
void Guest::showUser(uint32_t uid) {
  const bool isLarge = ((uid + m_options.uid) % 2 == 1) != has(kOtherViews);
  isLarge ? m_video->show(uid, 640, 360) : m_video->show(uid, 160, 90);
  if (!m_setting.isBroadcast) return;
  party().set(R"({"rtc.video.set_remote_video_stream": {"uid": )" + std::to_string(uid) + R"(, "stream": )" +
              (isLarge ? "0" : "1") + "}}");
}

void Guest::showAll() {
  for (const auto& [uid, reading] : m_readings) showUser(uid);
}

void Guest::shareScreen(bool shares) {
  const Film::Format format = {.width = 640, .height = 360, .frameRate = m_film.format().frameRate};
  if (shares) m_screen.emplace(Film(format, "", /*otherColours=*/true), ontoSimulatedDisplay(format));
  party().set(shares ? R"({"che.video.start_screen_capture": 0})"
                     : R"({"che.video.stop_screen_capture": true})");
  if (!shares) m_screen.reset();
}

// The engine doesn't take up a device that comes back: that is for the application to do.
void Guest::plugInCamera() {
  m_video->useCamera();
  for (const bool captures : {false, true}) party().set(setting("rtc.video.capture", captures));
}

void Guest::plugInHeadset() {
  m_voice.plugInDevices();
  party().set(setting("che.audio.restart", true));
}

void Guest::writeMessage() {
  if (!m_stay || isAudience() || CallClock::now() < m_nextMessage) return;
  m_nextMessage = CallClock::now() + kMessageInterval;
  std::ostringstream message;
  message << m_options.uid << ' ' << m_stay << ' ' << ++m_messagesWritten << ' ' << ticksNow();
  const int result = party()->sendStreamMessage(m_stream, message.str().data(), message.str().size());
  if (result < 0) fault("can't send a message: " + std::to_string(result));
}

// --- What the guest notices

void Guest::see(uint32_t uid, const pictures::Picture& picture) {
  const int64_t index = m_film.indexOf(*ReadNumber(picture), CallClock::now());
  std::lock_guard lock(m_statusLock);
  // A new view shows the user's last picture over and over.
  if (std::exchange(m_lastSeen[uid], index) == index) return;
  Counts& counts = m_status.counts;
  if (isOfScreen(picture)) {
    ++counts.screenPictures;
    return;
  }
  m_status.lastPictureTaken.at(uid) = m_film.timeOf(index);
  ++(picture.width > kWidestSmallStream ? counts.largePictures : counts.smallPictures);
}

void Guest::onEvent(const std::string& event) {
  std::istringstream words(event);
  std::string kind;
  words >> kind;
  if (kind == "message") return readMessage(words);
  int number = 0, detail = 0;
  words >> number >> detail;
  if (kind == "joined" && !has(kAway)) m_stay = ticksNow();
  if (kind == "left") m_readings.clear();
  if (kind == "ended") m_readings[number] = {};
  if (kind == "offline" && detail != kUserDropped) m_readings.erase(number);
  if (kind == "broken") {
    m_readings[number].isBroken = true;
    m_readings[number].missed += detail;
  }
  if (kind == "error") onError(number);
  if (kind == "online") {
    m_readings.try_emplace(number);
    showUser(number);
  }
}

void Guest::onError(int code) {
  const auto explanation = kExplanations.find(code);
  const bool isExplained =
      explanation != kExplanations.end() &&
      m_troubleUntil[explanation->second] > CallClock::now() - m_options.limit(kAftermath);
  if (!isExplained)
    return fault("is told of error " + std::to_string(code) + ": " + party()->getErrorDescription(code));
  std::lock_guard lock(m_statusLock);
  ++m_status.counts.explainedErrors;
}

void Guest::readMessage(std::istream& message) {
  uint32_t uid = 0;
  Reading now;
  int64_t written = 0;
  if (!(message >> uid >> now.stay >> now.number >> written) || uid > kMaxPeople)
    return fault("reads nonsense");
  const Reading before = m_readings[uid];
  const int gap = now.stay == before.stay ? now.number - before.number - 1 : 0;
  now.missed = std::max(before.missed - gap, 0);
  m_readings[uid] = now;
  const bool isReportedGap = gap > 0 && (before.isBroken || gap <= before.missed);
  if (const auto disorder = m_disorders.find(now.stay);
      disorder != m_disorders.end() && written > disorder->second.time) {
    fault(disorder->second.what);
    m_disorders.erase(disorder);
  }
  if (gap && !isReportedGap) {
    m_disorders.try_emplace(
        now.stay, Disorder{ticksNow(), "reads message " + std::to_string(now.number) + " of user " +
                                           std::to_string(uid) + " after " + std::to_string(before.number)});
  }
  std::lock_guard lock(m_statusLock);
  m_status.lastMessageWritten[uid] = CallClock::time_point(CallClock::duration(written));
  ++m_status.counts.messages;
  m_status.counts.reportedGaps += isReportedGap;
}

}  // namespace

void beGuest(const Options& options) {
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  // Else each thread's heap keeps megabytes free at its top, where trimming doesn't reach.
  mallopt(M_TRIM_THRESHOLD, 128 << 10);
  mallopt(M_MMAP_THRESHOLD, 4 << 20);
  std::thread([] {}).join();  // with the first thread, the thread sanitizer starts one of its own
  Guest guest(options);
  guest.serve();
  guest.release();
  sendRecord(options.socket, guest.status());
}

}  // namespace soak
