/*
 * Keeps the state that the calls and device events of each person leave behind, and derives from
 * it what everybody may see and hear. note() changes the state step by step without asking
 * allows(), which is up to the caller; seen(), sent() and heard() read it. Pictures are a set of
 * bits in which kNothing is a member too, so 3 means "nothing or the camera" and either is right.
 * Where the outcome is open, bits are added or an answer becomes kEither; a fresh start after
 * stop() narrows the set again.
 */
#include "testing/soak/stories/wishes.h"

#include <utility>

#include "rtc/rtc_engine.h"

namespace stories {

using namespace vocta::rtc;

bool Wishes::allows(const Step& step) const {
  const Person& person = at(step.actor);
  const bool isInside = person.room != kOutside;
  switch (step.act) {
    case Act::kSetProfile:
      return !isInside;
    case Act::kSetCodec:  // the members of a call agree about the transport
      // Within a call the codec may change from 1 to 2, but not between 0 and another: roomFor()
      // tells the two kinds of call apart by the same test.
      return !isInside || person.isLive || (step.value == 0) == (person.codec == 0);
    case Act::kPreview:
      return !isInside || step.value == 0;
    case Act::kJoin:
      return !isInside;
    case Act::kLeave:
    case Act::kLeaveAndGoOnInside:
    case Act::kMuteVoiceOf:
    case Act::kMuteVideoOf:
    case Act::kRestartVoice:
    case Act::kShareScreen:
      return isInside;
    case Act::kShow:
      // The view must surely be there: kEither is not enough.
      return isInside && person.hasVideo && person.views[step.user] == Answer::kYes;
    case Act::kCamera:
      // A device can only change its state: plugging in a camera that is already there is refused.
      return person.hasCamera != (step.value == 1);
    case Act::kHeadset:
      return person.hasHeadset != (step.value == 1);
    default:
      return true;
  }
}

void Wishes::note(const Step& step) {
  Person& person = m_people.at(step.actor);
  const bool isOn = step.value == 1;
  switch (step.act) {
    case Act::kSetProfile:
      person.isLive = step.value == kChannelLiveBroadcasting;
      person.isVoiceMuted = person.isVideoMuted = false;
      return start(person, /*mayBeginAnew=*/true);
    case Act::kSetRole:
      // Setting the same role again changes nothing, not even the mutes. Without the broadcasting
      // profile a new role is merely remembered.
      if (person.isBroadcaster == (step.value == kRoleBroadcaster)) return;
      person.isBroadcaster = !person.isBroadcaster;
      if (!person.isLive) return;
      if (person.isAudience()) person.isSharing = false;
      person.isVoiceMuted = person.isVideoMuted = false;
      return start(person, /*mayBeginAnew=*/true);
    case Act::kSetCodec:
      person.codec = step.value;
      return;
    case Act::kEnableVideo:
      person.hasVideo = isOn;
      if (!isOn) person.isSharing = false;
      return start(person);
    case Act::kPreview:
      person.hasPreview = isOn;
      // They stay when there was no video.
      if (person.room == kOutside && !isOn) forgetViews(person, Answer::kEither);
      return start(person);
    case Act::kView:
      person.views[step.user] = isOn ? Answer::kYes : Answer::kNo;
      return;
    case Act::kJoin:
      return join(person, roomFor(step.actor));
    case Act::kLeave:
    case Act::kLeaveAndGoOnInside:
      return leave(person);
    case Act::kRegisterSource:
      person.hasSource = isOn;
      // With a camera present, runs goes from kOfSource to kNothing | kOfCamera, that is from 4 to
      // 3. hasSource has to be cleared first, or chosenSource() would name the lost source again.
      if (!isOn && person.runs & kOfSource) {
        person.runs = (person.runs & ~kOfSource) | kNothing | chosenSource(person);
        person.hasLostSource = true;
      }
      sendSourceIfAlone(person);
      // The source may also join what already runs, if an earlier source was lost or the engine
      // may still be starting. The other bits stay, since the old pictures remain possible.
      if (isOn && (person.hasLostSource || (person.mayStillStart && person.runs != kNothing)))
        person.runs |= kOfSource;
      return;
    case Act::kCapture:
      person.captures = isOn;
      person.isSharing = false;
      // Without this, start() would leave the bits of what ran before, such as those of a screen.
      stop(person);
      return start(person);
    case Act::kShareScreen:
      return share(person, isOn);
    case Act::kMuteMyVoice:
      person.isVoiceMuted = isOn;
      return;
    case Act::kMuteMyVideo:
      person.isVideoMuted = isOn;
      return;
    case Act::kMuteVoices:
      person.mutesVoices = isOn;
      return;
    case Act::kMuteVideos:
      person.mutesVideos = isOn;
      return;
    case Act::kMuteVoiceOf:
      person.mutesVoiceOf[step.user] = isOn;
      return;
    case Act::kMuteVideoOf:
      person.mutesVideoOf[step.user] = isOn;
      return;
    case Act::kShow:
      person.hides[step.user] = !isOn;
      return;
    case Act::kCamera:
      person.hasCamera = isOn;
      if (isOn) {  // the application still has to begin anew
        // The kNothing bit stays, so both a camera that comes back and one that doesn't are right.
        if (person.runs & kNothing && isWanted(person) && !person.hasSource) person.runs |= kOfCamera;
      } else if (person.runs & kOfCamera) {
        // A lone camera leaves kNothing here. In a call where video is still wanted, a registered
        // source then takes its place, and runs becomes kOfSource.
        person.runs = (person.runs & ~kOfCamera) | kNothing;
        person.hasLostSource = true;
        sendSourceIfAlone(person);
      }
      return;
    case Act::kHeadset:
      person.hasHeadset = isOn;
      // Whether a headset that is plugged in during a call is taken up is left open, until a
      // restart of the voice or the next join settles it.
      person.hasSound = !isOn ? Answer::kNo : person.room == kOutside ? Answer::kYes : Answer::kEither;
      return;
    case Act::kRestartVoice:
      person.hasSound = person.hasHeadset ? Answer::kYes : Answer::kNo;
      return;
    case Act::kCheck:
      // Whoever the step names, what was starting now counts as started: a source registered later
      // no longer joins it on that ground.
      for (Person& each : m_people) each.mayStillStart = false;
      return;
    default:
      return;
  }
}

// The broadcasting profile outweighs the codec, and codecs 1 and 2 lead to the same room.
Room Wishes::roomFor(uint32_t actor) const {
  if (at(actor).isLive) return kBroadcastRoom;
  return at(actor).codec == 0 ? kCallRoom : kStandardCallRoom;
}

// --- The user's own video

Pictures Wishes::chosenSource(const Person& person) {
  // Which of the two goes first isn't told.
  if (person.isSharing) return person.hasSource ? kOfScreen | kOfSource : kOfScreen;
  if (person.hasSource) return kOfSource;
  return person.hasCamera ? kOfCamera : kNothing;
}

// Outside a room the preview decides, and inside it the role does. The preview flag has no say
// there.
bool Wishes::isWanted(const Person& person) {
  if (!person.hasVideo || !(person.captures || person.isSharing)) return false;
  return person.room == kOutside ? person.hasPreview : !person.isAudience();
}

// What runs goes on, unless the engine may have reasons to begin anew: then the latest choice counts.
void Wishes::start(Person& person, bool mayBeginAnew) {
  // The order of the cases matters. From kNothing with a camera, runs becomes kOfCamera alone. If
  // the camera runs already and a source was registered since, it stays 2, or becomes 6 with
  // mayBeginAnew, as either may then be seen. After a lost source the choice is added and kNothing
  // stays.
  if (!isWanted(person)) return stop(person);
  person.mayStillStart = true;
  const Pictures chosen = chosenSource(person);
  if (person.isAudience()) {  // nobody says whether such a user has a preview
    person.runs |= chosen | kNothing;
  } else if (person.hasLostSource) {
    person.runs |= chosen;
  } else if (person.runs & kNothing) {
    person.runs = (person.runs & ~kNothing) | chosen;
  } else if (mayBeginAnew) {
    person.runs |= chosen;
  }
}

// In a call, the application's own pictures come in where nothing else runs.
void Wishes::sendSourceIfAlone(Person& person) {
  // Compares the whole set, not one bit: where something else may run, the source isn't certain to
  // come in.
  const bool isFree = person.runs == kNothing && isWanted(person) && person.room != kOutside;
  if (isFree && person.hasSource) person.runs = kOfSource;
}

void Wishes::stop(Person& person) {
  person.runs = kNothing;
  person.hasLostSource = false;
}

// The stop in between empties runs, so that start() replaces the old pictures by the new choice
// instead of keeping them. Ending a share that isn't there leaves everything as it was.
void Wishes::share(Person& person, bool shares) {
  if (!shares && !person.isSharing) return;
  person.isSharing = shares;
  stop(person);
  start(person);
}

// --- The call

void Wishes::join(Person& person, Room room) {
  // The room comes first, since isWanted() judges by it: from here on video runs without a
  // preview, but not for an audience.
  person.room = room;
  person.hasSound = person.hasHeadset ? Answer::kYes : Answer::kNo;
  start(person, /*mayBeginAnew=*/true);
}

void Wishes::leave(Person& person) {
  person.room = kOutside;
  // A shared screen ends with the call, so its bit must go before start() decides whether a
  // preview goes on. Other pictures keep running if there is a preview.
  if (std::exchange(person.isSharing, false)) stop(person);
  person.isVoiceMuted = person.isVideoMuted = person.mutesVoices = person.mutesVideos = false;
  person.mutesVoiceOf = person.mutesVideoOf = {};
  person.hides = {};
  forgetViews(person, Answer::kNo);
  start(person);
}

void Wishes::forgetViews(Person& person, Answer mayLast) {
  // Begins at 1, so the user's own view stays. A view that wasn't there doesn't become possible
  // either.
  for (int user = 1; user <= kMostActors; ++user) {
    if (person.views[user] != Answer::kNo) person.views[user] = mayLast;
  }
}

// --- What follows from it

Pictures Wishes::sent(uint32_t actor) const {
  const Person& person = at(actor);
  const bool isSending = person.room != kOutside && !person.isAudience() && !person.isVideoMuted;
  return isSending ? person.runs : kNothing;
}

Pictures Wishes::seen(uint32_t viewer, uint32_t user) const {
  const Person& person = at(viewer);
  if (person.views[user] == Answer::kNo) return kNothing;
  if (user == 0) {  // the application's own pictures have no preview
    // If the source alone runs, shown is 0 and the result is kNothing; with camera and source, 6,
    // it is kOfCamera | kNothing, or 3.
    const Pictures shown = person.runs & ~kOfSource;
    if (person.isSharing && !person.hasVideo) return kOfScreen | kNothing;
    return shown != person.runs ? shown | kNothing : shown;
  }
  const bool isInSight = viewer != user && person.room != kOutside && person.room == at(user).room &&
                         person.hasVideo && !person.mutesVideos && !person.mutesVideoOf[user] &&
                         !person.hides[user];
  if (!isInSight) return kNothing;
  // A view that may have been forgotten allows nothing besides what is sent.
  return person.views[user] == Answer::kYes ? sent(user) : sent(user) | kNothing;
}

Answer Wishes::heard(uint32_t listener, uint32_t user) const {
  const Person &ear = at(listener), &mouth = at(user);
  // A missing headset on either side rules out hearing, whereas an unsettled one only makes the
  // answer kEither.
  const bool isInEarshot = listener != user && ear.room != kOutside && ear.room == mouth.room &&
                           !mouth.isAudience() && !mouth.isVoiceMuted && !ear.mutesVoices &&
                           !ear.mutesVoiceOf[user] && ear.hasSound != Answer::kNo &&
                           mouth.hasSound != Answer::kNo;
  if (!isInEarshot) return Answer::kNo;
  const bool isSure = ear.hasSound == Answer::kYes && mouth.hasSound == Answer::kYes;
  return isSure ? Answer::kYes : Answer::kEither;
}

}  // namespace stories
