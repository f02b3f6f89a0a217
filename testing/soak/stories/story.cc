/*
 * Makes up a random story from a seed. Teller builds scenes in which everybody leaves, prepares
 * and joins, disturbs them, and at the end brings most outsiders back in. Nearly every step goes
 * through add(), which keeps m_wishes in line with the story and drops what isn't allowed or would
 * mostly change nothing. All chance comes from one generator, so adding, removing or reordering a
 * single draw changes the stories that seeds stand for.
 */
#include "testing/soak/stories/story.h"

#include <algorithm>
#include <random>

#include "rtc/rtc_engine.h"
#include "testing/soak/stories/wishes.h"

namespace stories {
namespace {

using namespace vocta::rtc;

class Teller {
 public:
  explicit Teller(uint32_t seed) : m_random(seed) { m_story.name = std::to_string(seed); }

  Story tell();

 private:
  using Steps = std::vector<Step>;

  // Both ends are included, and least must not exceed most. The standard leaves the algorithm of
  // the distribution open, so another standard library may tell another story for the same seed.
  int draw(int least, int most) { return std::uniform_int_distribution(least, most)(m_random); }
  bool chance(int percent) { return draw(1, 100) <= percent; }
  milliseconds pause();
  void add(Step step);

  Steps preparation(uint32_t actor, Room room);
  void addViews(uint32_t actor, Steps& steps);
  void begin(Room room);
  void disturb(uint32_t actor);
  void comeBack(uint32_t actor);
  void gather();

