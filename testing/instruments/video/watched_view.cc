/*
 * Polls a platform view from its own thread and hands what it shows to the watcher in I420;
 * pictures replaced within one 5 ms pause can go unseen.
 */
#include "testing/instruments/video/watched_view.h"

#include <libyuv.h>

#include <utility>

using namespace std::chrono_literals;

WatchedView::~WatchedView() {
  m_isWatched = false;
  m_thread.join();
}

void WatchedView::watch() {
  for (int flushes = 0; m_isWatched; std::this_thread::sleep_for(5ms)) {
    const simulated_views::Flushed shown = m_view.read();
    // An unchanged flush count means that this picture has already been passed on.
    if (shown.pixels.empty() || std::exchange(flushes, shown.count) == shown.count) continue;
    pictures::Picture picture(shown.width, shown.height);
    libyuv::ARGBToI420(shown.pixels.data(), shown.width * 4, picture.plane(0), picture.width,
                       picture.plane(1), picture.plane_width(1), picture.plane(2), picture.plane_width(2),
                       shown.width, shown.height);
    m_watcher(picture);
  }
}
