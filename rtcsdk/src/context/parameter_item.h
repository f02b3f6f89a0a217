#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <string>
#include <type_traits>
#include <unordered_map>
#include <utility>
#include <vector>

#include "common/errors.h"
#include "context/parameter_registry.h"
#include "mediacore/parameter_key.h"

// The kinds of typed settings. Each setting owns one value and answers for one key of the registry, from
// which it also takes the value that waited for it.
//
// Settings change on the engine thread alone. Other threads may read numbers, flags and `empty()`.
namespace vocta::rtc {

using media::forServers;
using media::notSecret;
using media::ParameterKey;
using media::secret;

struct VideoProfileChoice {
  int32_t profile;
  bool swapWidthAndHeight;
};

struct ClientRoleChoice {
  int32_t role;
  std::string permissionKey;
};

// Whether one remote user's sound or pictures are wanted.
struct PeerMute {
  uint32_t uid;  // never 0
  bool isMuted;
};

// Reads a value from JSON. False when it has the wrong type or shape; `value` then stays as it is.
bool readJson(const JsonValue& json, bool& value);
bool readJson(const JsonValue& json, int32_t& value);
bool readJson(const JsonValue& json, uint16_t& value);  // keeps the low 16 bits
bool readJson(const JsonValue& json, std::string& value);
bool readJson(const JsonValue& json, std::vector<std::string>& value);  // appends, and never clears
bool readJson(const JsonValue& json, JsonValue& value);
bool readJson(const JsonValue& json, VideoProfileChoice& value);
bool readJson(const JsonValue& json, ClientRoleChoice& value);
bool readJson(const JsonValue& json, PeerMute& value);

JsonValue toJson(bool value);
JsonValue toJson(int32_t value);
JsonValue toJson(const std::string& value);
JsonValue toJson(const std::vector<std::string>& value);
JsonValue toJson(const JsonValue& value);
JsonValue toJson(const VideoProfileChoice& value);
JsonValue toJson(const ClientRoleChoice& value);

// Holds a key of the registry. From its construction on the handler is called, so it is the handler's last
// member.
class KeyRegistration {
 public:
  KeyRegistration(ParameterRegistry& registry, const ParameterKey& key, IParameterHandler* handler)
      : m_registry(registry), m_key(key.name), m_registered(registry.registerHandler(key, handler)) {}
  KeyRegistration(const KeyRegistration&) = delete;
  KeyRegistration& operator=(const KeyRegistration&) = delete;
  ~KeyRegistration() {
    if (m_registered) m_registry.unregisterHandler(m_key);
  }

 private:
  ParameterRegistry& m_registry;
  const char* const m_key;
  const bool m_registered;
};

template <class T>
class ParameterValue {
 public:
  explicit ParameterValue(T value) : m_value(std::move(value)) {}

  // Numbers come as they are, anything else by reference.
  decltype(auto) operator()() const {
    if constexpr (std::is_arithmetic_v<T>) {
      return m_value.load(std::memory_order_relaxed);
    } else {
      return static_cast<const T&>(m_value);
    }
  }
  // Changes the value without asking or telling anybody.
  void set(T value) { m_value = std::move(value); }

 private:
  std::conditional_t<std::is_arithmetic_v<T>, std::atomic<T>, T> m_value;
};

template <>
class ParameterValue<std::string> {
 public:
  explicit ParameterValue(std::string value) { set(std::move(value)); }

  const std::string& operator()() const { return m_value; }
  bool empty() const { return m_empty; }
  void set(std::string value) {
    m_value = std::move(value);
    m_empty = m_value.empty();
  }

 private:
  std::string m_value;
  std::atomic<bool> m_empty{true};
};

// Holds a value. Subclasses add a check or a listener.
template <class T>
class StoredParameter : public IParameterHandler, public ParameterValue<T> {
 public:
  StoredParameter(ParameterRegistry& registry, const ParameterKey& key, T initial)
      : ParameterValue<T>(std::move(initial)), m_registration(registry, key, this) {}

  int setParameter(const char*, const JsonValue& json) final {
    T value = (*this)();
    if (!readJson(json, value)) return -kErrorInvalidArgument;
    if (const int error = accept(value)) return error;
    this->set(std::move(value));
    changed();
    return 0;
  }
  int getParameter(const char*, const char*, JsonValue& json) final {
    json = toJson((*this)());
    return 0;
  }

