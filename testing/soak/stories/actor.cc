#include "testing/soak/stories/actor.h"

#include <sys/prctl.h>

#include <cmath>
#include <csignal>
#include <cstring>
#include <numbers>
#include <sstream>

#include "platform/main_loop.h"
#include "testing/calls/video_party.h"
#include "testing/instruments/voice.h"
#include "testing/soak/records.h"
#include "testing/sounds/sounds.h"

namespace stories {
namespace {

using soak::receiveRecord;
using soak::sendRecord;

using namespace vocta::rtc;
using testing::VideoParty;

// The tones have no common multiples, and none lies in the middle between two others.
constexpr int kTones[kMostActors + 1] = {0, 500, 630, 810, 1070, 1400};
constexpr double kLoudness = 4000;
constexpr double kAudible = 300;
constexpr int kSpeakingRate = 16000;
constexpr int kHearingRate = 32000;
constexpr milliseconds kListening = 100ms;
constexpr int kMostVoices = 3;  // that the engine mixes

// What a picture's number tells: whose it is, of which kind, and which of them.
constexpr int kKindShift = 14, kUserShift = 11;

Sound toneOf(uint32_t uid) {
  return {kSpeakingRate, sounds::Tone(kSpeakingRate, kTones[uid], kSpeakingRate, kLoudness)};
}

class Actor {
 public:
  explicit Actor(const Options& options);

  // Serves until the order to release.
  void serve();

 private:
  testing::Party& party() { return m_video->party(); }

  void obey(const Step& step);
  void act(const Step& step);
  void goOnInside();
  void join(const char* room);
  void share(bool shares);
  void noteProfile(int profile);
  void projectOwnPictures();
  Projector::Screen signedFor(Picture kind, const Film& film, Projector::Screen screen);

  void see(uint32_t uid, const pictures::Picture& picture);
  void listen();
  void speakInTurn();
  void noteComplaints();
  ActorStatus status();

  const Options& m_options;
  const Film m_film{m_options.isLenient ? Film::Format{160, 90, 15} : Film::Format{320, 180, 15}};

  std::mutex m_statusLock;  // pictures come on the engine's threads
  ActorStatus m_status;
  ActorStatus::OfEachUser<ActorStatus::OfEachKind> m_lastNumbers = {};

  std::mutex m_insideLock;
  std::condition_variable m_insideChanged;
  bool m_goesOnInside = false;  // of onLeaveChannel
  std::vector<Step> m_stepsInside;

