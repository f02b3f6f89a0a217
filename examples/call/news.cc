/*
 * Turns the engine's grades and log lines into remarks of the person. Both are filtered first:
 * grades that haven't changed are dropped, and log lines count only when they contain one of a few
 * known texts. The path taken is remembered as well, for the verdict at the end of the call.
 */
#include "news.h"

#include <string>

namespace {

// What follows `label`, up to the next blank.
std::string wordAfter(std::string_view label, std::string_view line) {
  // `label` must occur in the line. "lostrate:12 codec:" gives "12"; without a further blank the
  // rest of the line is taken.
  line.remove_prefix(line.find(label) + label.size());
  return std::string(line.substr(0, line.find(' ')));
}

}  // namespace

void News::onGrades(uint32_t uid, int up, int down) {
  constexpr const char* kNames[] = {"unknown", "excellent", "good", "poor", "bad", "very bad", "down"};
  // A new user starts at (0, 0), so a first report of "unknown" both ways isn't told.
  if (std::exchange(m_grades[uid], {up, down}) == std::pair(up, down)) return;
  const std::string whose = uid ? "the network of user " + std::to_string(uid) : "the own network";
  m_person.say("grades %s (%d, %d): %s up, %s down", whose.c_str(), up, down, kNames[up], kNames[down]);
}

void News::onLogLine(std::string_view line) {
  const auto has = [line](std::string_view text) { return line.find(text) != line.npos; };
  if (has("[tactics] choose ") && has(" codec:")) {
    // Above 100 when a link hasn't been measured yet.
    const std::string loss = wordAfter("lostrate:", line);
    const std::string amount = std::stoul(loss) > 100 ? "an unknown" : loss + " %";
    m_person.say("changes tactics at %s loss: %s, frames in a packet / repeated %s", amount.c_str(),
                 wordAfter(" codec:", line).c_str(), wordAfter("interleave:", line).c_str());
  } else if (has("[p2p] switch to the direct path")) {
    // `m_isDirect` falls back when the path is left, but `m_tookDirectPath` stays set: having been
    // there once is enough for `talk`.
    m_tookDirectPath = m_isDirect = true;
    m_person.say("takes the direct path");
  } else if (has("[p2p] switch to the servers") && std::exchange(m_isDirect, false)) {
    m_person.say("leaves the direct path");
  }
}
