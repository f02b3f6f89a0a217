#pragma once

#include <array>
#include <cstdint>

#include "testing/soak/stories/story.h"

namespace stories {

// A set of what somebody may see of a user. Where the interface leaves something open there are several.
enum Picture : uint32_t { kNothing = 1, kOfCamera = 2, kOfSource = 4, kOfScreen = 8 };
using Pictures = uint32_t;
constexpr Picture kPictures[] = {kOfCamera, kOfSource, kOfScreen};

enum class Answer : uint8_t { kNo, kYes, kEither };

// What the applications have asked for, and so what everybody should see and hear.
class Wishes {
 public:
  // Whether an application that knows the interface would do this now.
  bool allows(const Step& step) const;
  void note(const Step& step);

  // Where the actor belongs after what was set.
  Room roomFor(uint32_t actor) const;
  Room room(uint32_t actor) const { return at(actor).room; }

  // User 0 is the actor's own preview.
  Pictures seen(uint32_t viewer, uint32_t user) const;
  Answer heard(uint32_t listener, uint32_t user) const;
  // What runs of the actor's own, and what of it is sent.
  Pictures captured(uint32_t actor) const { return at(actor).runs; }
  Pictures sent(uint32_t actor) const;

  bool operator==(const Wishes&) const = default;

 private:
  template <class T>
  using OfEachUser = std::array<T, kMostActors + 1>;

  struct Person {
    bool isAudience() const { return isLive && !isBroadcaster; }
    bool operator==(const Person&) const = default;

    Room room = kOutside;
    bool isLive = false;
    bool isBroadcaster = false;
    int codec = 0;

    bool hasVideo = false;
    bool hasPreview = false;
    bool captures = true;
    bool hasCamera = true;
    bool hasSource = false;
    bool isSharing = false;
    Pictures runs = kNothing;
    bool hasLostSource = false;  // what runs has no pictures any more
    bool mayStillStart = false;  // calls answer before the engine has done what they say

    bool hasHeadset = true;
    Answer hasSound = Answer::kYes;
    bool isVoiceMuted = false;
    bool isVideoMuted = false;
    bool mutesVoices = false;
    bool mutesVideos = false;
    OfEachUser<bool> mutesVoiceOf = {};
    OfEachUser<bool> mutesVideoOf = {};
    OfEachUser<bool> hides = {};
    OfEachUser<Answer> views = {};
  };

  const Person& at(uint32_t actor) const { return m_people.at(actor); }
  static bool isWanted(const Person& person);
  static Pictures chosenSource(const Person& person);
  static void start(Person& person, bool mayBeginAnew = false);
  static void sendSourceIfAlone(Person& person);
  static void stop(Person& person);
  static void join(Person& person, Room room);
  static void leave(Person& person);
  static void forgetViews(Person& person, Answer mayLast);
  static void share(Person& person, bool shares);

  OfEachUser<Person> m_people;
};

}  // namespace stories
