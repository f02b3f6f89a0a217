#include "context/parameter_registry.h"

#include <strings.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "common/errors.h"
#include "common/log.h"
#include "context/event_notifier.h"

namespace vocta::rtc {
namespace {

constexpr const char* kSecretKeys[] = {
    "rtc.client_role",
    "rtc.encryption.master_key",
    "rtc.renew_channel_key",
    "rtc.api.start_recording_service",
    "rtc.api.stop_recording_service",
};

// These name files or URLs, show the screen, open or choose a device, end what has taken its place, or touch
// a key.
constexpr const char* kApplicationOnlyKeys[] = {
    "rtc.encryption.master_key",
    "rtc.encryption.mode",
    "rtc.renew_channel_key",
    "rtc.channel_profile",
    "che.engine_mode",
    "che.profile",
    "che.audio.test.start_recording_device",
    "che.video.stop_screen_capture",
    "rtc.log_file",
    "che.audio.start_recording",
    "che.audio.start_nearend_recording",
    "che.audio.start_farend_recording",
    "che.audio.start_debug_recording",
    "che.audio.start_record_intro",
    "che.audio.start_playout_intro",
    "che.audio.start_file_as_playout",
    "che.audio.pause_file_as_playout",
    "che.audio.stop_file_as_playout",
    "che.audio.start_file_as_record",
    "che.audio.set_capture_raw_audio_format",
    "che.audio.set_playback_device",
    "che.audio.set_recording_device",
    "che.audio.test.start_playback_device",
    "che.video.local.camera_id",
    "che.video.local.camera_index",
    "che.video.start_video_file",
    "che.video.stopVideoFile",
    "che.video.server_mode",
    "che.video.start_screen_capture",
    "che.video.set_screen_capture_window",
    "che.video.window_share.window_id",
    "rtc.api.start_recording_service",
    "rtc.api.stop_recording_service",
    "rtc.api.video.start_play_stream",
};

// What lets the microphone, the camera and the preview through, each with the one value that a server may
// give it: off.
constexpr std::pair<const char*, const char*> kOffValues[] = {
    {"rtc.audio.mute_me", "true"},
    {"che.audio.mute_me", "true"},
    {"che.disable.audio", "true"},
    {"che.audio.external_device", "true"},
    {"rtc.video.mute_me", "true"},
    {"rtc.video.enabled", "false"},
    {"rtc.video.capture", "false"},
    {"rtc.video.preview", "false"},
    {"che.video.local.capture", "false"},
    {"che.video.local.send", "false"},
    {"che.video.local.render", "false"},
    {"rtc.client_role", R"([2,""])"},
    {"che.audio.set_file_as_playout_replace", "true"},
};

// How loud the microphone is. A server may tune it, but not open one that the application has at 0.
constexpr const char* kMicrophoneVolumes[] = {"che.audio.input.volume", "che.audio.record.signal.volume"};

bool mayServerSet(const JsonValue& member, const std::set<const char*>& closedVolumes) {
  const auto isNamed = [&](const char* key) { return strcasecmp(key, member.key()) == 0; };
  if (std::ranges::any_of(closedVolumes, isNamed)) return member.toString() == "0";
  const auto off = std::ranges::find_if(kOffValues, [&](const auto& row) { return isNamed(row.first); });
  if (off != std::end(kOffValues)) return member.toString() == off->second;
  return std::ranges::none_of(kApplicationOnlyKeys, isNamed);
}

bool isSecret(const char* key) {
  return std::ranges::any_of(kSecretKeys, [key](const char* secret) { return strcasecmp(key, secret) == 0; });
}

// Nobody reads secrets from a log.
std::string textForLog(const JsonValue& parameters) {
  JsonValue shown;
  shown.makeObject();
  for (JsonValue member = parameters.firstChild(); member.isValid(); member = member.nextSibling()) {
    JsonValue value = member;
    if (isSecret(member.key())) value.setString("***");
    shown.addMember(member.key(), value.release());
  }
  return shown.toString();
}

}  // namespace

ParameterRegistry::ParameterRegistry(EventNotifier& notifier) : m_notifier(notifier) {}

bool ParameterRegistry::registerHandler(const std::string& key, IParameterHandler* handler) {
  if (!handler || key.empty() || !m_handlers.try_emplace(key, handler).second) return false;
  deliverKept(*handler, [&key](std::string_view kept) { return kept == key; });
  return true;
}

bool ParameterRegistry::unregisterHandler(const std::string& key) { return m_handlers.erase(key) > 0; }

bool ParameterRegistry::registerPrefixHandler(const std::string& prefix, IParameterHandler* handler) {
  if (!handler || prefix.empty() || !m_prefixHandlers.try_emplace(prefix, handler).second) return false;
  replay(prefix);
  return true;
}

bool ParameterRegistry::unregisterPrefixHandler(const std::string& prefix) {
  return m_prefixHandlers.erase(prefix) > 0;
}

void ParameterRegistry::replay(const std::string& prefix) {
  const auto handler = m_prefixHandlers.find(prefix);
  if (handler == m_prefixHandlers.end()) return;
  deliverKept(*handler->second, [&prefix](std::string_view kept) { return kept.starts_with(prefix); });
}

void ParameterRegistry::setParameters(const char* text, bool keepForLater, bool silent) {
  setParameters(JsonValue(text), keepForLater, silent);
}

void ParameterRegistry::setParameters(const JsonValue& parameters, bool keepForLater, bool silent) {
  if (!parameters.isObject()) return;
  for (JsonValue member = parameters.firstChild(); member.isValid(); member = member.nextSibling()) {
    for (const char* volume : kMicrophoneVolumes) {
      if (strcasecmp(volume, member.key()) != 0) continue;
      if (member.asInt(1) == 0) {
        m_closedVolumes.insert(volume);
      } else {
        m_closedVolumes.erase(volume);
      }
    }
  }
  apply(parameters, keepForLater, silent);
}

void ParameterRegistry::apply(const JsonValue& parameters, bool keepForLater, bool silent) {
  const EventNotifier::SilentScope scope(m_notifier, silent);
  if (!silent) log(kLogInfo, "[rp] %s", textForLog(parameters).c_str());

  for (JsonValue member = parameters.firstChild(); member.isValid(); member = member.nextSibling()) {
    const char* key = member.key();
    if (std::string_view(key) == "che.video.stop_screen_capture") {
      // It also ends a share that waits for video.
      std::erase_if(m_kept, [](const Kept& kept) { return kept.key == "che.video.start_screen_capture"; });
    }
    const int result = setParameter(key, member);
    const bool kept =
        result == -kErrorNotCompleted || (result == -kErrorNotSupported && keepForLater && *key);
    if (!kept) {
      m_notifier.onApiCallExecuted(key, result);
    } else if (std::strchr(key, '.')) {
      keep(key, member);
    }
  }
}

void ParameterRegistry::setServerParameters(const char* text, bool keepForLater) {
  const JsonValue wanted(text);
  if (!wanted.isObject()) return;
  JsonValue parameters;
  parameters.makeObject();
  for (JsonValue member = wanted.firstChild(); member.isValid(); member = member.nextSibling()) {
    if (mayServerSet(member, m_closedVolumes)) {
      parameters.addMember(member.key(), member.duplicateNode());
    } else {
      log(kLogWarning, "[rp] a server may not set %s", member.key());
    }
  }
  apply(parameters, keepForLater, true);
}

int ParameterRegistry::setParameter(const char* key, const JsonValue& value) {
  if (!*key) return -kErrorNotSupported;
  for (IParameterHandler* handler : {exactHandler(key), m_defaultHandler, prefixHandler(key)}) {
    const int result = handler ? handler->setParameter(key, value) : -kErrorNotSupported;
    if (result != -kErrorNotSupported) return result;
  }
  return -kErrorNotSupported;
}

void ParameterRegistry::getParameters(const char* text, JsonValue& values) {
  const JsonValue keys(text);
  if (!keys.isArray()) return;

  values.makeObject();
  for (JsonValue element = keys.firstChild(); element.isValid(); element = element.nextSibling()) {
    const std::string_view request = element.asString("");
    const size_t colon = request.find(':');
    const std::string key(request.substr(0, colon));
    const char* arguments = colon < request.size() - 1 ? request.data() + colon + 1 : nullptr;
    if (key.empty()) continue;

    IParameterHandler* handler = exactHandler(key);
    if (!handler) handler = prefixHandler(key);
    if (!handler) handler = m_defaultHandler;
    JsonValue value;
    if (handler && handler->getParameter(key.c_str(), arguments, value) == 0) {
      values.addMember(key.c_str(), value.release());
    }
  }
}

IParameterHandler* ParameterRegistry::exactHandler(const std::string& key) const {
  const auto handler = m_handlers.find(key);
  return handler == m_handlers.end() ? nullptr : handler->second;
}

IParameterHandler* ParameterRegistry::prefixHandler(std::string_view key) const {
  const auto handler = std::ranges::find_if(
      m_prefixHandlers, [key](const auto& entry) { return key.starts_with(entry.first); });
  return handler == m_prefixHandlers.end() ? nullptr : handler->second;
}

void ParameterRegistry::keep(std::string key, JsonValue value) {
  const auto kept = std::ranges::find(m_kept, key, &Kept::key);
  if (kept == m_kept.end()) {
    m_kept.push_back({std::move(key), std::move(value)});
  } else {
    kept->value = std::move(value);
  }
}

void ParameterRegistry::deliverKept(IParameterHandler& handler,
                                    const std::function<bool(std::string_view)>& matches) {
  std::vector<Kept> kept = std::exchange(m_kept, {});
  std::erase_if(kept, [&](const Kept& entry) {
    return matches(entry.key) && handler.setParameter(entry.key.c_str(), entry.value) == 0;
  });
  // The handler may itself have set parameters that have to wait.
  for (Kept& newer : std::exchange(m_kept, std::move(kept)))
    keep(std::move(newer.key), std::move(newer.value));
}

}  // namespace vocta::rtc
