#pragma once

#include <string_view>

namespace vocta::media {

// The key of a parameter, as it stands where the parameter is declared. A plain text is the application's
// alone, and its value stays out of the log; the functions below say otherwise.
struct ParameterKey {
  constexpr ParameterKey(const char* name) : name(name) {}
  constexpr bool operator==(std::string_view other) const { return other == name; }

  const char* name;
  // What servers may set: null for nothing, "" for any value, or the one value, as JSON.
  const char* serverValue = nullptr;
  bool isSecret = true;
};

// Marks what media servers and policies may set too, or only to this one value. Anybody could forge their
// datagrams, so they have no say in which files of this computer are written or played, what it fetches, who
// records the call, or its key; and they may switch microphone, camera and preview off, never on.
constexpr ParameterKey forServers(ParameterKey key, const char* onlyValue = "") {
  key.serverValue = onlyValue;
  key.isSecret = false;
  return key;
}

constexpr ParameterKey notSecret(ParameterKey key) {
  key.isSecret = false;
  return key;
}

constexpr ParameterKey secret(ParameterKey key) {
  key.isSecret = true;
  return key;
}

}  // namespace vocta::media
