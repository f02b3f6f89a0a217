/*
 * Acts a story with one process for each person and compares what they report with what should
 * follow from the steps. The constructor drops the steps that Wishes doesn't allow and has the
 * relay's video counted. run() notes each step in m_wishes as it sends it to its actor, so the
 * expectations keep up with the story. look() takes a snapshot of all actors and counters, and
 * judge() turns the difference between two snapshots into faults.
 */
#include "testing/soak/stories/performance.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <thread>

#include "testing/local_servers/server_thread.h"

namespace stories {
namespace {

using namespace vocta::rtc;
using testing::readMessage;

// Rates are measured over this long, so a picture that comes less often than every 3 s may count
// as not seen at all.
constexpr milliseconds kWindow = 3s;
constexpr milliseconds kTimeToSee = 2s;
constexpr milliseconds kTimeToSeeInBroadcast = 3s;  // who listens there gets all a second late
constexpr milliseconds kTimeToSettle = 12s;
constexpr milliseconds kPatience = 90s;
constexpr double kScreenRate = 10;  // at which the engine looks at it
// The share of the pictures taken that has to be seen.
constexpr double kEnough = 0.8;
constexpr double kEnoughOnBusyMachine = 0.4;
// With a profile of 400 kbit/s, a fault begins above 800.
constexpr double kMostOfBitrate = 2;

std::string nameOf(uint32_t uid) { return "user " + std::to_string(uid); }

// The names share their index with kPictures and have to keep its order. Several bits are joined,
// as in "camera or screen".
std::string kindOf(Pictures pictures) {
  constexpr const char* kNames[] = {"camera", "own source", "screen"};
  std::string text;
  for (size_t i = 0; i < std::size(kPictures); ++i) {
    if (pictures & kPictures[i]) text += (text.empty() ? "" : " or ") + std::string(kNames[i]);
  }
  return text;
}

std::string inTenths(double value) {
  char text[20];
  std::snprintf(text, sizeof text, "%.1f", value);
  return text;
}

// An application wouldn't take the others.
std::vector<Step> possibleSteps(const std::vector<Step>& steps) {
  std::vector<Step> possible;
  Wishes wishes;
  for (Step step : steps) {
    // A dropped step isn't noted, so the steps after it are judged as if it had never been in the
    // story.
    if (!wishes.allows(step)) continue;
    // The room follows from the steps before the join, so the actor is told it and needn't work it
    // out.
    if (step.act == Act::kJoin) step.value = wishes.roomFor(step.actor);
    wishes.note(step);
    possible.push_back(step);
  }
  for (auto step = possible.begin(); step != possible.end(); ++step) {
    const auto isHisJoin = [&](const Step& later) {
      return later.act == Act::kJoin && later.actor == step->actor;
    };
    // Going on inside the callback needs a join to go on to. Without a later one by the same
    // person, a plain leave takes its place.
    if (step->act == Act::kLeaveAndGoOnInside && std::none_of(step, possible.end(), isHisJoin))
      step->act = Act::kLeave;
  }
  return possible;
}

}  // namespace

Performance::Performance(const Options& options, const Story& story)
    : m_options(options), m_story{story.name, story.people, possibleSteps(story.steps)} {
  // The counters are atomic because datagrams may arrive on another thread than the one that reads
  // them. They are declared before m_servers, and so outlive it.
  m_servers.watchRelay([this](std::span<const uint8_t> datagram, int) {
    Unpacker unpacker(datagram);
    uint16_t service = 0, uri = 0;
    if (!unpacker.checkHeader(service, uri) || uri != VosVideoPacket::kMessageUri) return;
    const auto packet = readMessage<VosVideoPacket>(unpacker);
    // The uid comes from the datagram and is used as an index, so it has to be checked first.
    if (packet && packet->uid <= kMostActors) m_videoBytes[packet->uid] += static_cast<int>(datagram.size());
  });
}

std::vector<Fault> Performance::run() {
  std::vector<Fault> faults;
  try {
    for (int uid = 1; uid <= m_story.people; ++uid) {
      // The actors inherit the arguments of this process, such as --lenient and --logs; what
      // belongs to the story is added behind them.
      std::vector<std::string> arguments = m_options.arguments;
      arguments.insert(arguments.end(), {"--name", m_story.name, "--people", std::to_string(m_story.people),
                                         "--directory", std::to_string(m_servers.directoryPort())});
      m_actors.try_emplace(uid, uid, arguments);
    }
    // A bare step fetches a status, as in look(). Here the answers are dropped: each actor has
    // replied once before the first pause begins.
    for (auto& [uid, actor] : m_actors) actor.ask({uid});
    for (auto step = m_story.steps.begin(); step != m_story.steps.end(); ++step) {
      std::this_thread::sleep_for(step->pause);
      m_wishes.note(*step);
      if (step->act != Act::kCheck) {
        m_actors.at(step->actor).ask(*step);
      } else if (faults = awaitRight(); !faults.empty()) {
        // story() then ends with the check that failed.
        m_story.steps.erase(step + 1, m_story.steps.end());  // nobody has acted them
        return faults;
      }
    }
    // This has to come before awaitRight(), which sleeps for whole windows and would spoil the
    // measured time.
    const std::vector<Fault> late = awaitPictures();
    faults = awaitRight();
    // Lateness counts only if nothing else is wrong, and not on a busy machine.
    if (faults.empty() && !m_options.isLenient) faults = late;
    for (auto& [uid, actor] : m_actors) actor.dismiss({uid, Act::kRelease});
  } catch (const std::runtime_error& error) {
    // An exception becomes a fault like the others, beside those already found.
    faults.push_back({error.what()});
  }
  return faults;
}

// Waits until each has seen a new picture of everybody that is to be seen there. Answers who was late.
std::vector<Fault> Performance::awaitPictures() {
  const Moment before = look();
  std::vector<std::pair<uint32_t, uint32_t>> unseen;  // viewers and users
  for (const auto& [viewer, actor] : m_actors) {
    for (const auto& [user, other] : m_actors) {
      // Where seeing nothing is acceptable, there is no picture to wait for.
      if (!(m_wishes.seen(viewer, user) & kNothing)) unseen.emplace_back(viewer, user);
    }
  }
  std::vector<Fault> late;
  while (!unseen.empty() && m_timeToSee < kTimeToSettle) {
    std::this_thread::sleep_for(20ms);
    const Moment now = look();
    // This is both the clock of the loop and the result of timeToSee(): the moment when the last
    // pair was done, or about 12 s if some never were. Those add no fault here; awaitRight()
    // judges them.
    m_timeToSee = std::chrono::duration_cast<milliseconds>(now.time - before.time);
    std::erase_if(unseen, [&](const auto& pair) {
      const auto& [viewer, user] = pair;
      // The counts of all kinds are compared at once, so a new picture of any kind will do. A
      // first picture after 2.4 s is late in a call, where the limit is 2 s, but not in a
      // broadcast with its 3 s.
      if (now.actors.at(viewer).pictures[user] == before.actors.at(viewer).pictures[user]) return false;
      const bool isLive = m_wishes.room(viewer) == kBroadcastRoom;
      if (m_timeToSee > (isLive ? kTimeToSeeInBroadcast : kTimeToSee))
        late.push_back({nameOf(viewer) + " sees " + nameOf(user) + " late",
                        "after " + inTenths(m_timeToSee / 1.0s) + " s"});
      return true;
    });
  }
  return late;
}

// Judges one window after another and returns at the first without faults. Faults of earlier
// windows are forgotten, since engines may still have been adapting. With the limit of 12 s,
// windows end at about 3, 6, 9 and 12 s, and the faults of the last are returned. At least one
// window is judged.
std::vector<Fault> Performance::awaitRight() {
  const CallClock::time_point end = CallClock::now() + (m_options.isLenient ? kPatience : kTimeToSettle);
  for (;;) {
    const Moment before = look();
    std::this_thread::sleep_for(kWindow);
    std::vector<Fault> faults = judge(before, look());
    if (faults.empty() || CallClock::now() > end) return faults;
  }
}

double Performance::secondsBetween(const Moment& before, const Moment& after) {
  return std::chrono::duration<double>(after.time - before.time).count();
}

Performance::Moment Performance::look() {
  // The time is taken before the actors are asked, one after another, so their answers are all a
  // little younger than it.
  Moment now = {.time = CallClock::now()};
  for (auto& [uid, actor] : m_actors) now.actors[uid] = actor.ask({uid});
  std::ranges::copy(m_videoBytes, now.videoBytes.begin());
  return now;
}

std::vector<Fault> Performance::judge(const Moment& before, const Moment& after) const {
  std::vector<Fault> faults;
  const auto expect = [&](bool isRight, const std::string& what) {
    if (!isRight) faults.push_back({what});
  };
  for (const auto& [uid, status] : after.actors) {
    const std::string name = nameOf(uid);
    // User 0 stands for the viewer's own preview.
    judgeSight(uid, 0, before, after, faults);
    for (const auto& [other, theirs] : after.actors) {
      if (other == uid) continue;
      judgeSight(uid, other, before, after, faults);
      const Answer wanted = m_wishes.heard(uid, other);
      // Hearing somebody once within the window is enough.
      const bool isHeard = status.lastHeard[other] > before.time;
      expect(wanted != Answer::kYes || isHeard, name + " doesn't hear " + nameOf(other));
      expect(wanted != Answer::kNo || !isHeard, name + " hears " + nameOf(other) + ", but shouldn't");
    }
    // 150000 bytes in 3 s are 400 kbit/s.
    const double kbps =
        (after.videoBytes[uid] - before.videoBytes[uid]) * 8 / 1000.0 / secondsBetween(before, after);
    expect(kbps == 0 || m_wishes.sent(uid) != kNothing, name + " sends video, but shouldn't");
    // A shared screen has a bitrate of its own.
    if (!(m_wishes.sent(uid) & kOfScreen) && kbps > kMostOfBitrate * status.profile.bitrate) {
      faults.push_back({name + " sends too much", std::to_string(static_cast<int>(kbps)) + " kbit/s, and " +
                                                      std::to_string(status.profile.bitrate) +
                                                      " were asked for"});
    }
    // Only an open camera can be wrong here; one that stays closed shows up as missing pictures.
    expect(!status.isCameraOpen || m_wishes.captured(uid) & kOfCamera,
           name + "'s camera is open, but shouldn't be");
  }
  return faults;
}

// Adds up the rates of the kinds that may be seen and reports each kind that may not. The sum is
// then held against the rate at which the owner takes pictures, and the size against the one the
// owner chose.
void Performance::judgeSight(uint32_t viewer, uint32_t user, const Moment& before, const Moment& after,
                             std::vector<Fault>& faults) const {
  const double seconds = secondsBetween(before, after);
  const uint32_t owner = user ? user : viewer;
  const Pictures wanted = m_wishes.seen(viewer, user);
  const std::string who = nameOf(viewer) + " sees " + (user ? nameOf(user) + "'s " : "his own ");
  double seen = 0, taken = 0;
  for (size_t i = 0; i < std::size(kPictures); ++i) {
    const double rate =
        (after.actors.at(viewer).pictures[user][i] - before.actors.at(viewer).pictures[user][i]) / seconds;
    if (wanted & kPictures[i]) {
      seen += rate;
      const double rateTaken = (after.actors.at(owner).taken[i] - before.actors.at(owner).taken[i]) / seconds;
      // Where either may be seen, the other isn't missed.
      if (rate == 0 && wanted != kPictures[i]) continue;
      // The fastest kind sets the measure. A screen drawn 30 times a second counts as 10, so 8
      // seen pictures a second are enough.
      taken = std::max(taken, kPictures[i] == kOfScreen ? std::min(rateTaken, kScreenRate) : rateTaken);
    } else if (rate > 0) {
      faults.push_back({who + kindOf(kPictures[i]) + ", but shouldn't", inTenths(rate) + " times a second"});
    }
  }
  const double enough = m_options.isLenient ? kEnoughOnBusyMachine : kEnough;
  // Seeing nothing is a fault even when the owner took no pictures. Otherwise 15 taken a second
  // ask for 12, or for 6 on a busy machine.
  if (!(wanted & kNothing) && (seen == 0 || seen < enough * taken)) {
    faults.push_back({who + kindOf(wanted) + (seen > 0 ? " too seldom" : " not at all"),
                      inTenths(seen) + " times a second, and " + inTenths(taken) + " pictures are taken"});
  }
  const ActorStatus& theirs = after.actors.at(owner);
  const VideoProfileInfo &size = after.actors.at(viewer).sizes[user],
                         &chosen = wanted == kOfScreen ? theirs.screen : theirs.profile;
  // With two kinds allowed, it isn't known whose size to expect, and without a picture in this
  // window the size may be an old one. kNothing is excluded by name because it is a bit of the
  // mask too.
  const bool isSized = user && wanted != kNothing && std::has_single_bit(wanted) && seen > 0;
  if (isSized && (size.width != chosen.width || size.height != chosen.height)) {
    faults.push_back({who + kindOf(wanted) + " in the wrong size",
                      std::to_string(size.width) + " x " + std::to_string(size.height) + " in place of " +
                          std::to_string(chosen.width) + " x " + std::to_string(chosen.height)});
  }
}

// Reads the status each process object holds and asks the actors nothing. Every line starts with
// "#".
std::string Performance::complaints() const {
  std::string text;
  for (const auto& [uid, actor] : m_actors) {
    if (*actor.status().complaints)
      text += "# " + nameOf(uid) + " was told: " + actor.status().complaints + "\n";
  }
  return text;
}

}  // namespace stories
