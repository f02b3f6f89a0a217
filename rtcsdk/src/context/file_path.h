#pragma once

#include <string>

namespace vocta::rtc {

// Returns the path of `name` in `directory`, which may end with a slash of either kind or be empty.
inline std::string joinPath(const std::string& directory, const std::string& name) {
  const bool complete = directory.empty() || directory.back() == '/' || directory.back() == '\\';
  return complete ? directory + name : directory + '/' + name;
}

}  // namespace vocta::rtc
