#pragma once

#include <optional>
#include <string>

#include "testing/instruments/voice_judge.h"
#include "testing/pictures/footage.h"

// What a party's camera shows. The clock decides which picture it is, and the picture carries its number: so
// whoever sees it, in any process, can tell when it was taken and what it looked like.
class Film {
 public:
  struct Format {
    int width = 640;
    int height = 360;
    int frameRate = 15;
  };

  // Without a `path` the film is drawn, in one of two colourings. Throws std::runtime_error for a file that
  // holds no video.
  explicit Film(Format format, const std::string& path = "", bool otherColours = false);

  const Format& format() const { return m_format; }

  // Pictures are counted from the clock's beginning; they carry the low 16 bits of that.
  int64_t indexAt(CallClock::time_point time) const;
  CallClock::time_point timeOf(int64_t index) const;
  // The index of the last picture with that number.
  int64_t indexOf(int number, CallClock::time_point now) const;
  pictures::Picture picture(int64_t index) const;

 private:
  Format m_format;
  bool m_hasOtherColours;
  std::optional<pictures::Footage> m_footage;
};
