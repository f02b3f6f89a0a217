/*
 * Keeps the windows in a list from front to back, and describes them in CoreFoundation's types.
 * openWindow inserts at the head and the listing walks from there, so the result has the same
 * order. Each listing holds the lock from start to end, so it shows the windows as they were at
 * one moment. The arrays and images returned are the caller's to release.
 */
#include "desktop.h"
#include "platform/cf_object.h"

using platform::makeNumber;
using platform::Retained;
using simulated_desktop::LockedDesktop;
using simulated_desktop::Window;
using simulated_desktop::WindowState;

const CFStringRef kCGWindowNumber = CFSTR("kCGWindowNumber");
const CFStringRef kCGWindowName = CFSTR("kCGWindowName");
const CFStringRef kCGWindowLayer = CFSTR("kCGWindowLayer");
const CFStringRef kCGWindowBounds = CFSTR("kCGWindowBounds");

namespace {

Retained<> describe(CGRect rect) {
  const auto number = [](CGFloat value) {
    return Retained<>::adopt(CFNumberCreate(kCFAllocatorDefault, kCFNumberDoubleType, &value));
  };
  return platform::makeDictionary({{CFSTR("X"), number(rect.origin.x)},
                                   {CFSTR("Y"), number(rect.origin.y)},
                                   {CFSTR("Width"), number(rect.size.width)},
                                   {CFSTR("Height"), number(rect.size.height)}});
}

Retained<> describe(const Window& window) {
  const auto description = platform::makeDictionary({{kCGWindowNumber, makeNumber(window.id)},
                                                     {kCGWindowLayer, makeNumber(window.layer)},
                                                     {kCGWindowBounds, describe(window.bounds)}});
  if (window.title) {
    // The cast needs makeDictionary's result to be mutable. Without a title the key is absent,
    // which a reader can tell from an empty title.
    CFDictionarySetValue(const_cast<CFMutableDictionaryRef>(description.get()), kCGWindowName,
                         platform::makeString(*window.title).get());
  }
  return description;
}

}  // namespace

bool CGRectMakeWithDictionaryRepresentation(CFDictionaryRef dictionary, CGRect* rect) {
  const auto read = [&](CFStringRef key, CGFloat& value) {
    const auto number = static_cast<CFNumberRef>(CFDictionaryGetValue(dictionary, key));
    return number && CFNumberGetValue(number, kCFNumberDoubleType, &value);
  };
  // Stops at the first value that is missing or can't be converted; those read before it have
  // already been written to the rectangle.
  return read(CFSTR("X"), rect->origin.x) && read(CFSTR("Y"), rect->origin.y) &&
         read(CFSTR("Width"), rect->size.width) && read(CFSTR("Height"), rect->size.height);
}

CFArrayRef CGWindowListCopyWindowInfo(CGWindowListOption options, CGWindowID id) {
  const LockedDesktop desktop;
  std::vector<Retained<>> descriptions;
  for (const auto& [window, surface] : desktop->windows) {
    // With windows 7, 5 and 3 from the front, asking for those above 5 gives 7, and with the
    // including option 7 and 5. An id that no window has never ends the walk, so the whole list is
    // gone through.
    const bool isLast = options & kCGWindowListOptionOnScreenAboveWindow && window.id == id;
    const bool isLeftOut = (options & kCGWindowListOptionOnScreenOnly && !window.isOnScreen) ||
                           (options & kCGWindowListExcludeDesktopElements && window.layer < 0) ||
                           (isLast && !(options & kCGWindowListOptionIncludingWindow));
    if (!isLeftOut) descriptions.push_back(describe(window));
    // Ends the walk even when the window itself was left out, for example as off screen.
    if (isLast) break;
  }
  return platform::makeArray(descriptions).leak();
}

CFArrayRef CGWindowListCreateDescriptionFromArray(CFArrayRef ids) {
  const LockedDesktop desktop;
  std::vector<Retained<>> descriptions;
  for (CFIndex i = 0; i < CFArrayGetCount(ids); ++i) {
    // The array holds the bare ids in place of pointers, not CFNumbers.
    const auto id = static_cast<CGWindowID>(reinterpret_cast<uintptr_t>(CFArrayGetValueAtIndex(ids, i)));
    // Unknown ids are skipped, so the result can be shorter than the list asked for.
    if (const WindowState* window = desktop->findWindow(id)) descriptions.push_back(describe(window->info));
  }
  return platform::makeArray(descriptions).leak();
}

// Gives the whole window, whatever rectangle and options are asked for, and whether or not it is
// on screen.
CGImageRef CGWindowListCreateImage(CGRect, CGWindowListOption, CGWindowID id, CGWindowImageOption) {
  const LockedDesktop desktop;
  WindowState* const window = desktop->findWindow(id);
  return window ? createImage(window->surface.canvas(), window->info.bitsPerPixel) : nullptr;
}

namespace simulated_desktop {

void openWindow(const Window& window) {
  // Comes before the lock, as closeWindow takes it too.
  closeWindow(window.id);
  const CGSize size = window.bounds.size;
  const LockedDesktop desktop;
  desktop->windows.insert(desktop->windows.begin(),
                          {window, Surface(static_cast<int>(size.width), static_cast<int>(size.height))});
}

void drawWindow(CGWindowID id, const Painter& paint) {
  const LockedDesktop desktop;
  // The painter runs under the lock, and no refresh is reported.
  if (WindowState* const window = desktop->findWindow(id)) paint(window->surface.canvas());
}

void closeWindow(CGWindowID id) {
  std::erase_if(LockedDesktop()->windows, [&](const WindowState& window) { return window.info.id == id; });
}

}  // namespace simulated_desktop
