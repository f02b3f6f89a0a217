/*
 * Turns steps and whole stories into lines of text, and such lines back into stories. Reading has
 * no parser for a step: it tries steps until one is written exactly like the line, so a changed
 * wording in textOf holds for both directions. While a story is read, a Wishes object follows what
 * the people have done so far, and a step that doesn't fit there is refused. The lines must
 * therefore keep the order of the steps, with a pause on the line before its step.
 */
#include <cstdio>
#include <stdexcept>
#include <utility>

#include "testing/soak/stories/wishes.h"

namespace stories {
namespace {

// readStep searches no further than this, so a step with a greater value could be written but not
// read back.
constexpr int kGreatestValue = 1000;  // of any step
constexpr const char* kCheckLine = "all see and hear what they should";

// readStep also tries values far beyond these tables: such an index gives "?" instead of a read
// past the end.
template <size_t size>
const char* nameIn(const char* const (&names)[size], int index) {
  return index >= 0 && index < static_cast<int>(size) ? names[index] : "?";
}

}  // namespace

// readStep compares these texts letter by letter. Two steps with the same text can't be told
// apart, and the one that is tried first stands for both. A join also names its actor as the user
// id, so the number at the start of the line and that id must agree.
std::string textOf(const Step& step) {
  const std::string value = std::to_string(step.value), user = std::to_string(step.user);
  const bool isOn = step.value != 0;
  const std::string flag = isOn ? "true" : "false";
  const auto parameter = [](const std::string& key, const std::string& json) {
    return "\"" + key + "\": " + json;
  };
  // For user 2 and a value of 1, kMuteVoiceOf becomes "rtc.audio.mute_peer": {"uid": 2, "mute":
  // true}.
  const auto ofUser = [&](const std::string& key, const std::string& member, const std::string& json) {
    return parameter(key, "{\"uid\": " + user + ", \"" + member + "\": " + json + "}");
  };
  switch (step.act) {
    case Act::kSetProfile:
      return "setChannelProfile(" + value + ")";
    case Act::kSetRole:
      return "setClientRole(" + value + ", nullptr)";
    case Act::kSetCodec:
      return parameter("rtc.video.codec", "\"" + std::string(nameIn(kStoryCodecs, step.value)) + "\"");
    case Act::kEnableVideo:
      return isOn ? "enableVideo()" : "disableVideo()";
    case Act::kPreview:
      return isOn ? "startPreview()" : "stopPreview()";
    case Act::kView:
      if (step.user == 0) return isOn ? "setupLocalVideo({view})" : "setupLocalVideo({nullptr})";
      return std::string("setupRemoteVideo({") + (isOn ? "view" : "nullptr") + ", 0, " + user + "})";
    case Act::kJoin:
      return "joinChannel(nullptr, \"" + std::string(nameIn(kRooms, step.value)) + "\", nullptr, " +
             std::to_string(step.actor) + ")";
    case Act::kLeave:
      return "leaveChannel()";
    case Act::kLeaveAndGoOnInside:
      return "leaveChannel(), and up to the next join all is called inside onLeaveChannel";
    case Act::kRegisterSource:
      return isOn ? "registerVideoSource(&source)" : "registerVideoSource(nullptr)";
    case Act::kCapture:
      return parameter("rtc.video.capture", flag);
    case Act::kShareScreen:
      return isOn ? parameter("che.video.start_screen_capture", "0")
                  : parameter("che.video.stop_screen_capture", "true");
    case Act::kResizeScreen:
      return "the screen becomes " + value + " wide";
    case Act::kMuteMyVoice:
      return parameter("rtc.audio.mute_me", flag);
    case Act::kMuteMyVideo:
      return parameter("rtc.video.mute_me", flag);
    case Act::kMuteVoices:
      return parameter("rtc.audio.mute_peers", flag);
    case Act::kMuteVideos:
      return parameter("rtc.video.mute_peers", flag);
    case Act::kMuteVoiceOf:
      return ofUser("rtc.audio.mute_peer", "mute", flag);
    case Act::kMuteVideoOf:
      return ofUser("rtc.video.mute_peer", "mute", flag);
    case Act::kShow:
      return ofUser("che.video.peer.receive", "enabled", flag);
    case Act::kCamera:
      return isOn ? "the camera is plugged in" : "the camera is unplugged";
    case Act::kHeadset:
      return isOn ? "the headset is plugged in" : "the headset is unplugged";
    case Act::kRestartVoice:
      return parameter("che.audio.restart", "true");
    case Act::kSetVideoProfile:
      return "setVideoProfile(" + value + ", false)";
    // A check has no text here: the textOf for a whole story writes kCheckLine for it, without a
    // user.
    default:
      return "";
  }
}

namespace {

// Returns the step whose text this is.
Step readStep(uint32_t actor, const std::string& text) {
  Step step = {.actor = actor};
  // The first match counts, with values and users tried from 0 upwards. So "enableVideo()" gives
  // the value 1, and "leaveChannel()", whose text shows neither value nor user, gives 0 for both.
  for (int act = 0; act < static_cast<int>(Act::kReport); ++act) {
    step.act = static_cast<Act>(act);
    for (step.value = 0; step.value <= kGreatestValue; ++step.value) {
      for (step.user = 0; step.user <= kMostActors; ++step.user) {
        if (textOf(step) == text) return step;
      }
    }
  }
  throw std::runtime_error("no story has this step: " + text);
}

}  // namespace

std::string textOf(const Story& story) {
  std::string text;
  for (const Step& step : story.steps) {
    // A pause of 250 ms before a step becomes the line "after 250 ms" above it, and readStory
    // gives it back to the step that follows.
    if (step.pause > 0ms) text += "after " + std::to_string(step.pause.count()) + " ms\n";
    text += step.act == Act::kCheck ? std::string(kCheckLine) + "\n"
                                    : "user " + std::to_string(step.actor) + ": " + textOf(step) + "\n";
  }
  return text;
}

Story readStory(std::istream& text) {
  Story story;
  Wishes wishes;
  milliseconds pause = 0ms;
  for (std::string line; std::getline(text, line);) {
    if (line.empty() || line[0] == '#') continue;
    int number = 0, length = 0;
    if (std::sscanf(line.c_str(), "after %d ms", &number) == 1) {
      // Held until the next step takes it. Of two pauses in a row the latter counts, and one at
      // the end of the text has no effect.
      pause = milliseconds(number);
    } else if (line == kCheckLine) {
      // A check concerns everybody, so its actor stays 0.
      story.steps.push_back({.act = Act::kCheck, .pause = std::exchange(pause, 0ms)});
    } else if (std::sscanf(line.c_str(), "user %d: %n", &number, &length) == 1 && number >= 1 &&
               number <= kMostActors) {
      // sscanf doesn't count %n in its result. In "user 2: leaveChannel()" the length is 8, where
      // the step's own text begins. Without the colon it stays 0, and readStep then refuses the
      // whole line.
      Step step = readStep(number, line.substr(length));
      // The room isn't free to choose: it follows from the profile and the codec set before. After
      // codec 1 and without the broadcasting profile, a join of "standard call" is right and one
      // of "call" is refused.
      const bool isInOtherRoom = step.act == Act::kJoin && step.value != wishes.roomFor(number);
      if (isInOtherRoom || !wishes.allows(step))
        throw std::runtime_error("nobody would do this here: " + line);
      // Must follow the test above, and must not be left out: the next line is judged by the state
      // that this step leaves.
      wishes.note(step);
      step.pause = std::exchange(pause, 0ms);
      story.steps.push_back(step);
      // The greatest user id, not the number of those who act: if user 3 alone does something,
      // there are still 3 people.
      story.people = std::max(story.people, number);
    } else {
      throw std::runtime_error("no story has this line: " + line);
    }
  }
  return story;
}

}  // namespace stories
