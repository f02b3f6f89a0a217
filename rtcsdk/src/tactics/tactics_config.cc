/*
 * Builds three rule tables, for audio, video and poor devices, and tells whether a rule fits a
 * query. The constructor first fills each table from constant rows, then replaces those for which
 * the JSON has an array. Since the first matching row holds, both steps keep the rows in the order
 * given. Rules list network names between slashes, and networkTypeName() gives the single names
 * that are sought in those lists.
 */
#include "tactics/tactics_config.h"

#include <span>

#include "common/log.h"
#include "network/network_info.h"

namespace vocta::rtc::netob {
namespace {

// Has the fields of TacticsRule that built-in rows set, with plain pointers for the texts so that
// the tables can be constexpr.
struct BuiltInRule {
  const char* localNetwork;
  const char* peerNetwork;
  const char* codec;
  // Percent, the lower bound excluded and the upper one included: of the bands 0 to 15 and 15 to
  // 30, a loss of 15 fits the first alone.
  uint32_t lossAbove, lossUpTo;
  int32_t frames, interleave;
  uint32_t holdSeconds;
  int32_t delayMs;
};

// Includes "NULL" because networkTypeName() gives that for a wired network and for a type it
// doesn't know, so both count as a local area.
constexpr const char* kLocalArea = "WIFI/LAN/NULL";
constexpr const char* kMobile = "3G/4G";
constexpr const char* kFast = "3G/4G/WIFI/LAN/NULL";
constexpr const char* kSlow = "2G/2.5G/2.75G";
constexpr const char* kAny = "2G/2.5G/2.75G/3G/4G/WIFI/LAN/NULL";
constexpr const char* kAnyWithVideo = "2G/3G/4G/WIFI/LAN/NULL";
constexpr const char* kAnyOfPoorDevice = "2G/2.5G/2.75G/3G/4G/WIFI/NULL";

// clang-format off
constexpr BuiltInRule kAudioRules[] = {
    {kLocalArea, kLocalArea, "RYXA",  0, 15, 4, 2, 30,    0},
    {kLocalArea, kLocalArea, "RYXA", 15, 30, 6, 3, 45,    0},
    {kLocalArea, kLocalArea, "RYXA", 30, 99, 8, 5, 60,    0},
    {kMobile,    kFast,      "RYXA",  0, 15, 4, 1, 30,    0},
    {kMobile,    kFast,      "RYXA", 15, 30, 6, 3, 45,    0},
    {kMobile,    kFast,      "OQTA", 30, 99, 8, 6, 60,    0},
    {kFast,      kMobile,    "RYXA",  0, 15, 4, 1, 30,    0},
    {kFast,      kMobile,    "RYXA", 15, 30, 6, 3, 45,    0},
    {kFast,      kMobile,    "OQTA", 30, 99, 8, 6, 60,    0},
    {kSlow,      kAny,       "OQTA",  0, 15, 4, 0, 30,  800},
    {kSlow,      kAny,       "OQTA", 15, 30, 6, 2, 45,  800},
    {kSlow,      kAny,       "OQTA", 30, 99, 8, 4, 60,  800},
    {kFast,      kSlow,      "OQTA",  0, 15, 4, 0, 30, 1200},
    {kFast,      kSlow,      "OQTA", 14, 30, 6, 2, 45, 1200},
    {kFast,      kSlow,      "OQTA", 30, 99, 8, 4, 60, 1200},
};
// From 4G to 2G at a loss of 25, the last row is the first to fit: OQTA, 8 frames, interleave 4,
// held for 60 seconds, with a delay of 1200 ms.
constexpr BuiltInRule kVideoRules[] = {
    {kLocalArea, kLocalArea,    "RYXA",  0, 15, 4, 2, 30,  300},
    {kLocalArea, kLocalArea,    "RYXA", 15, 30, 6, 3, 45,  300},
    {kLocalArea, kLocalArea,    "RYXA", 30, 99, 8, 5, 60,  300},
    {kMobile,    kFast,         "RYXA",  0, 15, 4, 2, 30,  300},
    {kMobile,    kFast,         "RYXA", 15, 30, 6, 3, 45,  300},
    {kMobile,    kFast,         "OQTA", 30, 99, 8, 5, 60,  300},
    {kLocalArea, kMobile,       "RYXA",  0, 15, 4, 2, 30,  300},
    {kLocalArea, kMobile,       "RYXA", 15, 30, 6, 3, 45,  300},
    {kLocalArea, kMobile,       "OQTA", 30, 99, 8, 5, 60,  300},
    {kSlow,      kAnyWithVideo, "OQTA",  0, 20, 6, 2, 30,  800},
    {kSlow,      kAnyWithVideo, "OQTA", 20, 99, 8, 4, 60,  800},
    {kFast,      "2G",          "OQTA",  0, 20, 4, 0, 30, 1200},
    {kFast,      "2G",          "OQTA", 20, 99, 8, 4, 60, 1200},
};
// Both network lists are the same in each row, so the loss alone tells the rows apart: 40 gives 8
// frames with interleave 2, and 60 gives 8 with 0.
constexpr BuiltInRule kPoorDeviceRules[] = {
    {kAnyOfPoorDevice, kAnyOfPoorDevice, "OQTA",  0, 15, 6, 2, 30, 400},
    {kAnyOfPoorDevice, kAnyOfPoorDevice, "OQTA", 15, 30, 8, 4, 30, 400},
    {kAnyOfPoorDevice, kAnyOfPoorDevice, "OQTA", 30, 50, 8, 2, 30, 400},
    {kAnyOfPoorDevice, kAnyOfPoorDevice, "OQTA", 50, 99, 8, 0, 30, 400},
};
// clang-format on

RuleTable toTable(std::span<const BuiltInRule> rows) {
  RuleTable table;
  for (const BuiltInRule& row : rows) {
    // Leaves verdon and version at "default", so a query matches built-in rows only if its own two
    // texts occur in that word.
    table.push_back({.local_net_type = row.localNetwork,
                     .peer_net_type = row.peerNetwork,
                     .codec = row.codec,
                     .lost_3rd_min = row.lossAbove,
                     .lost_3rd_max = row.lossUpTo,
                     .frame_count = row.frames,
                     .frame_interleave = row.interleave,
                     .silence_duration = row.holdSeconds,
                     .min_jitter = row.delayMs});
  }
  return table;
}

// An absent key gives an empty text or 0, not the defaults of TacticsRule. An empty text matches
// only an empty query text, and a row without lost_3rd_max covers no loss at all, as its upper
// bound is 0.
TacticsRule parseRule(const JsonValue& row) {
  return {.verdon = row.getString("verdon", ""),
          .version = row.getString("version", ""),
          .local_net_type = row.getString("local_net_type", ""),
          .peer_net_type = row.getString("peer_net_type", ""),
          .codec = row.getString("codec", ""),
          .lost_3rd_min = static_cast<uint32_t>(row.getInt("lost_3rd_min", 0)),
          .lost_3rd_max = static_cast<uint32_t>(row.getInt("lost_3rd_max", 0)),
          .frame_count = row.getInt("frame_count", 0),
          .frame_interleave = row.getInt("frame_interleave", 0),
          .silence_duration = static_cast<uint32_t>(row.getInt("silence_duration", 0)),
          .min_jitter = row.getInt("min_jitter", 0)};
}

void logRule(const char* key, const TacticsRule& rule) {
  log(kLogDebug,
      "[tactics] %s, verdon:%s version:%s localnet:%s peerNet:%s lostMin:%u lostMax:%u, codec:%s "
      "frameCount:%u             frameInterleave:%u duration:%u jitter:%u",
      key, rule.verdon.c_str(), rule.version.c_str(), rule.local_net_type.c_str(), rule.peer_net_type.c_str(),
      rule.lost_3rd_min, rule.lost_3rd_max, rule.codec.c_str(), rule.frame_count, rule.frame_interleave,
      rule.silence_duration, rule.min_jitter);
}

unsigned rowCount(const RuleTable& table) { return static_cast<unsigned>(table.size()); }

// A plain substring search that knows nothing of the slashes: "4G" occurs in "3G/4G", and an empty
// part occurs in every text.
bool occursIn(const std::string& part, const std::string& text) {
  return text.find(part) != std::string::npos;
}

}  // namespace

// The direction matters: the query names one network where the rule may list several, so the
// query's text is sought in the rule's. The loss is not checked here but by coversLoss().
bool TacticsRule::coversSituation(const TacticsRule& query) const {
  return occursIn(query.verdon, verdon) && occursIn(query.version, version) &&
         occursIn(query.local_net_type, local_net_type) && occursIn(query.peer_net_type, peer_net_type);
}

// Leaves out the loss band and the hold time, so rules for different situations can be alike: the
// first Wi-Fi and mobile rows for audio differ only by interleave 2 against 1, and that is enough
// to tell them apart.
bool TacticsRule::sendsLike(const TacticsRule& other) const {
  return codec == other.codec && frame_count == other.frame_count &&
         frame_interleave == other.frame_interleave && min_jitter == other.min_jitter;
}

TacticsConfig::TacticsConfig(const JsonValue& netob, int32_t defaultBadLoss)
    : configVersion(netob.getString("version", "20150101-0000")),
      allowDualLink(netob.getBool("allowDualLink", true)),
      goodDaulLink(netob.getInt("goodDaulLink", 20)),
      badDUalLink(netob.getInt("badDUalLink", defaultBadLoss)) {
  // No device is known to be poor before the call.
  log(kLogInfo, "[tactics] parse config version:%s allowDualLink:%s poorDevice:0", configVersion.c_str(),
      allowDualLink ? "true" : "false");
  // The defaults must come first: parseRules() replaces only the tables it finds, and its rows
  // would be overwritten in the other order.
  buildDefaultRules();
  parseRules(netob);
}

void TacticsConfig::buildDefaultRules() {
  audioRules = toTable(kAudioRules);
  videoRules = toTable(kVideoRules);
  poorDeviceRules = toTable(kPoorDeviceRules);
}

// The first table that is missing ends the reading.
void TacticsConfig::parseRules(const JsonValue& netob) {
  const struct {
    const char* key;
    RuleTable& table;
    const char* missing;
  } tables[] = {
      {"tolvar", audioRules, "[tactics] parse config for tolvar error for tactics size:%u"},
      {"tolvarVideo", videoRules, "[tactics] parse config for tolvarVideo error for tactics size:%u"},
      {"tolvarPoorDev", poorDeviceRules, "[tactics] parse config for tolvarBad error for tactics size:%u"},
  };
  for (const auto& [key, table, missing] : tables) {
    const JsonValue rows = netob.getArray(key);
    // If tolvar is there but tolvarVideo is not, audio gets the configured rows while the other
    // two tables keep the built-in ones, even if tolvarPoorDev is present.
    if (!rows.isValid()) return log(kLogInfo, missing, rowCount(table));
    // Comes after the check so that a missing array leaves the built-in rows alone. A valid array
    // without rows empties the table.
    table.clear();
    for (JsonValue row = rows.firstChild(); row.isValid(); row = row.nextSibling())
      logRule(key, table.emplace_back(parseRule(row)));
  }
  log(kLogInfo, "[tactics] parse config done: %u %u  %u", rowCount(audioRules), rowCount(videoRules),
      rowCount(poorDeviceRules));
}

const char* networkTypeName(int32_t type) {
  switch (type) {
    case kNetworkWifi:
      return "WIFI";
    case kNetwork2G:
      return "2G";
    case kNetwork3G:
      return "3G";
    case kNetwork4G:
      return "4G";
    default:
      return "NULL";
  }
}

}  // namespace vocta::rtc::netob
