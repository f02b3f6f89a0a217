#pragma once

#include <string>
#include <vector>

#include "testing/soak/plan.h"

namespace soak {

struct Options {
  // Throws std::exception, with the usage as its text where an option is unknown.
  static Options parse(int argc, char** argv);

  std::vector<Setting> settings() const;
  // The time that the engines have for something; for a lenient run as good as any.
  milliseconds limit(milliseconds strict) const { return isLenient ? std::max(strict, 90'000ms) : strict; }

  std::vector<std::string> arguments;  // as they were given
  uint32_t seed = 0;
  int seconds = 600;  // of all calls together
  int people = kMaxPeople;
  std::string call;  // empty for all
  bool isLenient = false;
  std::string logFolder;

  // Only for a guest.
  uint32_t uid = 0;
  int socket = -1;
  uint16_t directoryPort = 0;
  std::string parameters = "{}";
};

}  // namespace soak
