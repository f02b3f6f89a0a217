// What the applications of a few people do, in any order that the interface allows: all of it follows from
// the seed.
#pragma once

#include <chrono>
#include <cstdint>
#include <istream>
#include <string>
#include <vector>

namespace stories {

using namespace std::chrono_literals;
using std::chrono::milliseconds;

constexpr int kMostActors = 5;

// Each is one call of the interface, or something that happens to a device. `value` is 1 for on and 0 for off
// unless told otherwise, and `user` is the one whom it concerns.
enum class Act : int32_t {
  kSetProfile,  // a ChannelProfile
  kSetRole,     // a ClientRole
  kSetCodec,    // an index of kStoryCodecs
  kEnableVideo,
  kPreview,
  kView,  // of a user, 0 for the local one
  kJoin,  // an index of kRooms
  kLeave,
  kLeaveAndGoOnInside,  // what follows, up to the join, is called inside onLeaveChannel
  kRegisterSource,
  kCapture,
  kShareScreen,
  kResizeScreen,  // its new width
  kMuteMyVoice,
  kMuteMyVideo,
  kMuteVoices,
  kMuteVideos,
  kMuteVoiceOf,
  kMuteVideoOf,
  kShow,     // or hide a user
  kCamera,   // plugged in, or unplugged
  kHeadset,  // likewise
  kRestartVoice,
  kSetVideoProfile,  // its number
  kCheck,            // of everybody, in the midst of the story
  // What the program asks of an actor besides.
  kReport,
  kRelease,
};

constexpr const char* kStoryCodecs[] = {"", "h264", "vp8"};

// All members of a room agree about the profile and the video transport.
enum Room : int32_t { kOutside, kCallRoom, kStandardCallRoom, kBroadcastRoom };
constexpr const char* kRooms[] = {"", "call", "standard call", "broadcast"};

struct Step {
  uint32_t actor = 0;
  Act act = Act::kReport;
  int32_t value = 1;
  uint32_t user = 0;
  milliseconds pause = 0ms;  // before it
};

struct Story {
  std::string name;
  int people = 0;  // their user ids count from 1
  std::vector<Step> steps;
};

Story makeStory(uint32_t seed);

// The step as one would type it.
std::string textOf(const Step& step);
// A line for each step, and one for each pause. It can be read again: lines that begin with "#" don't count.
std::string textOf(const Story& story);
// Throws std::runtime_error for a line that isn't understood, and for a step that no application would take
// then.
Story readStory(std::istream& text);

}  // namespace stories
