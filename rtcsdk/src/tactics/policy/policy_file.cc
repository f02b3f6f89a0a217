/*
 * Converts policies between their forms and combines them. Reading a server file takes the Thrift
 * document apart, unscrambles its text and then inflates it; packing deflates first and scrambles
 * last. Merging and the search in an index work on plain JSON text. The functions share no state,
 * and a damaged file comes back as an empty optional, not as an exception.
 */
#include "tactics/policy/policy_file.h"

#include <thrift/protocol/TCompactProtocol.h>
#include <thrift/transport/TBufferTransports.h>

#include <vector>

#include "cache_document_types.h"
#include "common/formats/split_string.h"
#include "common/formats/text_codec.h"
#include "common/formats/zip_util.h"
#include "rtc/json_value.h"

namespace vocta::rtc {
namespace {

using apache::thrift::TException;
using apache::thrift::protocol::TCompactProtocol;
using apache::thrift::transport::TMemoryBuffer;

// Both are shared with the policy server.
constexpr char kScrambleMask = 0x5A;
constexpr uint64_t kVendorKeySeed = 0x706f6c696379;

// Scrambles the bytes; a second call restores them.
std::string scramble(std::string bytes) {
  for (char& byte : bytes) byte ^= kScrambleMask;
  return bytes;
}

// Unlike JsonValue::merge it replaces arrays: a table of rules must not grow by that of a lower priority.
void mergeInto(JsonValue& target, const JsonValue& source) {
  for (JsonValue member = source.firstChild(); member.isValid(); member = member.nextSibling()) {
    JsonValue present = target.getObject(member.key());
    // `present` refers to the member inside `target`, so merging into it changes the target. {"a":
    // {"x": 1, "y": [1]}} and {"a": {"y": [2]}} give {"a": {"x": 1, "y": [2]}}.
    if (present.isValid() && member.isObject()) {
      mergeInto(present, member);
    } else {
      target.setMember(member.key(), member);
    }
  }
}

}  // namespace

std::string packPolicy(std::string_view json) {
  std::string deflated;
  ZipUtil::compressString(json, deflated);
  return scramble(std::move(deflated));
}

std::optional<std::string> unpackPolicy(std::string packed) {
  std::string json;
  // A result other than 0 means failure.
  if (ZipUtil::uncompressString(scramble(std::move(packed)), json)) return std::nullopt;
  return json;
}

std::optional<std::string> readPolicyFile(std::string_view file) {
  // The limit also keeps the size within the int32_t that Thrift takes.
  if (file.empty() || file.size() > kMaxPolicyFileSize) return std::nullopt;
  const auto size = static_cast<int32_t>(file.size());
  PolicyDocument document;
  try {
    const auto buffer = std::make_shared<TMemoryBuffer>(size);
    buffer->write(reinterpret_cast<const uint8_t*>(file.data()), size);
    // No text and no list is longer than the file that holds it.
    TCompactProtocol protocol(buffer, size, size);
    document.read(&protocol);
  } catch (const TException&) {
    return std::nullopt;
  }
  return unpackPolicy(std::move(document.params));
}

std::string mergePolicies(const std::map<int, std::string>& policies) {
  JsonValue merged;
  merged.makeObject();
  std::vector<int> versions;
  // The map runs through its keys in rising order, so later texts overwrite earlier ones. A text
  // that is no JSON adds no number to the version: 1, 2, a broken text and 4 give "1.2.4".
  for (const auto& [priority, text] : policies) {
    const JsonValue policy(text.c_str());
    if (!policy.isValid()) continue;
    versions.push_back(policy.getInt("configVersion", 0));
    if (policy.isObject()) mergeInto(merged, policy);
  }
  const std::string version = joinStrings(versions, ".", [](int number) { return std::to_string(number); });
  // Set last, so that a member of this name in a policy can't take its place.
  merged.setMemberString("policyVersion", version.c_str());
  return merged.toString();
}

std::optional<std::string> findDevicePolicy(const std::string& index, std::string_view deviceDescription) {
  const JsonValue entries(index.c_str());
  if (!entries.isValid()) return std::nullopt;
  std::string file;
  std::optional<size_t> longest;
  for (JsonValue entry = entries.firstChild(); entries.isObject() && entry.isValid();
       entry = entry.nextSibling()) {
    const std::string_view prefix = entry.key();
    // An empty optional is less than any size, so even the prefix "" counts as a first match. Of
    // two equal prefixes the first stays.
    if (!deviceDescription.starts_with(prefix) || prefix.size() <= longest) continue;
    longest = prefix.size();
    // A value that is no text gives "", and still displaces the name found for a shorter prefix.
    file = entry.asString("");
  }
  return file;
}

// The decimal hash is part of a path on the server, so a change of seed or form would ask for
// other files.
std::string policyVendorKey(std::string_view appId) {
  return std::to_string(CityHash64WithSeed(appId.data(), appId.size(), kVendorKeySeed));
}

}  // namespace vocta::rtc
