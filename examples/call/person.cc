/*
 * Plays one party of the call and judges it. `converse` runs the talk on a second thread while the
 * calling thread serves the views. The talk goes second by second, with one message to the other
 * for each, which tells when the pieces of the voice were spoken. `sumUp` comes after a
 * conversation that took place and compares the sound, messages and pictures that arrived with
 * what the other sent.
 */
#include "person.h"

#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <future>
#include <thread>

#include "platform/main_loop.h"

using namespace std::chrono_literals;

namespace {

// A sound without samples counts as silent too.
bool isSilent(const Sound& sound) {
  return std::ranges::count(sound.samples, 0) == std::ssize(sound.samples);
}

}  // namespace

// `m_isFirst` has to be initialised before the two sounds, which it assigns: party 1 speaks file 0
// and expects file 1, party 2 the reverse.
Person::Person(const Options& options, Conversation::Write write)
    : m_options(options),
      m_isFirst(options.party == 1),
      m_speech(readWavFile(options.speech[m_isFirst ? 0 : 1])),
      m_otherSpeech(readWavFile(options.speech[m_isFirst ? 1 : 0])),
      voice(m_speech, m_otherSpeech.sampleRate),
      conversation(std::move(write)) {
  if (options.echoLossDb || options.noiseDbfs) voice.enterRoom(options.echoLossDb, options.noiseDbfs);
}

void Person::say(const char* format, ...) const {
  char line[400];
  va_list arguments;
  va_start(arguments, format);
  // Cuts a longer text to 399 characters and the final zero.
  std::vsnprintf(line, sizeof line, format, arguments);
  va_end(arguments);
  std::printf("%s %s\n", m_isFirst ? "Ann" : "Bob", line);
  // Both parties are processes of their own; without the flush, lines sent to a pipe or file would
  // wait in a buffer and lose their order.
  std::fflush(stdout);
}

// Meanwhile the main thread serves the platform's views.
bool Person::converse() {
  std::future<bool> hasMet = std::async(std::launch::async, &Person::talkAndListen, this);
  while (hasMet.wait_for(0s) != std::future_status::ready) platform::runMainLoop(20ms);
  // Also throws here whatever ended the other thread with an exception.
  return hasMet.get();
}

bool Person::talkAndListen() {
  if (!conversation.greet()) {
    say("met nobody");
    return false;
  }
  if (face) face->eye.beginWatching();
  for (int second = 1; second <= m_options.seconds; ++second) {
    // True only in the first second of a turn; second 0 never counts as spoken, so a turn may
    // begin at 1. With 12 s and echo, the second one starts at 7, after waiting for 6 messages.
    if (speaksIn(second) && !speaksIn(second - 1)) {
      conversation.waitForMessages(second - 1);  // until the other's turn is over
      voice.startToSpeak();
    }
    std::this_thread::sleep_for(1s);
    if (m_options.echoLossDb && speaksIn(second) && !speaksIn(second + 1)) voice.stopSpeaking();
    // Told in silent seconds too: the other waits for this count and in `sumUp` expects exactly
    // one message per second.
    conversation.tell(voice.takeTimesOfPieces());
    say("hears %3.0f dB", voice.levelOfLastSecond());
  }
  if (face) face->eye.endWatching();
  if (m_options.echoLossDb) {
    conversation.waitForMessages(m_options.seconds);
    std::this_thread::sleep_for(1s);  // how it sounds when nobody speaks
  }
  conversation.sayGoodbye();
  return true;
}

// Where there is echo to be measured, the first one has the first half and the second one the rest.
bool Person::speaksIn(int second) const {
  if (second < 1 || second > m_options.seconds || isSilent(m_speech)) return false;
  const bool takesTurns = m_options.echoLossDb && !isSilent(m_otherSpeech);
  // An odd length gives the second one more: of 5 s the first one has 1 and 2, the second one 3 to
  // 5.
  return !takesTurns || (second <= m_options.seconds / 2) == m_isFirst;
}

bool Person::sumUp() {
  constexpr double kUnderstandable = 0.5;
  const Recording heard = voice.heard();
  if (!m_options.folder.empty()) {
    writeWavFile(m_options.folder + (m_isFirst ? "/heard-by-first.wav" : "/heard-by-second.wav"),
                 heard.sound);
  }
  // Nothing can be compared with silence, so the voice counts as fully arrived.
  const Reception reception = isSilent(m_otherSpeech)
                                  ? Reception{.arrivedShare = 1}
                                  : compare(m_otherSpeech, conversation.otherTimesOfPieces(), heard);
  say("heard %.0f %% of what the other said, %.0f ms after it was said, and read %d of %d messages",
      reception.arrivedShare * 100, reception.delayMs, conversation.messagesRead(), m_options.seconds);
  const bool isFreeOfEcho = !m_options.echoLossDb || isSilent(m_speech) || sumUpEcho(reception.delayMs);
  // Kept apart from the `return`, so that the pictures are reported even when the echo or the
  // voice has failed.
  const bool hasSeen = !face || sumUpSight(reception.delayMs);
  return hasSeen && isFreeOfEcho && reception.arrivedShare >= kUnderstandable &&
         conversation.messagesRead() == m_options.seconds;
}

bool Person::sumUpEcho(double voiceDelayMs) {
  // Doubled because an echo travels to the other and back: a voice delay of 150 ms puts it at 300
  // ms.
  const OwnEcho echo = voice.ownEcho(2 * voiceDelayMs);
  say("heard their own voice come back at %.0f dB in the first 2 s, then at %.0f dB: %s", echo.atFirstDb,
      echo.laterDb, echo.isAudible ? "an audible echo" : "no audible echo");
  return !echo.isAudible;
}

bool Person::sumUpSight(double voiceDelayMs) {
  const Sight sight = face->eye.sight();
  // Comes before the early return, so a glimpse is left even when the verdict is bad.
  face->keepGlimpse();
  if (sight.secondsWithPictures == 0) {
    say("saw %d frames, and nothing on them", sight.frames);
    return false;
  }
  say("saw %d frames of %d x %d, %.1f a second, at %.1f dB; the longest freeze was %.0f ms", sight.frames,
      sight.width, sight.height, sight.frameRate, sight.psnr, sight.longestFreezeMs);
  say("saw them %.0f ms after they were taken: %.0f ms %s the voice", sight.delayMs,
      std::abs(sight.delayMs - voiceDelayMs), sight.delayMs < voiceDelayMs ? "before" : "behind");
  // Pictures in at least half of the seconds are enough: of 5 s, 3 pass (6 >= 5) and 2 don't (4 <
  // 5).
  return 2 * sight.secondsWithPictures >= m_options.seconds;
}
