#pragma once

#include <optional>
#include <string>

#include "face.h"
#include "options.h"
#include "testing/instruments/conversation.h"
#include "testing/instruments/voice.h"

// Who sits before the application: speaks, listens and looks, and tells afterwards how it was.
class Person {
 public:
  Person(const Options& options, Conversation::Write write);

  // Prints a line behind the person's name. Any thread may call it.
  [[gnu::format(printf, 2, 3)]] void say(const char* format, ...) const;

  // Returns false when nobody came.
  bool converse();
  // Prints and keeps what came of the other: whether that was enough.
  bool sumUp();

 private:
  bool talkAndListen();
  bool speaksIn(int second) const;
  bool sumUpEcho(double voiceDelayMs);
  bool sumUpSight(double voiceDelayMs);

  const Options& m_options;
  const bool m_isFirst;
  const Sound m_speech;
  const Sound m_otherSpeech;

 public:
  Voice voice;
  std::optional<Face> face;  // in a call with video
  Conversation conversation;
};
