#include <CoreGraphics/CoreGraphics.h>
#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <OpenGL/OpenGL.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <utility>
#include <vector>

#include "platform/cf_object.h"
#include "platform/drawable.h"
#include "platform/living_objects.h"

struct _CGLPixelFormatObject {
  CGOpenGLDisplayMask display = 0;
};

struct _CGLContextObject {
  EGLContext mesa = EGL_NO_CONTEXT;
  EGLSurface surface = EGL_NO_SURFACE;
  int width = 0;  // of the surface
  int height = 0;
  CGDirectDisplayID display = 0;
  bool isFullScreen = false;
  platform::Flushed back;  // takes the next flush, while others read the last one
  platform::Living<platform::Kind::kGlContext> living;

  std::mutex lock;  // for what follows
  int wantedWidth = 1;
  int wantedHeight = 1;
  platform::Flushed front;
};

namespace {

thread_local CGLContextObj current = nullptr;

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

// Mesa's renderer in software, whatever screen and graphics card the machine has.
EGLDisplay findDisplay() {
  const auto queryDevices =
      reinterpret_cast<PFNEGLQUERYDEVICESEXTPROC>(eglGetProcAddress("eglQueryDevicesEXT"));
  const auto queryDeviceString =
      reinterpret_cast<PFNEGLQUERYDEVICESTRINGEXTPROC>(eglGetProcAddress("eglQueryDeviceStringEXT"));
  EGLint count = 0;
  queryDevices(0, nullptr, &count);
  std::vector<EGLDeviceEXT> devices(count);
  queryDevices(count, devices.data(), &count);
  for (const EGLDeviceEXT device : devices) {
    if (std::strstr(queryDeviceString(device, EGL_EXTENSIONS), "EGL_MESA_device_software"))
      return eglGetPlatformDisplay(EGL_PLATFORM_DEVICE_EXT, device, nullptr);
  }
  return EGL_NO_DISPLAY;
}

// Without Mesa there is no display, and every operation fails.
struct Renderer {
  Renderer() {
    eglInitialize(display, nullptr, nullptr);
    constexpr EGLint kAttributes[] = {
        EGL_SURFACE_TYPE, EGL_PBUFFER_BIT, EGL_RENDERABLE_TYPE, EGL_OPENGL_BIT, EGL_ALPHA_SIZE, 8, EGL_NONE};
    EGLint count = 0;
    eglChooseConfig(display, kAttributes, &config, 1, &count);
    drawOnce();
    std::atexit([] { mesaUsers.close(); });
  }

  // Mesa and its compiler register functions that take them apart, some when a picture is first drawn and
  // read. Ours has to run before all of them, so it's registered after that.
  void drawOnce() const {
    const EGLContext context = createContext();
    const EGLSurface surface = createSurface(1, 1);
    eglMakeCurrent(display, surface, surface, context);
    glRecti(-1, -1, 1, 1);
    uint32_t pixel = 0;
    glReadPixels(0, 0, 1, 1, GL_BGRA, GL_UNSIGNED_BYTE, &pixel);
    eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    eglDestroySurface(display, surface);
    eglDestroyContext(display, context);
  }

  EGLContext createContext() const {
    eglBindAPI(EGL_OPENGL_API);
    return eglCreateContext(display, config, EGL_NO_CONTEXT, nullptr);
  }

  EGLSurface createSurface(int width, int height) const {
    const EGLint size[] = {EGL_WIDTH, width, EGL_HEIGHT, height, EGL_NONE};
    return eglCreatePbufferSurface(display, config, size);
  }

  const EGLDisplay display = findDisplay();
  EGLConfig config = nullptr;
};

// Only for those who have entered.
const Renderer& renderer() {
  static const Renderer renderer;
  return renderer;
}

void unbind() {
  if (!current) return;
  eglMakeCurrent(renderer().display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
  current = nullptr;
  mesaUsers.leave();
}

// A thread that ends with a context would keep it from all others.
struct UnbindAtEnd {
  ~UnbindAtEnd() { unbind(); }
};

bool bind(CGLContextObj context) {
  std::unique_lock hold(context->lock);
  const int width = context->wantedWidth;
  const int height = context->wantedHeight;
  hold.unlock();
  const bool fits = context->width == width && context->height == height;
  if (context == current && fits) return true;

  unbind();
  if (!mesaUsers.enter()) return false;
  const EGLDisplay display = renderer().display;
  if (!fits) {
    eglDestroySurface(display, context->surface);
    context->surface = renderer().createSurface(width, height);
    context->width = width;
    context->height = height;
  }
  if (!context->surface || !eglMakeCurrent(display, context->surface, context->surface, context->mesa)) {
    mesaUsers.leave();
    return false;
  }
  current = context;
  [[maybe_unused]] thread_local const UnbindAtEnd unbindAtEnd;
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
  if (!mesaUsers.enter()) return kCGLBadAlloc;
  const EGLContext mesa = renderer().createContext();
  mesaUsers.leave();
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
    eglDestroySurface(renderer().display, context->surface);
    eglDestroyContext(renderer().display, context->mesa);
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
  if (!context || context != current) return kCGLBadContext;
  platform::Flushed& back = context->back;
  back.width = context->width;
  back.height = context->height;
  back.pixels.resize(size_t{4} * back.width * back.height);
  glPixelStorei(GL_PACK_INVERT_MESA, GL_TRUE);  // from the top
  glReadPixels(0, 0, back.width, back.height, GL_BGRA, GL_UNSIGNED_BYTE, back.pixels.data());
  glPixelStorei(GL_PACK_INVERT_MESA, GL_FALSE);
  std::scoped_lock hold(context->lock);
  back.count = context->front.count + 1;
  std::swap(context->front, back);
  return kCGLNoError;
}

namespace platform {

void resizeDrawable(CGLContextObj context, int width, int height) {
  // A view may be empty, or even have a negative size.
  std::scoped_lock hold(context->lock);
  context->wantedWidth = std::max(width, 1);
  context->wantedHeight = std::max(height, 1);
}

Flushed lastFlushed(CGLContextObj context) {
  std::scoped_lock hold(context->lock);
  return context->front;
}

}  // namespace platform
