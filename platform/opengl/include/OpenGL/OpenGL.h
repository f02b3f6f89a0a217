// OpenGL contexts. Unlike at home, one must not be current on any other thread when it's destroyed.
#pragma once

#include <MacTypes.h>
#include <OpenGL/gl.h>

typedef struct _CGLContextObject* CGLContextObj;
typedef struct _CGLPixelFormatObject* CGLPixelFormatObj;
typedef enum { kCGLNoError = 0, kCGLBadContext = 10004, kCGLBadAlloc = 10016 } CGLError;

// A list of them ends with 0. The mask follows kCGLPFADisplayMask.
typedef uint32_t CGLPixelFormatAttribute;
enum { kCGLPFAFullScreen = 54, kCGLPFADisplayMask = 84 };

CF_EXPORT CGLError CGLChoosePixelFormat(const CGLPixelFormatAttribute* attributes, CGLPixelFormatObj* format,
                                        GLint* screens);
CF_EXPORT CGLError CGLDestroyPixelFormat(CGLPixelFormatObj format);
CF_EXPORT CGLError CGLCreateContext(CGLPixelFormatObj format, CGLContextObj share, CGLContextObj* context);
CF_EXPORT CGLError CGLDestroyContext(CGLContextObj context);
// Sets the context of the calling thread; null is none.
CF_EXPORT CGLError CGLSetCurrentContext(CGLContextObj context);
CF_EXPORT CGLContextObj CGLGetCurrentContext(void);
// Shows what the context has drawn. It must be current.
CF_EXPORT CGLError CGLFlushDrawable(CGLContextObj context);
