// Views for programs in plain C++. The renderer puts its own view into one only while the main thread runs
// its loop: platform/main_loop.h.
#pragma once

#include "platform/drawable.h"

namespace simulated_views {

using platform::Flushed;

// What the frontmost OpenGL view inside an NSView has shown last; without pixels when there is none. Callable
// from any thread.
Flushed readView(void* view);

// Does the same for the window that was ordered to the front last, while it is there.
Flushed readFrontWindow();

// Holds one reference to a new NSView.
class View {
 public:
  View(int width, int height);
  View(const View&) = delete;
  ~View();

  // The NSView.
  void* handle() const { return m_view; }
  // Call it on the main thread.
  void resize(int width, int height);
  Flushed read() const { return readView(m_view); }
  int subviewCount() const;
  int retainCount() const;

 private:
  void* const m_view;
};

}  // namespace simulated_views
