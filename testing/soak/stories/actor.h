#pragma once

#include <array>

#include "rtc/rtc_engine_ex.h"
#include "testing/instruments/voice_judge.h"
#include "testing/soak/stories/options.h"
#include "testing/soak/stories/wishes.h"

namespace stories {

// What an actor has noticed since its process began.
struct ActorStatus {
  template <class T>
  using OfEachUser = std::array<T, kMostActors + 1>;

  using OfEachKind = std::array<int, std::size(kPictures)>;

  OfEachKind taken = {};                                // of the actor's own pictures
  OfEachUser<OfEachKind> pictures = {};                 // that were seen, each once; of user 0 in the preview
  OfEachUser<vocta::rtc::VideoProfileInfo> sizes = {};  // of the last ones; width and height alone
  OfEachUser<CallClock::time_point> lastHeard = {};
  vocta::rtc::VideoProfileInfo profile;  // that the actor has chosen
  vocta::rtc::VideoProfileInfo screen;   // how the actor's screen is to be seen; width and height alone
  bool isCameraOpen = false;
  char complaints[400] = "";  // of the engine
};

// The life of an actor's process: an application that does step by step as it is told.
void beActor(const Options& options);

}  // namespace stories