  Voice m_voice{toneOf(m_options.uid), kHearingRate};
  CallClock::time_point m_nextListening;
  vocta::media::VideoSource m_source;
  std::optional<VideoParty> m_video;
  std::optional<Projector> m_camera;
  std::optional<Projector> m_ownPictures;
  std::optional<Projector> m_screen;
};

Actor::Actor(const Options& options) : m_options(options) {
  m_voice.plugInDevices();
  m_voice.startToSpeak();
  m_video.emplace(
      options.directoryPort, [this](uint32_t uid, const OwnView::Shown& shown) { see(uid, shown.picture); },
      m_film.format());
  party()->disableVideo();
  party().events.whenLeft = [this] { goOnInside(); };
  if (!options.logFolder.empty()) {
    party().set(R"({"rtc.log_file": ")" + options.logFolder + "/" + options.name + "-" +
                std::to_string(options.uid) + ".log\"}");
  }
  act({.act = Act::kCamera});
  m_status.profile = {m_film.format().width, m_film.format().height, VideoParty::kKbps};
}

void Actor::serve() {
  for (;; platform::runMainLoop()) {
    speakInTurn();
    listen();
    noteComplaints();
    const std::optional<Step> step = receiveRecord<Step>(m_options.socket, 10ms);
    if (!step) continue;
    if (step->act == Act::kRelease) break;
    obey(*step);
    sendRecord(m_options.socket, status());
  }
  m_camera.reset();
  m_ownPictures.reset();
  m_screen.reset();
  m_video.reset();
  m_voice.unplugDevices();
  sendRecord(m_options.socket, status());
}

// --- What the actor does

void Actor::obey(const Step& step) {
  if (step.act == Act::kReport) return;
  std::unique_lock lock(m_insideLock);
  const bool isLast = !m_stepsInside.empty() && m_stepsInside.back().act == Act::kJoin;
  if (m_goesOnInside && !isLast) {
    m_stepsInside.push_back(step);
    m_insideChanged.notify_all();
    return;
  }
  m_insideChanged.wait(lock, [&] { return !m_goesOnInside; });
  m_goesOnInside = step.act == Act::kLeaveAndGoOnInside;
  lock.unlock();
  act(step);
}

void Actor::goOnInside() {
  std::unique_lock lock(m_insideLock);
  if (!m_goesOnInside) return;
  m_insideChanged.wait(lock,
                       [&] { return !m_stepsInside.empty() && m_stepsInside.back().act == Act::kJoin; });
  for (const Step& step : m_stepsInside) act(step);
  m_stepsInside.clear();
  m_goesOnInside = false;
  m_insideChanged.notify_all();
}

void Actor::act(const Step& step) {
  const bool isOn = step.value == 1;
  switch (step.act) {
    case Act::kSetProfile:
      party()->setChannelProfile(step.value);
      return;
    case Act::kSetRole:
      party()->setClientRole(step.value, nullptr);
      return;
    case Act::kEnableVideo:
      isOn ? party()->enableVideo() : party()->disableVideo();
      return;
    case Act::kPreview:
      isOn ? party()->startPreview() : party()->stopPreview();
      return;
    case Act::kView:
      if (isOn) return m_video->show(step.user);
      step.user ? party()->setupRemoteVideo({.uid = step.user}) : party()->setupLocalVideo({});
      return;
    case Act::kJoin:
      return join(kRooms[step.value]);
    case Act::kLeave:
    case Act::kLeaveAndGoOnInside:
      party()->leaveChannel();
      return;
    case Act::kRegisterSource:
      registerVideoSource(isOn ? &m_source : nullptr);
      if (isOn && !m_ownPictures) projectOwnPictures();
      return;
    case Act::kShareScreen:
      share(isOn);
      break;
    case Act::kResizeScreen: {
      const Film film({.width = step.value, .height = 360, .frameRate = m_film.format().frameRate});
      m_screen.reset();
      m_screen.emplace(film, signedFor(kOfScreen, film, ontoSimulatedDisplay(film.format())));
      std::lock_guard lock(m_statusLock);
      // A desktop's sides are cut to multiples of four.
      m_status.screen = {.width = film.format().width & ~3, .height = film.format().height};
      return;
    }
    case Act::kCamera:
      if (isOn) {
        m_camera.emplace(m_film, signedFor(kOfCamera, m_film, beforeSimulatedCamera()));
      } else {
        simulated_camera::unplugAll();
        m_camera.reset();
      }
      return;
    case Act::kHeadset:
      return isOn ? m_voice.plugInDevices() : m_voice.unplugDevices();
    case Act::kSetVideoProfile:
      party()->setVideoProfile(step.value, false);
      noteProfile(step.value);
      if (m_ownPictures) projectOwnPictures();
      return;
    default:
      break;
  }
  party().set("{" + textOf(step) + "}");  // the others are parameters
}

// The media engine's settings end with each call. Else the size would depend on the machine's load.
void Actor::join(const char* room) {
  party().set(R"({"che.audio.specify.codec": "G722", "che.audio.enable.aec": false,
                  "che.audio.enable.ns": false, "che.audio.enable.agc": false,
                  "che.video.enableAutoVideoResize": false})");
  party()->joinChannel(nullptr, room, nullptr, m_options.uid);
}

void Actor::share(bool shares) {
  if (shares && !m_screen) act({.act = Act::kResizeScreen, .value = 640});
}

void Actor::noteProfile(int profile) {
  void* engine = nullptr;
  party()->queryInterface(kRtcEngineInterface, &engine);
  std::lock_guard lock(m_statusLock);
  static_cast<IRtcEngineEx*>(engine)->getVideoProfileInfo(profile, &m_status.profile);
}

