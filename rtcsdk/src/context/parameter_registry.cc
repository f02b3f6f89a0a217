#include "context/parameter_registry.h"

#include <strings.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "common/chat_engine_exports.h"
#include "common/errors.h"
#include "common/log.h"
#include "context/event_notifier.h"

namespace vocta::rtc {
namespace {

// How loud the microphone is. A server may tune it, but not open one that the application has at 0.
constexpr const char* kMicrophoneVolumes[] = {"che.audio.input.volume", "che.audio.record.signal.volume"};

}  // namespace

ParameterRegistry::ParameterRegistry(EventNotifier& notifier) : m_notifier(notifier) {}

bool ParameterRegistry::registerHandler(const media::ParameterKey& key, IParameterHandler* handler) {
  if (!handler || key == "" || !m_handlers.try_emplace(key.name, Owner{handler, key}).second) return false;
  deliverKept(*handler, [&key](std::string_view kept) { return key == kept; });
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
      forget("che.video.start_screen_capture");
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

const media::ParameterKey* ParameterRegistry::findKey(const char* key) const {
  if (const auto own = m_handlers.find(key); own != m_handlers.end()) return &own->second.key;
  const media::ParameterKey* const found = m_defaultHandler ? m_defaultHandler->findKey(key) : nullptr;
  return found ? found : findChatEngineParameter(key);
}

bool ParameterRegistry::mayServerSet(const media::ParameterKey& key, const JsonValue& value) const {
  if (!key.serverValue) return false;
  const std::string_view only = m_closedVolumes.contains(key.name) ? "0" : key.serverValue;
  return only.empty() || value.toString() == only;
}

// Nobody reads secrets from a log.
std::string ParameterRegistry::textForLog(const JsonValue& parameters) const {
  JsonValue shown;
  shown.makeObject();
  for (JsonValue member = parameters.firstChild(); member.isValid(); member = member.nextSibling()) {
    const media::ParameterKey* const key = findKey(member.key());
    JsonValue value = member;
    if (!key || key->isSecret) value.setString("***");
    shown.addMember(member.key(), value.release());
  }
  return shown.toString();
}

void ParameterRegistry::setServerParameters(const char* text, bool keepForLater) {
  const JsonValue wanted(text);
  if (!wanted.isObject()) return;
  JsonValue parameters;
  parameters.makeObject();
  for (JsonValue member = wanted.firstChild(); member.isValid(); member = member.nextSibling()) {
    const media::ParameterKey* const key = findKey(member.key());
    if (!key) continue;  // a policy's version, for example
    if (mayServerSet(*key, member)) {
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
  return handler == m_handlers.end() ? nullptr : handler->second.handler;
}

IParameterHandler* ParameterRegistry::prefixHandler(std::string_view key) const {
  const auto handler = std::ranges::find_if(
      m_prefixHandlers, [key](const auto& entry) { return key.starts_with(entry.first); });
  return handler == m_prefixHandlers.end() ? nullptr : handler->second;
}

void ParameterRegistry::forget(const std::string& key) {
  std::erase_if(m_kept, [&key](const Kept& kept) { return kept.key == key; });
}

void ParameterRegistry::keep(std::string key, JsonValue value) {
  forget(key);
  m_kept.push_back({std::move(key), std::move(value)});
}

void ParameterRegistry::deliverKept(IParameterHandler& handler,
                                    const std::function<bool(std::string_view)>& matches) {
  std::vector<Kept> kept = std::exchange(m_kept, {});
  std::erase_if(kept, [&](const Kept& entry) {
    if (!matches(entry.key)) return false;
    const int result = handler.setParameter(entry.key.c_str(), entry.value);
    return result != -kErrorNotCompleted && result != -kErrorNotInitialized;
  });
  // The handler may itself have set parameters that have to wait.
  for (Kept& newer : std::exchange(m_kept, std::move(kept)))
    keep(std::move(newer.key), std::move(newer.value));
}

}  // namespace vocta::rtc
