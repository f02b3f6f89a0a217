// What goes wrong in a call, and when: all of it follows from the seed.
#pragma once

#include <chrono>
#include <cstdint>
#include <string_view>
#include <vector>

namespace soak {

using namespace std::chrono_literals;
using std::chrono::milliseconds;

constexpr int kMaxPeople = 6;

struct Setting {
  std::string_view name;
  int people = kMaxPeople;  // their user ids count from 1
  bool isBroadcast = false;

  // Tactics and the direct path act only then.
  bool isPair() const { return people == 2; }
  // The last third of a broadcast's people begin and end as audience.
  bool isAudience(uint32_t uid) const { return isBroadcast && static_cast<int>(uid) > people - people / 3; }
};

enum Trouble {
  // Troubles of one person.
  kAway,
  kKilled,
  kSilent,
  kVoiceMuted,
  kVideoMuted,
  kVideoOff,
  kOtherViews,
  kScreenShared,
  kCameraUnplugged,
  kHeadsetUnplugged,
  kOtherRole,
  // Troubles of all.
  kLossDown,
  kLossUp,
  kDelay,
  kNarrowLine,
  kRelayDead,
  kTroubleCount
};

std::string_view nameOf(Trouble trouble);

struct Step {
  milliseconds time;
  Trouble trouble;
  bool begins;   // or ends
  uint32_t uid;  // 0 for all
  int amount;    // of a trouble of the network, in the unit that its name tells; 0 when it ends
};

// The steps come in the order of time. Troubles are dealt like cards, so that even a short call has each of
// them; all have ended at `length`. The first user is never sent away or killed.
std::vector<Step> makePlan(const Setting& setting, milliseconds length, uint32_t seed);

}  // namespace soak