// Projects pictures in the shape that is sent: the engine cuts any other at one side, and then nobody can
// read the numbers.
void Actor::projectOwnPictures() {
  const VideoProfileInfo& sent = m_status.profile;
  const Film film({.width = sent.width, .height = sent.height, .frameRate = m_film.format().frameRate});
  m_ownPictures.reset();
  m_ownPictures.emplace(film, signedFor(kOfSource, film, intoVideoSource(m_source)));
}

Projector::Screen Actor::signedFor(Picture kind, const Film& film, Projector::Screen screen) {
  const int kindIndex = static_cast<int>(std::ranges::find(kPictures, kind) - kPictures);
  const int signature = kindIndex << kKindShift | static_cast<int>(m_options.uid) << kUserShift;
  return [this, film, kindIndex, signature, screen = std::move(screen)](const pictures::Picture& picture) {
    pictures::Picture copy = picture;
    const int number = static_cast<int>(film.indexAt(CallClock::now()) & ((1 << kUserShift) - 1));
    pictures::StampNumber(signature | number, &copy);
    screen(copy);
    std::lock_guard lock(m_statusLock);
    ++m_status.taken.at(kindIndex);
  };
}

// --- What the actor notices

void Actor::see(uint32_t uid, const pictures::Picture& picture) {
  const int text = *pictures::ReadNumber(picture);
  const int number = text & ((1 << kUserShift) - 1);
  const uint32_t owner = text >> kUserShift & 7;
  const size_t kind = text >> kKindShift;
  if (owner != (uid ? uid : m_options.uid) || kind >= std::size(kPictures)) return;
  std::lock_guard lock(m_statusLock);
  // A new view shows the user's last picture over and over.
  if (std::exchange(m_lastNumbers.at(uid).at(kind), number) == number) return;
  ++m_status.pictures.at(uid).at(kind);
  m_status.sizes[uid] = {.width = picture.width, .height = picture.height};
}

void Actor::listen() {
  const CallClock::time_point now = CallClock::now();
  if (now < m_nextListening) return;
  m_nextListening = now + kListening;
  const Recording heard = m_voice.heard();
  m_voice.forgetAllButLastSecond();
  constexpr int kLength = kHearingRate * kListening / 1s;
  if (heard.blocks.empty() || std::ssize(heard.sound.samples) < kLength) return;
  std::vector<int16_t> last(heard.sound.samples.end() - kLength, heard.sound.samples.end());
  constexpr double kWindowMean = 0.5;
  for (int i = 0; i < kLength; ++i)
    last[i] *= kWindowMean * (1 - std::cos(2 * std::numbers::pi * i / kLength));
  for (uint32_t uid = 1; uid <= kMostActors; ++uid) {
    if (sounds::Amplitude(last, kTones[uid], kHearingRate) < kWindowMean * kAudible) continue;
    std::lock_guard lock(m_statusLock);
    m_status.lastHeard[uid] = now;
  }
}

// Takes turns, so that no more voices are there at once than the engine mixes.
void Actor::speakInTurn() {
  const auto second = CallClock::now().time_since_epoch() / 1s;
  const bool isFirstHalf = m_options.uid <= kMostVoices;
  const bool speaks = m_options.people <= kMostVoices + 1 || isFirstHalf == (second % 2 == 0);
  speaks ? m_voice.startToSpeak() : m_voice.stopSpeaking();
}

void Actor::noteComplaints() {
  for (const std::string& event : party().events.takeAll()) {
    std::istringstream words(event);
    std::string kind;
    int code = 0;
    words >> kind >> code;
    const bool isComplaint =
        kind == "error" || ((kind.starts_with("rtc.") || kind.starts_with("che.")) && code);
    std::lock_guard lock(m_statusLock);
    const size_t length = std::strlen(m_status.complaints);
    if (isComplaint && length + event.size() + 3 < sizeof m_status.complaints)
      std::sprintf(m_status.complaints + length, "%s%s", length ? ", " : "", event.c_str());
  }
}

ActorStatus Actor::status() {
  std::lock_guard lock(m_statusLock);
  m_status.isCameraOpen = simulated_camera::format(simulated_camera::Camera().id).has_value();
  return m_status;
}

}  // namespace

void beActor(const Options& options) {
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  Actor(options).serve();
}

}  // namespace stories