  std::mt19937 m_random;
  Story m_story;
  Wishes m_wishes;
};

Story Teller::tell() {
  // Repeated entries are weights: two people in 3 of 9 stories, five in 1 of 9.
  constexpr int kPeople[] = {2, 2, 2, 3, 3, 3, 4, 4, 5};
  constexpr Room kScenes[] = {kCallRoom, kCallRoom, kStandardCallRoom, kBroadcastRoom, kBroadcastRoom};
  m_story.people = kPeople[draw(0, std::size(kPeople) - 1)];
  for (int scenes = chance(35) ? 2 : 1; scenes > 0; --scenes) {
    begin(kScenes[draw(0, std::size(kScenes) - 1)]);
    for (int disturbances = draw(1, 6); disturbances > 0; --disturbances) disturb(draw(1, m_story.people));
    // The count runs down, so this holds only after the first of two scenes.
    if (scenes == 2 && chance(30)) add({.act = Act::kCheck});
  }
  gather();
  // Rates adapt slowly.
  if (chance(5)) m_story.steps.push_back({.act = Act::kCheck, .pause = 40s});
  // This empties m_story, so a Teller tells one story.
  return std::move(m_story);
}

// Of all pauses, 60% are none, 28% last up to 200 ms, and 12% from 200 to 1500 ms.
milliseconds Teller::pause() {
  if (chance(60)) return 0ms;
  return milliseconds(chance(70) ? draw(1, 200) : draw(200, 1500));
}

// Overwrites the pause of the step; one that needs a pause of its own has to be pushed to m_story
// directly.
void Teller::add(Step step) {
  if (!m_wishes.allows(step)) return;
  const Wishes before = m_wishes;
  m_wishes.note(step);
  // One in five steps without effect is kept, as people also ask for what they already have.
  // Dropping the others leaves m_wishes correct, since it hasn't changed.
  if (m_wishes == before && chance(80)) return;
  step.pause = pause();
  m_story.steps.push_back(step);
}

void Teller::addViews(uint32_t actor, Steps& steps) {
  for (int user = 1; user <= m_story.people; ++user) {
    if (user != static_cast<int>(actor)) steps.push_back({actor, Act::kView, 1, static_cast<uint32_t>(user)});
  }
}

Teller::Steps Teller::preparation(uint32_t actor, Room room) {
  Steps steps;
  const bool isLive = room == kBroadcastRoom;
  steps.push_back({actor, Act::kSetProfile, isLive ? kChannelLiveBroadcasting : kChannelCommunication});
  // Person 1 is always asked to broadcast, so that a live room isn't planned with listeners alone.
  if (isLive && (actor == 1 || chance(60))) steps.push_back({actor, Act::kSetRole, kRoleBroadcaster});
  if (!isLive || chance(40)) {
    steps.push_back({actor, Act::kSetCodec, room == kCallRoom ? 0 : isLive ? draw(0, 2) : draw(1, 2)});
  }
  if (chance(90)) steps.push_back({actor, Act::kEnableVideo});
  if (chance(30)) steps.push_back({actor, Act::kPreview});
  if (chance(50)) steps.push_back({actor, Act::kView, 1, 0});
  if (chance(10)) steps.push_back({actor, Act::kRegisterSource, draw(0, 1)});
  if (chance(70)) addViews(actor, steps);
  // The order of the settings is left to chance, but the join stays behind them because it is
  // added after the shuffle.
  std::ranges::shuffle(steps, m_random);
  steps.push_back({actor, Act::kJoin});
  if (chance(50)) addViews(actor, steps);
  return steps;
}

// Each person prepares and joins at a pace of their own.
void Teller::begin(Room room) {
  std::vector<Steps> all;
  for (int actor = 1; actor <= m_story.people; ++actor) {
    add({static_cast<uint32_t>(actor), Act::kLeave});
    all.push_back(preparation(actor, room));
    // Reversed, so that pop_back() below hands the steps out in their proper order.
    std::ranges::reverse(all.back());
  }
  while (!all.empty()) {
    // This is a position in the list, not a uid: it shifts when a finished person is erased. The
    // steps carry the uid themselves.
    const int actor = draw(0, static_cast<int>(all.size()) - 1);
    for (int steps = draw(1, 8); steps > 0 && !all[actor].empty(); --steps) {
      add(all[actor].back());
      all[actor].pop_back();
    }
    if (all[actor].empty()) all.erase(all.begin() + actor);
  }
}

void Teller::comeBack(uint32_t actor) {
  Steps steps = {{actor, chance(50) ? Act::kLeave : Act::kLeaveAndGoOnInside}};
  if (chance(70)) addViews(actor, steps);
  steps.push_back({actor, Act::kJoin});
  // Marks where the steps of this return begin, as add() may drop some of them.
  const size_t begin = m_story.steps.size();
  for (const Step& step : steps) add(step);
  // Nobody waits inside onLeaveChannel.
  if (steps[0].act == Act::kLeaveAndGoOnInside) {
    for (size_t i = begin; i < m_story.steps.size(); ++i) m_story.steps[i].pause = 0ms;
  }
  // The views added after the join are outside the callback again and keep their pauses.
  steps.clear();
  if (chance(50)) addViews(actor, steps);
  for (const Step& step : steps) add(step);
}

// The case numbers are weights: coming back has 3 of 20, a new video profile 1 of 20. Many cases
// switch something off and then to on, which is 1 in 65% of the draws.
void Teller::disturb(uint32_t actor) {
  const int on = chance(65) ? 1 : 0;
  uint32_t other = draw(1, m_story.people - 1);
  // Skips the actor: with four people and actor 2, the draws 1, 2 and 3 become 1, 3 and 4. This
  // needs at least two people.
  if (other >= actor) ++other;
  switch (draw(1, 20)) {
    case 1:
    case 2:
    case 3:
      return comeBack(actor);
    case 4:
    case 5:
      add({actor, Act::kEnableVideo, 0});
      return add({actor, Act::kEnableVideo, on});
    case 6:
      return add({actor, Act::kSetRole, on ? kRoleBroadcaster : kRoleAudience});
    case 7:
      add({actor, Act::kCapture, 0});
      return add({actor, Act::kCapture, on});
    case 8:
    case 9:
      add({actor, Act::kShareScreen, 1});
      if (chance(30)) add({actor, Act::kResizeScreen, draw(0, 1) ? 800 : 480});
      // void() gives both branches the same type, so that the expression can be returned.
      return chance(70) ? add({actor, Act::kShareScreen, 0}) : void();
    case 10:
    case 11:
      if (chance(30)) add({.act = Act::kCheck});
      add({actor, Act::kRegisterSource, on});
      if (chance(30)) add({actor, Act::kRegisterSource, 0});
      if (chance(70)) add({actor, Act::kCapture, 0});
      return add({actor, Act::kCapture, 1});
    case 12:
      // Turned round, so that muting is the rarer outcome, at 35%.
      return add({actor, chance(50) ? Act::kMuteMyVoice : Act::kMuteMyVideo, 1 - on});
    case 13:
      return add({actor, chance(30) ? Act::kMuteVoices : Act::kMuteVideos, 1 - on});
    case 14:
      return add({actor, chance(50) ? Act::kMuteVoiceOf : Act::kMuteVideoOf, draw(0, 1), other});
    case 15:
      add({actor, Act::kShow, 0, other});
      return add({actor, Act::kShow, on, other});
    case 16:
      add({actor, Act::kView, 0, other});
      return on ? add({actor, Act::kView, 1, other}) : void();
    case 17:
      add({actor, Act::kCamera, 0});
      add({actor, Act::kCamera, 1});
      add({actor, Act::kCapture, 0});
      return add({actor, Act::kCapture, 1});
    case 18:
      add({actor, Act::kHeadset, 0});
      if (chance(50)) comeBack(actor);
      add({actor, Act::kHeadset, 1});
      return add({actor, Act::kRestartVoice});
    case 19:
      return add({actor, Act::kSetCodec, draw(0, 2)});
    default:
      // New cases belong above this one: a jump past an initialized constant doesn't compile.
      constexpr int kSmallProfiles[] = {0, 13, 20, 30};
      return add({actor, Act::kSetVideoProfile, kSmallProfiles[draw(0, std::size(kSmallProfiles) - 1)]});
  }
}

// Brings in most of those who are outside.
void Teller::gather() {
  for (uint32_t actor = 1; actor <= static_cast<uint32_t>(m_story.people); ++actor) {
    // The chance is drawn only for those outside, of whom 15% stay there.
    if (m_wishes.room(actor) != kOutside || chance(15)) continue;
    Steps steps;
    addViews(actor, steps);
    steps.push_back({actor, Act::kJoin});
    for (const Step& step : steps) add(step);
  }
}

}  // namespace

Story makeStory(uint32_t seed) { return Teller(seed).tell(); }

}  // namespace stories
