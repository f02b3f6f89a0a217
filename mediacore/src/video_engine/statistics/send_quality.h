#pragma once

#include <cstdint>
#include <mutex>
#include <optional>

#include "system_wrappers/tick_time.h"

namespace vocta::media {

// Whether what is sent is good or bad. It is bad once the encoder's scores have been low for half a second.
// Callable from any thread.
class SendQuality {
 public:
  static constexpr int kBad = 0;
  static constexpr int kGood = 1;

  void reset() {
    std::scoped_lock hold(m_lock);
    m_level = kGood;
    m_badSinceMs.reset();
  }

  // Returns the new level, when the score changes it.
  std::optional<int> onScore(int score) {
    if (score < 1) return std::nullopt;
    std::scoped_lock hold(m_lock);
    const int before = m_level;
    const int64_t nowMs = VoctaRTC::TickTime::Milliseconds();
    if (score >= kLowestGoodScore) {
      m_badSinceMs.reset();
      m_level = kGood;
    } else if (!m_badSinceMs) {
      m_badSinceMs = nowMs;
    } else if (nowMs - *m_badSinceMs >= kPatienceMs) {
      m_level = kBad;
    }
    return m_level != before ? std::optional(m_level) : std::nullopt;
  }

 private:
  static constexpr int kLowestGoodScore = 81;
  static constexpr int64_t kPatienceMs = 500;

  std::mutex m_lock;
  int m_level = kGood;
  std::optional<int64_t> m_badSinceMs;
};

}  // namespace vocta::media
