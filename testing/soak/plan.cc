#include "testing/soak/plan.h"

#include <algorithm>
#include <map>
#include <random>

namespace soak {
namespace {

struct Range {
  int least = 0;
  int most = 0;
};

struct Kind {
  std::string_view name;
  Range amount = {};
  Range durationMs = {500, 9000};
  // The engines notice these only after some seconds, so they end well before the plan does: a link is lost
  // after 4 s of silence, and frames that are numbered anew may be taken for old ones for 5 s.
  bool isNoticedLate = false;
};

constexpr Kind kKinds[kTroubleCount] = {
    {.name = "away"},
    {.name = "killed", .durationMs = {500, 25000}, .isNoticedLate = true},
    {.name = "silent"},
    {.name = "voice muted"},
    {.name = "video muted"},
    {.name = "video off"},
    {.name = "other views"},
    {.name = "screen shared", .isNoticedLate = true},
    {.name = "camera unplugged"},
    {.name = "headset unplugged"},
    {.name = "other role"},
    {.name = "loss from the relay, %", .amount = {5, 20}, .durationMs = {3000, 20000}},
    {.name = "loss to the relay, %", .amount = {5, 20}, .durationMs = {3000, 20000}},
    {.name = "delay, ms", .amount = {30, 300}, .durationMs = {3000, 20000}},
    {.name = "narrow line, kbit/s", .amount = {150, 800}},
    {.name = "relay dead", .durationMs = {5000, 5000}, .isNoticedLate = true},
};

constexpr milliseconds kUsualInterval = 3s;
constexpr milliseconds kTimeToNotice = 10s;

class Dealer {
 public:
  Dealer(const Setting& setting, uint32_t seed) : m_setting(setting), m_random(seed) {}

  Trouble nextTrouble() {
    if (m_deck.empty()) shuffle();
    const Trouble trouble = m_deck.back();
    m_deck.pop_back();
    return trouble;
  }

  uint32_t victimOf(Trouble trouble) {
    if (trouble >= kLossDown) return 0;
    return draw({trouble == kAway || trouble == kKilled ? 2 : 1, m_setting.people});
  }

  int draw(Range range) { return std::uniform_int_distribution(range.least, range.most)(m_random); }

 private:
  void shuffle() {
    for (int trouble = 0; trouble < kTroubleCount; ++trouble) {
      if (trouble != kOtherRole || m_setting.isBroadcast) m_deck.push_back(static_cast<Trouble>(trouble));
    }
    std::ranges::shuffle(m_deck, m_random);
  }

  const Setting m_setting;
  std::mt19937 m_random;
  std::vector<Trouble> m_deck;
};

}  // namespace

std::string_view nameOf(Trouble trouble) { return kKinds[trouble].name; }

std::vector<Step> makePlan(const Setting& setting, milliseconds length, uint32_t seed) {
  const milliseconds interval = std::min(kUsualInterval, length / (kTroubleCount + 2));
  Dealer dealer(setting, seed);
  std::map<std::pair<Trouble, uint32_t>, milliseconds> lastsUntil;
  std::vector<Step> steps;
  for (milliseconds time = interval; time < length; time += interval) {
    const Trouble trouble = dealer.nextTrouble();
    const Kind& kind = kKinds[trouble];
    uint32_t uid = dealer.victimOf(trouble);
    // It would be lost on somebody who is dead. The first user never is.
    while (trouble > kKilled && time < lastsUntil[{kKilled, uid}]) uid = dealer.victimOf(trouble);
    const milliseconds duration = std::min(milliseconds(dealer.draw(kind.durationMs)), length / 3);
    const milliseconds end =
        std::min(time + duration, kind.isNoticedLate ? length - std::min(kTimeToNotice, length / 4) : length);
    const milliseconds begin = kind.isNoticedLate ? std::max(interval, end - duration) : time;
    if (begin < lastsUntil[{trouble, uid}]) continue;
    lastsUntil[{trouble, uid}] = end;
    steps.push_back({begin, trouble, true, uid, dealer.draw(kind.amount)});
    steps.push_back({end, trouble, false, uid, 0});
  }
  std::ranges::stable_sort(steps, {}, &Step::time);
  return steps;
}

}  // namespace soak
