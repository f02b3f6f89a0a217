#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "rtc/json_value.h"

namespace vocta::rtc::netob {

// How speech is to be sent in one situation. The fields are named as the keys of "rtc.netob" are.
struct TacticsRule {
  // These say whom the rule is for: a query matches when each of its four texts occurs in the rule's.
  std::string verdon = "default";  // application id
  std::string version = "default";
  std::string local_net_type = "NULL";
  std::string peer_net_type = "NULL";

  std::string codec = "OQTA";
  std::string mode = {};      // of a chosen rule: why its table was read
  uint32_t lost_3rd_min = 0;  // percent, exclusive
  uint32_t lost_3rd_max = 0;  // inclusive
  int32_t frame_count = 1;    // in a packet
  int32_t frame_interleave = 0;
  uint32_t silence_duration = 5;  // seconds for which it is held
  int32_t min_jitter = 0;         // the least playout delay, ms

  bool coversLoss(uint32_t loss) const { return lost_3rd_min < loss && loss <= lost_3rd_max; }
  bool coversSituation(const TacticsRule& query) const;
  bool sendsLike(const TacticsRule& other) const;
};

// The first row that matches holds.
using RuleTable = std::vector<TacticsRule>;

// The built-in settings of the tactics, and what "rtc.netob" puts in their place.
struct TacticsConfig {
  TacticsConfig(const JsonValue& netob, int32_t defaultBadLoss);

  std::string configVersion;
  bool allowDualLink;
  // Losses in percent: below the first a link does alone, above the second it gets another beside it.
  int32_t goodDaulLink;
  int32_t badDUalLink;
  RuleTable audioRules;
  RuleTable videoRules;
  RuleTable poorDeviceRules;

 private:
  void buildDefaultRules();
  void parseRules(const JsonValue& netob);
};

// Returns the name that rules have for a network. A wired one is "NULL".
const char* networkTypeName(int32_t type);

}  // namespace vocta::rtc::netob
