/*
 * Leads a group of guests through a call with a plan of troubles, and checks afterwards that the
 * call has recovered. The plan is worked off by the clock; then come pictures and messages,
 * voices, pictures once more, the ways that the video took, and memory. Guests act on orders, and
 * await() polls their status until a condition has held for each pair of receiver and sender. A
 * deviation is counted as a fault and the checks go on, while a std::runtime_error counts as one
 * fault and skips the rest.
 */
#include "testing/soak/troubled_call.h"

#include <algorithm>
#include <cstdio>
#include <thread>

#include "testing/calls/party.h"

namespace soak {
namespace {

using namespace vocta::rtc::testing;

constexpr milliseconds kTimeToRecover = 5s;
// Messages need only come: each that is missing holds back those behind it for up to 5 s.
constexpr milliseconds kTimeToRead = 30s;
// After trouble an audience hears all up to 3.2 s late, and a level is that of a whole second.
constexpr milliseconds kTimeToFallSilent = 10s;
// Added to the limit in await(): with a limit of 5 s a pair is given up after 20 s.
constexpr milliseconds kOvertime = 15s;
constexpr int kLossOfPairPercent = 8;
// Levels between this and kQuietDb count as neither speech nor silence, so a level that hovers
// around one bound can't pass for both.
constexpr double kAudibleDb = -40;
constexpr double kQuietDb = -50;
constexpr double kMostGrowth = 0.1;
// From this length on, the second minute and the last don't overlap: at 180 s the last begins at
// 120 s, where the second ends.
constexpr milliseconds kShortestForMemory = 180s;

// Neither a shared screen nor a time away moves the median.
double medianOf(std::vector<double> values) {
  // Sorts a copy. Of 4 values it takes the third, and there must be at least one, or at() throws.
  std::ranges::sort(values);
  return values.at(values.size() / 2);
}

double inSeconds(milliseconds time) { return std::chrono::duration<double>(time).count(); }

milliseconds since(CallClock::time_point time) {
  return std::chrono::duration_cast<milliseconds>(CallClock::now() - time);
}

}  // namespace

TroubledCall::TroubledCall(const Options& options, const Setting& setting, milliseconds length)
    : m_options(options), m_setting(setting), m_length(length) {
  // Only a pair has this, and other methods test m_ice to tell whether the call has a direct path.
  if (setting.isPair()) m_ice.emplace(Nat::kRestricted);
}

bool TroubledCall::run() {
  std::printf("%s: %d people, %.0f s\n", m_setting.name.data(), m_setting.people, inSeconds(m_length));
  try {
    for (int uid = 1; uid <= m_setting.people; ++uid) start(uid);
    // Each guest has to answer once before the troubles begin.
    tellAll({Order::kReport});
    goThroughTroubles();
    checkRecovery();
    checkVoices();
    awaitPictures("no longer sees");
    checkWays();
    checkMemory();
    for (auto& [uid, guest] : m_guests) guest.dismiss({Order::kRelease});
  } catch (const std::runtime_error& error) {
    fault(error.what());
  }
  const Counts all = counts();
  std::printf(
      "  %d large and %d small pictures, %d of screens, %d messages, %d reported gaps, %d explained errors, "
      "%d faults\n",
      all.largePictures, all.smallPictures, all.screenPictures, all.messages, all.reportedGaps,
      all.explainedErrors, all.faults);
  return all.faults == 0;
}

// Also brings back a guest who was killed, with the same arguments. It does nothing if the user is
// still there.
void TroubledCall::start(uint32_t uid) {
  std::vector<std::string> arguments = m_options.arguments;
  arguments.insert(arguments.end(), {"--call", std::string(m_setting.name), "--directory",
                                     std::to_string(m_servers.directoryPort())});
  if (m_ice) arguments.insert(arguments.end(), {"--set", m_ice->clientParameters()});
  m_guests.try_emplace(uid, uid, arguments);
}

void TroubledCall::end(uint32_t uid) {
  // The counts have to be fetched before the guest is erased, or they would be missing from the
  // sum in counts().
  m_counts += m_guests.at(uid).ask({Order::kReport}).counts;
  m_guests.erase(uid);
  // noteMemory() doesn't take up a user again after the first 10 s, so the memory of a later
  // successor isn't compared with that of this one.
  m_memory.erase(uid);
}

void TroubledCall::tellAll(Order order) {
  for (auto& [uid, guest] : m_guests) guest.ask(order);
}

// Adds up the latest known status and asks nobody: for fresh numbers tellAll() has to go first.
// m_counts holds the faults found here and the counts of those who were ended.
Counts TroubledCall::counts() const {
  Counts all = m_counts;
  for (const auto& [uid, guest] : m_guests) all += guest.status().counts;
  return all;
}

void TroubledCall::fault(const std::string& what) {
  std::printf("  FAULT: %s\n", what.c_str());
  ++m_counts.faults;
}

// --- The troubles

void TroubledCall::goThroughTroubles() {
  // Settings whose names differ in length get different seeds from the same option: 7 and a name
  // of 4 letters give 11.
  const std::vector<Step> plan = makePlan(m_setting, m_length, m_options.seed + m_setting.name.size());
  const CallClock::time_point begin = CallClock::now();
  for (const Step& step : plan) {
    // Puts into effect what the step before has left in m_amounts, so it must come before the
    // sleep. A pair has some loss throughout the troubles.
    setNetwork(m_setting.isPair() ? kLossOfPairPercent : 0);
    noteMemory(since(begin));
    // Counts from the beginning, so the time that orders and memory readings take doesn't add up
    // over the plan.
    std::this_thread::sleep_until(begin + step.time);
    take(step);
  }
  // Lifts the least loss of a pair; what the last step set in m_amounts takes effect here too.
  setNetwork(0);
  // A trouble has two steps, one that begins it and one that ends it.
  std::printf("  %zu troubles\n", plan.size() / 2);
}

void TroubledCall::take(const Step& step) {
  if (!m_options.logFolder.empty()) {
    std::printf("  %6.1f s, user %u, %s: %s %d\n", inSeconds(step.time), step.uid,
                step.begins ? "begins" : "ends", nameOf(step.trouble).data(), step.amount);
  }
  if (step.trouble == kKilled) {
    step.begins ? end(step.uid) : start(step.uid);
  } else if (step.trouble == kRelayDead) {
    // The relay is restarted both when the trouble begins and when it ends; only then is it
    // silenced or heard again.
    m_servers.restartRelay();
    m_servers.silenceRelay(step.begins);
  } else if (!step.uid) {
    // Without a user it is a trouble of the network. This only notes it, and the next setNetwork()
    // applies it.
    m_amounts[step.trouble] = step.amount;
  } else if (m_guests.contains(step.uid)) {
    m_guests.at(step.uid).ask({step.begins ? Order::kBegin : Order::kEnd, step.trouble});
  }
}

void TroubledCall::setNetwork(int leastLossPercent) {
  const auto withLoss = [&](Trouble loss) {
    // The greater loss counts: with a least loss of 8, an amount of 3 gives 8 percent and one of
    // 20 stays 20. A delay of 200 ms brings a jitter of 50 ms.
    return NetworkConditions{.lossPercent = 1.0 * std::max(m_amounts[loss], leastLossPercent),
                             .delayMs = m_amounts[kDelay],
                             .jitterMs = m_amounts[kDelay] / 4,
                             .kbitPerSecond = m_amounts[kNarrowLine]};
  };
  m_servers.setConditions(withLoss(kLossDown), Way::kFromRelay);
  m_servers.setConditions(withLoss(kLossUp), Way::kToRelay);
  if (m_ice) m_ice->setConditions(withLoss(kLossDown));
}

// Counts the memory without the pages that were freed: the C library keeps those of each thread's heap, up to
// its busiest moment.
void TroubledCall::noteMemory(milliseconds time) {
  if (m_length < kShortestForMemory) return;
  for (auto& [uid, guest] : m_guests) {
    const double now = guest.ask({Order::kTrimHeap}).residentMb;
    // Notes only the memory of those who have lived through the first minute.
    if (time < 10s) m_memory.try_emplace(uid);
    if (time < 60s || !m_memory.contains(uid)) continue;
    // In a call of 180 s, a reading at 119 s belongs to the second minute and one at 125 s to the
    // last.
    if (time < 120s) m_memory[uid].secondMinute.push_back(now);
    if (time >= m_length - 60s) m_memory[uid].lastMinute.push_back(now);
  }
}

// --- Afterwards

// Waits until the condition has held once for each guest and each other user who sends. Answers how long that
// took. It waits beyond the limit, to tell late from never.
milliseconds TroubledCall::await(const std::string& what, milliseconds limit, const Condition& condition) {
  // Three people without an audience give 6 pairs, since each direction counts by itself. An
  // audience receives but isn't waited for as a sender.
  std::vector<std::pair<uint32_t, uint32_t>> open;
  for (const auto& [uid, guest] : m_guests) {
    for (const auto& [sender, other] : m_guests) {
      if (sender != uid && !m_setting.isAudience(sender)) open.emplace_back(uid, sender);
    }
  }
  limit = m_options.limit(limit);
  const CallClock::time_point begin = CallClock::now();
  while (!open.empty()) {
    std::this_thread::sleep_for(50ms);
    tellAll({Order::kReport});
    const milliseconds waited = since(begin);
    std::erase_if(open, [&](const auto& pair) {
      // A pair is dropped as soon as its condition holds, so it needn't hold for all pairs at the
      // same moment.
      const bool isMet = condition(m_guests.at(pair.first).status(), pair.second);
      if (!isMet && waited < limit + kOvertime) return false;
      // With a limit of 5 s, a pair that is met after 6.2 s is a fault "for 6200 ms", and one that
      // isn't met by 20 s is a fault "at all". Both leave the list, so the loop ends.
      if (waited > limit) {
        fault("user " + std::to_string(pair.first) + " " + what + " user " + std::to_string(pair.second) +
              (isMet ? " for " + std::to_string(waited.count()) + " ms" : " at all"));
      }
      return true;
    });
  }
  return since(begin);
}

// Waits for pictures that are taken from now on.
milliseconds TroubledCall::awaitPictures(const std::string& what) {
  // Taken before the wait, so that a picture from the time of the troubles doesn't count.
  const CallClock::time_point now = CallClock::now();
  return await(what, kTimeToRecover,
               [&](const Status& status, uint32_t sender) { return status.lastPictureTaken[sender] > now; });
}

void TroubledCall::checkRecovery() {
  // Both waits refer to this moment. A message written while the pictures were awaited therefore
  // counts, and the time printed for messages includes that wait.
  const CallClock::time_point calm = CallClock::now();
  const milliseconds untilSeen = awaitPictures("doesn't see");
  await("doesn't read", kTimeToRead,
        [&](const Status& status, uint32_t sender) { return status.lastMessageWritten[sender] > calm; });
  std::printf("  pictures were back after %.1f s, messages after %.1f s\n", inSeconds(untilSeen),
              inSeconds(since(calm)));
}

// Without echo, and after a silence, what is heard can only be the one who speaks.
void TroubledCall::checkVoices() {
  tellAll({Order::kEndEcho});
  milliseconds longest = 0s;
  for (auto& [speaker, guest] : m_guests) {
    if (m_setting.isAudience(speaker)) continue;
    const auto awaitLevel = [&, speaker = speaker](const std::string& what, milliseconds limit,
                                                   bool (*isRight)(double)) {
      // Pairs with another sender pass at once, so only the listeners of this speaker are waited
      // for.
      return await(what, limit, [&](const Status& status, uint32_t sender) {
        return sender != speaker || isRight(status.heardDb);
      });
    };
    // Silences the previous speaker too. heardDb doesn't tell who is heard, so the level has to
    // fall before the next voice begins.
    tellAll({Order::kBegin, kSilent});
    awaitLevel("hears no silence before", kTimeToFallSilent, [](double db) { return db < kQuietDb; });
    guest.ask({Order::kEnd, kSilent});
    longest = std::max(longest,
                       awaitLevel("doesn't hear", kTimeToRecover, [](double db) { return db > kAudibleDb; }));
  }
  std::printf("  each voice in turn, after at most %.1f s\n", inSeconds(longest));
}

// Checks that the call has been what it was meant to be.
void TroubledCall::checkWays() {
  const auto hasUsedAll = [this] {
    tellAll({Order::kReport});
    // For a pair one video packet on the direct path is enough; otherwise large and small pictures
    // must both have been seen by somebody. The reports come first, as counts() reads the latest
    // status.
    return m_ice ? m_ice->received(vocta::rtc::VosVideoPacket::kMessageUri) > 0
                 : counts().largePictures > 0 && counts().smallPictures > 0;
  };
  if (!eventually(hasUsedAll, m_options.limit(kTimeToRecover)))
    fault(m_ice ? "no video took the direct path" : "only one of the two stream sizes was seen");
}

void TroubledCall::checkMemory() {
  for (const auto& [uid, memory] : m_memory) {
    const double early = medianOf(memory.secondMinute), late = medianOf(memory.lastMinute);
    std::printf("  user %u held %.1f MB in the second minute, %.1f MB in the last\n", uid, early, late);
    // With a median of 50 MB in the second minute, more than 55 MB in the last is a fault.
    if (late > early * (1 + kMostGrowth)) fault("the memory of user " + std::to_string(uid) + " grows");
  }
}

}  // namespace soak
