/*
 * Keeps the one JSON profile of the process, and reads and changes it under a lock. Access goes
 * through `LockedProfile`, which holds the mutex as long as it lives; as a temporary in
 * `GetProfile()->...` it covers the whole expression. The mutex isn't recursive, so a thread that
 * keeps a `LockedProfile` must not call `get`, `set`, `SetProfile` or `MergeProfile`.
 */
#include "profile/device_profile.h"

#include <algorithm>
#include <iterator>
#include <string_view>
#include <utility>

#include "system_wrappers/logging/trace.h"

namespace vocta::profile {

using VoctaRTC::JsonWrapper;
using VoctaRTC::kTraceChatEngine;
using VoctaRTC::kTraceInfo;
using VoctaRTC::Trace;

namespace {

constexpr const char* kSection = "audioEngine";
constexpr int kLiveBroadcasting = 1;

struct Profile {
  std::string_view model;
  const char* text;
};

// The order of the entries doesn't matter, because `findProfile` takes the longest match.
constexpr Profile g_profiles[] = {
    {"MacBook", R"({"audioEngine":{"magicId":4000,  "hwAPM": true, "AESforSpeaker": false}})"},
    {"Macmini", R"({"audioEngine":{"magicId":4001,  "hwAPM": true, "AESforSpeaker": false}})"},
    {"MacBookPro8", R"({"audioEngine":{"magicId":4002,  "hwAPM": true, "AESforSpeaker": false}})"},
    {"MacBookPro7", R"({"audioEngine":{"magicId":4002,  "hwAPM": true, "AESforSpeaker": false}})"},
    {"MacBookPro6", R"({"audioEngine":{"magicId":4002,  "hwAPM": true, "AESforSpeaker": false}})"},
    {"MacBookPro5", R"({"audioEngine":{"magicId":4002,  "hwAPM": true, "AESforSpeaker": false}})"},
    {"MacBookAir", R"({"audioEngine":{"magicId":4003,  "hwAPM": true, "AESforSpeaker": false}})"},
};

// The profile is never destroyed, since media threads may read it while the process exits.
JsonWrapper& g_profile = *new JsonWrapper;

}  // namespace

// A model matches as a prefix, and the longest wins: `MacBookPro8,1` fits both `MacBook` and
// `MacBookPro8` and gets the latter, while `MacBookPro9,1` falls back to `MacBook`. Null and empty
// names give null without a log entry.
const char* findProfile(const char* device) {
  if (!device || !*device) return nullptr;
  const Profile* best = nullptr;
  for (const Profile& profile : g_profiles) {
    const bool matches = std::string_view(device).starts_with(profile.model);
    if (matches && (!best || profile.model.size() > best->model.size())) best = &profile;
  }
  if (!best) {
    Trace::Add(kTraceInfo, kTraceChatEngine, -1, "found 'NULL' device: '%s'", device);
    return nullptr;
  }
  // `%s` needs a terminator, which `data()` has here because the models are whole string literals.
  Trace::Add(kTraceInfo, kTraceChatEngine, -1, "found '%s' for device '%s'", best->model.data(), device);
  return best->text;
}

std::mutex& LockedProfile::lock() {
  // Initialised at compile time, so it is ready before any dynamic initialiser runs.
  static constinit std::mutex lock;
  return lock;
}

JsonWrapper* LockedProfile::operator->() const { return &g_profile; }

// Built directly in the caller's place, as the lock inside can be neither copied nor moved.
LockedProfile GetProfile() { return {}; }

// The text is parsed before the lock is taken. `release` gives up the tree, which the other
// overload hands to the profile.
int SetProfile(const char* text) { return SetProfile(JsonWrapper(text).release()); }

int SetProfile(cJSON* node) {
  GetProfile()->assign(node);
  return 0;
}

int MergeProfile(const char* text) { return MergeProfile(JsonWrapper(text)); }

int MergeProfile(JsonWrapper&& fragment) {
  GetProfile()->merge(std::move(fragment));
  return 0;
}

// --- Settings

int get(const Setting<int>& setting) {
  return GetProfile()->getObject(kSection).getIntValue(setting.key, setting.absent);
}

bool get(const Setting<bool>& setting) {
  return GetProfile()->getObject(kSection).getBooleanValue(setting.key, setting.absent);
}

double get(const Setting<double>& setting) {
  return GetProfile()->getObject(kSection).getDoubleValue(setting.key, setting.absent);
}

std::string get(const Setting<const char*>& setting) {
  // The returned string is complete before the temporary lets go of the lock.
  return GetProfile()->getObject(kSection).getStringValue(setting.key, setting.absent);
}

void set(const Setting<int>& setting, int value) {
  JsonWrapper fragment;
  // The fragment starts empty, so `true` has the section created. Setting `kCvoId` to 5 merges
  // {"audioEngine":{"cvoID":5}}.
  fragment.getObject(kSection, true).setIntValue(setting.key, value);
  MergeProfile(std::move(fragment));
}

void set(const Setting<bool>& setting, bool value) {
  JsonWrapper fragment;
  fragment.getObject(kSection, true).setBooleanValue(setting.key, value);
  MergeProfile(std::move(fragment));
}

// An empty profile gives false, as the mode is then 0. With only the mode set to 1, the defaults
// give true here but false in `canUseHardwareDecoder`. Each `get` locks anew, so a change may fall
// between two of them.
bool canUseHardwareEncoder() {
  if (get(kApplicationMode) != kLiveBroadcasting) return false;
  Trace::Add(kTraceInfo, kTraceChatEngine, -1, "Device type: %d", get(kMagicId));
  return !get(kFaultHwEncoder) && get(kH264HardwareEncoding);
}

bool canUseHardwareDecoder() {
  return get(kApplicationMode) == kLiveBroadcasting && get(kH264HardwareDecoding);
}

}  // namespace vocta::profile
