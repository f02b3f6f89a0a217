#pragma once

#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "testing/instruments/video/picture_files.h"

// How well a film arrived.
struct Sight {
  int frames = 0;  // all that were shown, also before the watch began
  int width = 0;   // of the last one
  int height = 0;
  // While watching:
  double frameRate = 0;
  int secondsWithPictures = 0;  // in which a number could be read
  double longestFreezeMs = 0;
  double psnr = 0;     // in dB, the mean
  double delayMs = 0;  // from camera to screen, in the middle
};

// Watches what comes of the other's film. Any thread may call it.
class Eye {
 public:
  struct Glimpse {
    pictures::Picture sent;
    pictures::Picture seen;
  };

  // With a `path`, every picture goes into a Y4M file.
  explicit Eye(Film film, const std::string& path = "");

  void see(const pictures::Picture& picture);

  void beginWatching();
  void endWatching();
  Sight sight();
  // The last picture whose number could be read.
  std::optional<Glimpse> lastGlimpse();

 private:
  void judge(const pictures::Picture& picture, int64_t index, CallClock::time_point now);
  void noteGapUntil(CallClock::time_point now);

  const Film m_film;
  std::mutex m_lock;
  std::optional<Y4mWriter> m_file;
  Sight m_sight;
  bool m_isWatching = false;
  CallClock::time_point m_watchBegan;
  CallClock::time_point m_lastChange;
  int64_t m_lastIndex = 0;
  std::set<int64_t> m_secondsWithPictures;
  std::vector<double> m_delaysMs;
  double m_psnrSum = 0;
  std::optional<Glimpse> m_glimpse;
};
