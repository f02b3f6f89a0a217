#pragma once

#include <cstddef>
#include <map>
#include <optional>
#include <string>
#include <string_view>

// The forms of a policy. It is a JSON object of parameters; packed, that text is deflated and scrambled; a
// file on the server is a PolicyDocument around the packed text. None of this says who wrote it.
namespace vocta::rtc {

constexpr size_t kMaxPolicyFileSize = 128 * 1024;

std::string packPolicy(std::string_view json);
// Both return nothing for damaged bytes, and for a text of more than 65,536 bytes.
std::optional<std::string> unpackPolicy(std::string packed);
std::optional<std::string> readPolicyFile(std::string_view file);

// Makes one object of the texts that are JSON. Members of the text with the higher key win; objects are
// merged member by member. Its "policyVersion" is the "configVersion" of each text, with dots between them.
std::string mergePolicies(const std::map<int, std::string>& policies);

// Finds the file that an index names for the longest of its prefixes of `deviceDescription`. The answer is an
// empty name when there is none, and nothing when the index is no JSON.
std::optional<std::string> findDevicePolicy(const std::string& index, std::string_view deviceDescription);

// Returns the name by which the server knows an application.
std::string policyVendorKey(std::string_view appId);

}  // namespace vocta::rtc
