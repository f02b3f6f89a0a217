/*
 * Judges a film by the pictures that arrive: the number read from a picture leads to the one that
 * was sent and to the time it was due. Sums gather under the lock while watching, and endWatching
 * turns them into the frame rate, PSNR and delay, which stay 0 until then.
 */
#include "testing/instruments/video/eye.h"

#include <algorithm>
#include <utility>

#include "testing/pictures/patterns.h"

using Milliseconds = std::chrono::duration<double, std::milli>;
using pictures::Picture;

Eye::Eye(Film film, const std::string& path) : m_film(std::move(film)) {
  if (!path.empty()) m_file.emplace(path, m_film.format());
}

void Eye::see(const Picture& picture) {
  // Taken first, so that neither reading the number nor waiting for the lock adds to the delay.
  const CallClock::time_point now = CallClock::now();
  const std::optional<int> number = ReadNumber(picture);
  std::lock_guard lock(m_lock);
  ++m_sight.frames;
  m_sight.width = picture.width;
  m_sight.height = picture.height;
  if (m_file) m_file->add(picture);
  if (m_isWatching && number) judge(picture, m_film.indexOf(*number, now), now);
}

void Eye::judge(const Picture& picture, int64_t index, CallClock::time_point now) {
  // A repeated picture ends here and leaves m_lastChange alone, so the freeze goes on growing.
  if (std::exchange(m_lastIndex, index) == index) return;
  noteGapUntil(now);
  m_secondsWithPictures.insert((now - m_watchBegan) / std::chrono::seconds(1));
  m_delaysMs.push_back(Milliseconds(now - m_film.timeOf(index)).count());
  m_glimpse = Glimpse{m_film.picture(index), picture};
  m_psnrSum += Psnr(m_glimpse->sent, picture);
}

void Eye::noteGapUntil(CallClock::time_point now) {
  m_sight.longestFreezeMs = std::max(m_sight.longestFreezeMs, Milliseconds(now - m_lastChange).count());
  m_lastChange = now;
}

void Eye::beginWatching() {
  std::lock_guard lock(m_lock);
  m_isWatching = true;
  m_watchBegan = m_lastChange = CallClock::now();
}

void Eye::endWatching() {
  std::lock_guard lock(m_lock);
  m_isWatching = false;
  // Counts a freeze that lasts until the end, and makes m_lastChange the end of the watch: 150
  // pictures in 10000 ms are 15 a second.
  noteGapUntil(CallClock::now());
  if (m_delaysMs.empty()) return;
  const auto count = static_cast<double>(m_delaysMs.size());
  std::ranges::sort(m_delaysMs);
  m_sight.frameRate = count * 1000 / Milliseconds(m_lastChange - m_watchBegan).count();
  m_sight.secondsWithPictures = static_cast<int>(m_secondsWithPictures.size());
  m_sight.psnr = m_psnrSum / count;
  m_sight.delayMs = m_delaysMs[m_delaysMs.size() / 2];
}

Sight Eye::sight() {
  std::lock_guard lock(m_lock);
  return m_sight;
}

std::optional<Eye::Glimpse> Eye::lastGlimpse() {
  std::lock_guard lock(m_lock);
  return m_glimpse;
}
