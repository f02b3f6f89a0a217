#pragma once

#include <atomic>
#include <functional>
#include <thread>

#include "platform/simulated_views.h"
#include "testing/pictures/picture.h"

// A view of the platform, whose pixels are read back whenever it shows something new. The main thread has to
// run its loop.
class WatchedView {
 public:
  using Watcher = std::function<void(const pictures::Picture&)>;

  WatchedView(int width, int height, Watcher watcher)
      : m_view(width, height), m_watcher(std::move(watcher)) {}
  ~WatchedView();

  void* handle() const { return m_view.handle(); }

 private:
  void watch();

  const simulated_views::View m_view;
  const Watcher m_watcher;
  std::atomic<bool> m_isWatched = true;
  std::thread m_thread{&WatchedView::watch, this};
};
