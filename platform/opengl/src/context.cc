#include <CoreGraphics/CoreGraphics.h>
#include <OpenGL/OpenGL.h>
// This comes after those: it includes OpenGL's header too, but without the extensions.
#include <GL/osmesa.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <mutex>

#include "platform/cf_object.h"
#include "platform/drawable.h"
#include "platform/living_objects.h"

struct _CGLPixelFormatObject {
  CGOpenGLDisplayMask display = 0;
};

struct _CGLContextObject {
  OSMesaContext mesa = nullptr;
  CGDirectDisplayID display = 0;
  bool isFullScreen = false;
  platform::Flushed back;  // Mesa writes it when the context is flushed
  platform::Living<platform::Kind::kGlContext> living;

  std::mutex lock;  // for what follows
  int wantedWidth = 1;
  int wantedHeight = 1;
  platform::Flushed front;
};

namespace {

thread_local CGLContextObj current = nullptr;

// Mesa draws on the calling thread: its own threads aren't clean under the thread sanitizer. Set before any
// thread runs that could read the environment.
[[maybe_unused]] const int kNoMesaThreads = setenv("LP_NUM_THREADS", "0", /*replace=*/0);

// Mesa takes itself apart when the process ends, though a call may still be drawing. Before that, those who
// use it get to finish, and nobody new is let in.
class MesaUsers {
 public:
  bool enter() {
    std::scoped_lock hold(m_lock);
    if (!m_isClosed) ++m_count;
    return !m_isClosed;
  }
  void leave() {
    std::scoped_lock hold(m_lock);
    --m_count;
    m_changed.notify_all();
  }
  // The limit is for a thread that keeps its context current.
  void close() {
    std::unique_lock hold(m_lock);
    m_isClosed = true;
    m_changed.wait_for(hold, std::chrono::seconds(10), [this] { return m_count == 0; });
  }

 private:
  std::mutex m_lock;
  std::condition_variable m_changed;
  int m_count = 0;
  bool m_isClosed = false;
};
[[clang::no_destroy]] MesaUsers mesaUsers;

// Mesa flushes into the buffer of the context that it leaves, so this comes before that buffer changes.
void unbind() {
  if (!current) return;
  OSMesaMakeCurrent(nullptr, nullptr, 0, 0, 0);
  current = nullptr;
  mesaUsers.leave();
}

// Returns null when it fails.
OSMesaContext createMesaContext() {
  if (!mesaUsers.enter()) return nullptr;
  const OSMesaContext mesa = OSMesaCreateContextExt(OSMESA_BGRA, 0, 0, 0, nullptr);
  // Mesa has just registered its own function, so this one runs first.
  [[maybe_unused]] static const int registered = std::atexit([] {
    unbind();
    mesaUsers.close();
  });
  mesaUsers.leave();
  return mesa;
}

bool bind(CGLContextObj context) {
  platform::Flushed& back = context->back;
  std::unique_lock hold(context->lock);
  if (context == current && back.width == context->wantedWidth && back.height == context->wantedHeight)
    return true;
  back.width = context->wantedWidth;
  back.height = context->wantedHeight;
  hold.unlock();

  unbind();
  back.pixels.resize(size_t{4} * back.width * back.height);
  if (!mesaUsers.enter()) return false;
  if (!OSMesaMakeCurrent(context->mesa, back.pixels.data(), GL_UNSIGNED_BYTE, back.width, back.height)) {
    mesaUsers.leave();
    return false;
  }
  OSMesaPixelStore(OSMESA_Y_UP, 0);
  current = context;
  return true;
}

// A full-screen context's frame buffer is the display's.
bool bindToDisplay(CGLContextObj context) {
  const auto image = platform::Retained<CGImageRef>::adopt(CGDisplayCreateImage(context->display));
  if (!image.get()) return bind(context);
  const auto width = static_cast<int>(CGImageGetWidth(image.get()));
  const auto height = static_cast<int>(CGImageGetHeight(image.get()));
  platform::resizeDrawable(context, width, height);
  if (!bind(context)) return false;

  const auto data =
      platform::Retained<CFDataRef>::adopt(CGDataProviderCopyData(CGImageGetDataProvider(image.get())));
  glPixelStorei(GL_UNPACK_ROW_LENGTH, static_cast<GLint>(CGImageGetBytesPerRow(image.get()) / 4));
  glWindowPos2i(0, height);
  glPixelZoom(1, -1);
  glDrawPixels(width, height, GL_BGRA, GL_UNSIGNED_BYTE, CFDataGetBytePtr(data.get()));
  return true;
}

}  // namespace

CGLError CGLChoosePixelFormat(const CGLPixelFormatAttribute* attributes, CGLPixelFormatObj* format,
                              GLint* screens) {
  *format = new _CGLPixelFormatObject;
  *screens = 1;
  for (; *attributes != 0; ++attributes) {
    if (*attributes == kCGLPFADisplayMask) (*format)->display = *++attributes;
  }
  return kCGLNoError;
}

CGLError CGLDestroyPixelFormat(CGLPixelFormatObj format) {
  delete format;
  return kCGLNoError;
}

CGLError CGLCreateContext(CGLPixelFormatObj format, CGLContextObj, CGLContextObj* context) {
  *context = nullptr;
  const OSMesaContext mesa = createMesaContext();
  if (!mesa) return kCGLBadAlloc;
  *context = new _CGLContextObject;
  (*context)->mesa = mesa;
  (*context)->display = format ? format->display : 0;
  return kCGLNoError;
}

CGLError CGLDestroyContext(CGLContextObj context) {
  if (!context) return kCGLBadContext;
  if (context == current) unbind();
  if (mesaUsers.enter()) {
    OSMesaDestroyContext(context->mesa);
    mesaUsers.leave();
  }
  delete context;
  return kCGLNoError;
}

// Only old systems have it, so no header declares it: it's looked up by name.
CF_EXPORT CGLError CGLSetFullScreen(CGLContextObj context) {
  if (!context) return kCGLBadContext;
  context->isFullScreen = true;
  return kCGLNoError;
}

CGLError CGLSetCurrentContext(CGLContextObj context) {
  if (!context) {
    unbind();
    return kCGLNoError;
  }
  return (context->isFullScreen ? bindToDisplay(context) : bind(context)) ? kCGLNoError : kCGLBadContext;
}

CGLContextObj CGLGetCurrentContext() { return current; }

CGLError CGLFlushDrawable(CGLContextObj context) {
  if (!context) return kCGLBadContext;
  if (context == current) glFlush();
  ++context->back.count;
  std::scoped_lock hold(context->lock);
  context->front = context->back;
  return kCGLNoError;
}

namespace platform {

void resizeDrawable(CGLContextObj context, int width, int height) {
  // Mesa refuses a drawable without pixels.
  std::scoped_lock hold(context->lock);
  context->wantedWidth = std::max(width, 1);
  context->wantedHeight = std::max(height, 1);
}

Flushed lastFlushed(CGLContextObj context) {
  std::scoped_lock hold(context->lock);
  return context->front;
}

}  // namespace platform
