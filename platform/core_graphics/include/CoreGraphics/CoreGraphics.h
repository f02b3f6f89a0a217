// Displays, windows, the pointer and the keys, as far as the code uses them. What is behind them is
// simulated: platform/simulated_desktop.h. Places are in points, from the top left of the main display.
#pragma once

#include <CoreFoundation/CoreFoundation.h>

typedef int32_t CGError;
enum { kCGErrorSuccess = 0, kCGErrorFailure = 1000, kCGErrorIllegalArgument = 1001 };

// Geometry

#if __has_include(<CoreFoundation/CFCGTypes.h>)
#include <CoreFoundation/CFCGTypes.h>  // GNUstep's own, since its version 1.31
#else
typedef double CGFloat;
typedef struct CGPoint {
  CGFloat x;
  CGFloat y;
} CGPoint;
typedef struct CGSize {
  CGFloat width;
  CGFloat height;
} CGSize;
typedef struct CGRect {
  CGPoint origin;
  CGSize size;
} CGRect;
#endif

CF_EXPORT const CGRect CGRectNull;
CF_EXPORT CGSize CGSizeMake(CGFloat width, CGFloat height);
CF_EXPORT CGRect CGRectOffset(CGRect rect, CGFloat dx, CGFloat dy);
CF_EXPORT bool CGRectMakeWithDictionaryRepresentation(CFDictionaryRef dictionary, CGRect* rect);

// Images. Those of displays and windows have padded rows.

typedef struct CGImage* CGImageRef;
typedef struct CGDataProvider* CGDataProviderRef;

CF_EXPORT size_t CGImageGetWidth(CGImageRef image);
CF_EXPORT size_t CGImageGetHeight(CGImageRef image);
CF_EXPORT size_t CGImageGetBitsPerComponent(CGImageRef image);
CF_EXPORT size_t CGImageGetBitsPerPixel(CGImageRef image);
CF_EXPORT size_t CGImageGetBytesPerRow(CGImageRef image);
CF_EXPORT CGDataProviderRef CGImageGetDataProvider(CGImageRef image);
CF_EXPORT CFDataRef CGDataProviderCopyData(CGDataProviderRef provider);

// Displays

typedef uint32_t CGDirectDisplayID;
typedef uint32_t CGOpenGLDisplayMask;
typedef int32_t CGWindowLevel;

CF_EXPORT CGDirectDisplayID CGMainDisplayID(void);
CF_EXPORT CGImageRef CGDisplayCreateImage(CGDirectDisplayID display);
CF_EXPORT bool CGDisplayUsesOpenGLAcceleration(CGDirectDisplayID display);
CF_EXPORT CGOpenGLDisplayMask CGDisplayIDToOpenGLDisplayMask(CGDirectDisplayID display);
CF_EXPORT CGError CGDisplayCapture(CGDirectDisplayID display);
CF_EXPORT CGError CGDisplayRelease(CGDirectDisplayID display);
CF_EXPORT CGWindowLevel CGShieldingWindowLevel(void);

// Changes. The callbacks come on the thread that makes the change; removing one waits for it.

typedef struct {
  int32_t dX;
  int32_t dY;
} CGScreenUpdateMoveDelta;
typedef uint32_t CGDisplayChangeSummaryFlags;
enum { kCGDisplayBeginConfigurationFlag = 1 };

typedef void (*CGScreenRefreshCallback)(uint32_t count, const CGRect* rects, void* context);
// The rectangles are where the pixels were.
typedef void (*CGScreenUpdateMoveCallback)(CGScreenUpdateMoveDelta delta, size_t count, const CGRect* rects,
                                           void* context);
typedef void (*CGDisplayReconfigurationCallBack)(CGDirectDisplayID display, CGDisplayChangeSummaryFlags flags,
                                                 void* context);

CF_EXPORT CGError CGRegisterScreenRefreshCallback(CGScreenRefreshCallback callback, void* context);
CF_EXPORT void CGUnregisterScreenRefreshCallback(CGScreenRefreshCallback callback, void* context);
CF_EXPORT CGError CGScreenRegisterMoveCallback(CGScreenUpdateMoveCallback callback, void* context);
CF_EXPORT void CGScreenUnregisterMoveCallback(CGScreenUpdateMoveCallback callback, void* context);
CF_EXPORT CGError CGDisplayRegisterReconfigurationCallback(CGDisplayReconfigurationCallBack callback,
                                                           void* context);
CF_EXPORT CGError CGDisplayRemoveReconfigurationCallback(CGDisplayReconfigurationCallBack callback,
                                                         void* context);

// Windows

typedef uint32_t CGWindowID;
enum { kCGNullWindowID = 0 };
typedef uint32_t CGWindowListOption;
enum {
  kCGWindowListOptionOnScreenOnly = 1,
  kCGWindowListOptionOnScreenAboveWindow = 2,
  kCGWindowListOptionIncludingWindow = 8,
  kCGWindowListExcludeDesktopElements = 16,
};
typedef uint32_t CGWindowImageOption;
enum { kCGWindowImageBoundsIgnoreFraming = 1 };

// The keys of a window's description. A window may have no name.
CF_EXPORT const CFStringRef kCGWindowNumber;
CF_EXPORT const CFStringRef kCGWindowName;
CF_EXPORT const CFStringRef kCGWindowLayer;
CF_EXPORT const CFStringRef kCGWindowBounds;

// Returns the windows' descriptions, from front to back.
CF_EXPORT CFArrayRef CGWindowListCopyWindowInfo(CGWindowListOption options, CGWindowID window);
// `windows` holds the ids as plain words. Unknown ones are left out.
CF_EXPORT CFArrayRef CGWindowListCreateDescriptionFromArray(CFArrayRef windows);
// Makes a picture only of one window within its own bounds: CGRectNull and
// kCGWindowListOptionIncludingWindow.
CF_EXPORT CGImageRef CGWindowListCreateImage(CGRect bounds, CGWindowListOption options, CGWindowID window,
                                             CGWindowImageOption imageOptions);

// The pointer and the keys

typedef struct __CGEvent* CGEventRef;
typedef struct __CGEventSource* CGEventSourceRef;
typedef uint16_t CGKeyCode;
typedef enum { kCGEventSourceStateHIDSystemState = 1 } CGEventSourceStateID;

CF_EXPORT CGEventRef CGEventCreate(CGEventSourceRef source);
CF_EXPORT CGPoint CGEventGetLocation(CGEventRef event);
// Whether the key is down.
CF_EXPORT bool CGEventSourceKeyState(CGEventSourceStateID state, CGKeyCode key);
