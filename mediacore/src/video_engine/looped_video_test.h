#pragma once

#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <optional>

#include "system_wrappers/tick_time.h"
#include "testing/looped_video/looped_video.h"
#include "testing/pictures/patterns.h"

namespace vocta::media {

// An engine that calls itself, on a clock that moves with each picture.
class LoopedVideoTest : public testing::Test {
 protected:
  static constexpr int kFrameMs = 67;

  LoopedVideo& video() { return *m_video; }
  void create(const std::string& settings = "") { m_video.emplace(settings); }

  // Sends small pictures from the application's source, and shows user 7.
  void startCall(const std::string& settings = "") {
    create(settings);
    video().useSource();
    video()->setCodecResolution(320, 180);
    video()->setMaxVideoBitrate(400'000);
    video().show(7);
    ASSERT_EQ(video()->startCapture(nullptr), 0);
  }

  // Moves the clock by one picture's time, takes a picture and carries the packets.
  void step() {
    VoctaRTC::TickTime::AdvanceFakeClock(kFrameMs);
    m_shoot();
    for (LoopedVideo::Packet& packet : video().carry()) m_sent.push_back(std::move(packet));
  }

  template <class Condition>
  [[nodiscard]] bool runUntil(Condition condition) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(200);
    while (!condition() && std::chrono::steady_clock::now() < end) step();
    return condition();
  }

  [[nodiscard]] bool seesMore(uint32_t uid, int frames = 3) {
    const int wanted = video().seen(uid).frames + frames;
    return runUntil([&] { return video().seen(uid).frames >= wanted; });
  }

  int timesHeard(const std::string& event) { return std::ranges::count(video().heard().events, event); }
  bool wasReported(VideoStatus status) { return std::ranges::count(video().heard().statuses, status) > 0; }

  int m_number = 0;
  int m_rotation = 0;
  std::function<void()> m_shoot = [this] {
    video().deliver(pictures::MovingBox(320, 180, ++m_number), m_rotation);
  };
  std::vector<LoopedVideo::Packet> m_sent;

 private:
  const VoctaRTC::ScopedFakeClock m_clock;
  std::optional<LoopedVideo> m_video;
};

}  // namespace vocta::media
