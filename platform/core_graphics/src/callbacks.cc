/*
 * Keeps three lists of callbacks, each entry with the context it was registered with, for screen
 * refreshes, moves and reconfigurations. The CG functions add and remove entries, and the report
 * functions call them on the reporting thread before they return. One lock serves all three lists,
 * so two threads never run these callbacks at the same time.
 */
#include <algorithm>
#include <atomic>
#include <utility>

#include "desktop.h"

namespace {

// Held while callbacks run. They may register and remove callbacks themselves.
std::recursive_mutex callbackLock;
std::atomic<bool> isRefusing = false;

template <typename Callback>
class Callbacks {
 public:
  CGError add(Callback callback, void* context) {
    // Only new registrations fail: callbacks already listed are still called.
    if (isRefusing) return kCGErrorFailure;
    std::scoped_lock hold(callbackLock);
    m_entries.emplace_back(callback, context);
    return kCGErrorSuccess;
  }

  CGError remove(Callback callback, void* context) {
    std::scoped_lock hold(callbackLock);
    // Erases every equal pair: one registered twice is gone after one removal, and a second
    // removal fails.
    return std::erase(m_entries, Entry(callback, context)) != 0 ? kCGErrorSuccess : kCGErrorIllegalArgument;
  }

  void call(auto... arguments) {
    std::scoped_lock hold(callbackLock);
    // Goes through a copy, since a callback that adds or removes entries would invalidate the
    // loop. One removed meanwhile is still called in this round, and one added waits for the next.
    for (const auto& [callback, context] : std::vector(m_entries)) callback(arguments..., context);
  }

 private:
  using Entry = std::pair<Callback, void*>;
  std::vector<Entry> m_entries;
};

[[clang::no_destroy]] Callbacks<CGScreenRefreshCallback> refreshes;
[[clang::no_destroy]] Callbacks<CGScreenUpdateMoveCallback> moves;
[[clang::no_destroy]] Callbacks<CGDisplayReconfigurationCallBack> reconfigurations;

}  // namespace

CGError CGRegisterScreenRefreshCallback(CGScreenRefreshCallback callback, void* context) {
  return refreshes.add(callback, context);
}

void CGUnregisterScreenRefreshCallback(CGScreenRefreshCallback callback, void* context) {
  refreshes.remove(callback, context);
}

CGError CGScreenRegisterMoveCallback(CGScreenUpdateMoveCallback callback, void* context) {
  return moves.add(callback, context);
}

void CGScreenUnregisterMoveCallback(CGScreenUpdateMoveCallback callback, void* context) {
  moves.remove(callback, context);
}

CGError CGDisplayRegisterReconfigurationCallback(CGDisplayReconfigurationCallBack callback, void* context) {
  return reconfigurations.add(callback, context);
}

CGError CGDisplayRemoveReconfigurationCallback(CGDisplayReconfigurationCallBack callback, void* context) {
  return reconfigurations.remove(callback, context);
}

namespace simulated_desktop {

void refuseCallbacks(bool refuse) { isRefusing = refuse; }
// The callbacks get a pointer to this parameter, good only during the call.
void reportRefresh(CGRect rect) { refreshes.call(1u, &rect); }
void reportMove(CGRect rect, CGScreenUpdateMoveDelta delta) { moves.call(delta, size_t{1}, &rect); }

void reportReconfiguration(const std::set<CGDirectDisplayID>& displays, CGDisplayChangeSummaryFlags flags) {
  for (const CGDirectDisplayID display : displays) reconfigurations.call(display, flags);
}

}  // namespace simulated_desktop
