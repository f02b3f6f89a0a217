#pragma once

#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "mediacore/parameter_key.h"
#include "rtc/json_value.h"

namespace vocta::rtc {

class EventNotifier;

// Owns settings. Both operations answer 0; -2 for a bad value; -4 for a key that the handler doesn't know; -5
// when its state forbids the change; or the error of a service it started.
class IParameterHandler {
 public:
  // May also return -20: the registry then keeps the value, and gives it to the handler again when that
  // registers next.
  virtual int setParameter(const char* key, const JsonValue& value) = 0;
  // `arguments` is null when the request has none.
  virtual int getParameter(const char* key, const char* arguments, JsonValue& value) = 0;
  // For a handler without keys of its own in the registry. Null for a key that it can't set.
  virtual const media::ParameterKey* findKey(const char*) const { return nullptr; }

 protected:
  ~IParameterHandler() = default;
};

// Routes each setting to the handler that owns its key. A value whose handler isn't there yet can wait for
// it, so that what is set before the call or the media engine exists still takes effect. On the engine thread
// only.
class ParameterRegistry {
 public:
  explicit ParameterRegistry(EventNotifier& notifier);

  // A key keeps its first handler: false for a second one. The handler gets at once what waits for it. It is
  // not owned and must unregister before it ends.
  bool registerHandler(const media::ParameterKey& key, IParameterHandler* handler);
  bool unregisterHandler(const std::string& key);
  // Registers a handler for all keys that begin with the prefix.
  bool registerPrefixHandler(const std::string& prefix, IParameterHandler* handler);
  bool unregisterPrefixHandler(const std::string& prefix);
  // Gives a prefix handler again what it asked to keep.
  void replay(const std::string& prefix);
  // Drops a value that waits for its handler.
  void forget(const std::string& key);
  // The default handler is asked for keys that have no handler of their own; null removes it.
  void setDefaultHandler(IParameterHandler* handler) { m_defaultHandler = handler; }

  // Applies every member of an object, whatever becomes of the others. With `keepForLater`, a dotted key that
  // nobody knows waits for its handler. Each result is reported to the application, unless `silent`.
  void setParameters(const char* text, bool keepForLater, bool silent);
  void setParameters(const JsonValue& parameters, bool keepForLater, bool silent);
  // What a media server or a policy wants to have set: only what the parameters' declarations allow.
  void setServerParameters(const char* text, bool keepForLater = false);
  // As the parameter is declared, or null for one that can't be set.
  const media::ParameterKey* findKey(const char* key) const;

  // Asks for an array of "key" or "key:arguments" and answers an object of what was found. Anything but an
  // array leaves `values` alone.
  void getParameters(const char* text, JsonValue& values);

 private:
  struct Owner {
    IParameterHandler* handler;
    media::ParameterKey key;
  };

  struct Kept {
    std::string key;
    JsonValue value;
  };

  bool mayServerSet(const media::ParameterKey& key, const JsonValue& value) const;
  std::string textForLog(const JsonValue& parameters) const;
  void apply(const JsonValue& parameters, bool keepForLater, bool silent);
  int setParameter(const char* key, const JsonValue& value);
  IParameterHandler* exactHandler(const std::string& key) const;
  IParameterHandler* prefixHandler(std::string_view key) const;
  void keep(std::string key, JsonValue value);
  // The handler gets what `matches`. What it can't take yet is kept, but not what it refuses: that would take
  // effect in a later call, unasked.
  void deliverKept(IParameterHandler& handler, const std::function<bool(std::string_view)>& matches);

  EventNotifier& m_notifier;
  std::unordered_map<std::string, Owner> m_handlers;
  std::unordered_map<std::string, IParameterHandler*> m_prefixHandlers;
  IParameterHandler* m_defaultHandler = nullptr;
  std::vector<Kept> m_kept;  // in the order in which they were set
  // Those of the microphone's volumes that the application has set to 0.
  std::set<std::string> m_closedVolumes;
};

}  // namespace vocta::rtc
