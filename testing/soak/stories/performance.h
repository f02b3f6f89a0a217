#pragma once

#include <atomic>
#include <map>
#include <string>
#include <vector>

#include "testing/local_servers/local_servers.h"
#include "testing/soak/guest_process.h"
#include "testing/soak/stories/actor.h"
#include "testing/soak/stories/options.h"

namespace stories {

struct Fault {
  std::string what;
  std::string details = "";
};

// A story, acted by processes of their own: then, once it has settled, everybody should see and hear what
// follows from it.
class Performance {
 public:
  Performance(const Options& options, const Story& story);

  // What is wrong at the end; nothing when all is right.
  std::vector<Fault> run();

  // The story as it was acted.
  const Story& story() const { return m_story; }
  milliseconds timeToSee() const { return m_timeToSee; }
  // What the engines complained about.
  std::string complaints() const;

 private:
  using Actors = std::map<uint32_t, soak::GuestProcess<Step, ActorStatus>>;
  struct Moment {
    CallClock::time_point time = {};
    std::map<uint32_t, ActorStatus> actors = {};
    std::array<int, kMostActors + 1> videoBytes = {};  // that the relay has had of each
  };

  std::vector<Fault> awaitPictures();
  // Gives the engines time: the faults of the last moments, if there still are any.
  std::vector<Fault> awaitRight();
  static double secondsBetween(const Moment& before, const Moment& after);
  Moment look();
  std::vector<Fault> judge(const Moment& before, const Moment& after) const;
  void judgeSight(uint32_t viewer, uint32_t user, const Moment& before, const Moment& after,
                  std::vector<Fault>& faults) const;

  const Options& m_options;
  Story m_story;
  Wishes m_wishes;
  milliseconds m_timeToSee = 0ms;
  std::array<std::atomic<int>, kMostActors + 1> m_videoBytes = {};
  vocta::rtc::testing::LocalServers m_servers;
  Actors m_actors;
};

}  // namespace stories