 private:
  // Called before a new value is stored, which it may rewrite, or refuse with an error.
  virtual int accept(T&) { return 0; }
  virtual void changed() {}

  KeyRegistration m_registration;
};

// Tells its listener after each change that comes through the registry, also when the value is the old one.
template <class T>
class ObservableParameter : public StoredParameter<T> {
 public:
  using StoredParameter<T>::StoredParameter;

  // Replaces the listener; null removes it.
  void setListener(std::function<void(const T&)> listener) { m_listener = std::move(listener); }

 private:
  void changed() override {
    if (m_listener) m_listener((*this)());
  }

  std::function<void(const T&)> m_listener;
};

// Asks its checker before each change that comes through the registry. The checker may rewrite the new value,
// or refuse it with an error.
template <class T>
class CheckedParameter : public StoredParameter<T> {
 public:
  using StoredParameter<T>::StoredParameter;

  // Replaces the checker; null removes it.
  void setChecker(std::function<int(T&)> checker) { m_checker = std::move(checker); }

 private:
  int accept(T& value) override { return m_checker ? m_checker(value) : 0; }

  std::function<int(T&)> m_checker;
};

// Holds nothing: hands each value to its listener, and can't be read.
template <class T>
class ActionParameter : public IParameterHandler {
 public:
  ActionParameter(ParameterRegistry& registry, const ParameterKey& key)
      : m_registration(registry, key, this) {}

  // Replaces the listener; null removes it.
  void setListener(std::function<void(const T&)> listener) { m_listener = std::move(listener); }

  int setParameter(const char*, const JsonValue& json) override {
    T value;
    if (!readJson(json, value)) return -kErrorInvalidArgument;
    if (!m_listener) return unheard(value);
    m_listener(value);
    return 0;
  }
  int getParameter(const char*, const char*, JsonValue&) override { return -kErrorNotSupported; }

 private:
  // Returns the result of a value to which nobody listens.
  virtual int unheard(const T&) { return -kErrorNotReady; }

  std::function<void(const T&)> m_listener;
  KeyRegistration m_registration;
};

// Its listener lives as long as a call. What is said before one holds for it.
class PeerMuteParameter : public ActionParameter<PeerMute> {
 public:
  using ActionParameter::ActionParameter;

  void setListener(std::function<void(const PeerMute&)> listener) {
    if (listener) {
      for (const auto& [uid, isMuted] : std::exchange(m_waiting, {})) listener({uid, isMuted});
    }
    ActionParameter::setListener(std::move(listener));
  }

 private:
  int unheard(const PeerMute& request) override {
    m_waiting[request.uid] = request.isMuted;
    return 0;
  }

  std::unordered_map<uint32_t, bool> m_waiting;
};

// Whether the user's sound or pictures stay here. The application asks for it, and a role may demand it:
// either is enough.
class MuteParameter : public ObservableParameter<bool> {
 public:
  using ObservableParameter::ObservableParameter;

  void muteByRole(bool muted) {
    m_isMutedByRole = muted;
    set(m_isAskedFor || muted);
  }
  // Forgets what was asked for.
  void forget() {
    m_isAskedFor = false;
    set(m_isMutedByRole);
  }

 private:
  int accept(bool& muted) override {
    m_isAskedFor = muted;
    muted = muted || m_isMutedByRole;
    return 0;
  }

  bool m_isAskedFor = (*this)();  // the value may have waited for this setting
  bool m_isMutedByRole = false;
};

using BoolParameter = StoredParameter<bool>;
using IntParameter = StoredParameter<int32_t>;
using PortParameter = StoredParameter<uint16_t>;
using StringParameter = StoredParameter<std::string>;
using StringListParameter = StoredParameter<std::vector<std::string>>;
using JsonParameter = StoredParameter<JsonValue>;
using ObservableBoolParameter = ObservableParameter<bool>;
using ObservableStringParameter = ObservableParameter<std::string>;
using ObservableIntParameter = CheckedParameter<int32_t>;
using CheckedStringParameter = CheckedParameter<std::string>;
using VideoProfileParameter = CheckedParameter<VideoProfileChoice>;
using ClientRoleParameter = CheckedParameter<ClientRoleChoice>;
using StringActionParameter = ActionParameter<std::string>;

}  // namespace vocta::rtc
