/*
 * Turns clock times into picture indices and back with integers alone, so that processes with the
 * same clock agree on which picture is due.
 */
#include "testing/instruments/video/film.h"

#include <algorithm>
#include <stdexcept>

#include "testing/pictures/patterns.h"

using namespace std::chrono;

Film::Film(Format format, const std::string& path, bool otherColours)
    : m_format(format), m_hasOtherColours(otherColours) {
  constexpr int kMaxPixelsInMemory = 300 * 640 * 360;
  if (path.empty()) return;
  // The last argument comes to 300 at 640x360 and to 75 at 1280x720.
  m_footage.emplace(path, format.width, format.height, kMaxPixelsInMemory / (format.width * format.height));
  if (m_footage->empty()) throw std::runtime_error("no video in planar YUV can be read from it");
}

int64_t Film::indexAt(CallClock::time_point time) const {
  return duration_cast<microseconds>(time.time_since_epoch()).count() * m_format.frameRate / 1'000'000;
}

CallClock::time_point Film::timeOf(int64_t index) const {
  // The extra microsecond makes up for rounding down: at 15 a second, picture 1 is at 66667 µs,
  // which indexAt turns into 1; 66666 would give 0.
  return CallClock::time_point(microseconds(index * 1'000'000 / m_format.frameRate + 1));
}

int64_t Film::indexOf(int number, CallClock::time_point now) const {
  const int64_t current = indexAt(now);
  // The 16-bit cast gives how far back the number last occurred: at index 65540, number 3 is 1
  // back, at 65539.
  return current - static_cast<uint16_t>(current - number);
}

pictures::Picture Film::picture(int64_t index) const {
  const int number = static_cast<uint16_t>(index);
  if (m_footage) {
    pictures::Picture picture = (*m_footage)[number];
    pictures::StampNumber(number, &picture);
    return picture;
  }
  pictures::Picture picture = pictures::MovingBox(m_format.width, m_format.height, number);
  if (m_hasOtherColours) std::swap_ranges(picture.plane(1), picture.plane(2), picture.plane(2));
  return picture;
}
