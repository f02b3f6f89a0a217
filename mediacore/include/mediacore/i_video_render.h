// For applications that draw video themselves: first give an ExternalRenderFactory to
// registerVideoRenderFactory, then set up views, and the engine asks it for one renderer for each stream that
// has a view. Without a factory, a view that isn't the platform's crashes. Once the factory is taken out,
// its renderers go on until their `release`, and its views get no new ones until there is a factory again.
//
// Without a new interface version only constants are added here, and what the engine provides: operations at
// the end of IVideoFrame and of ExternalRenderViewListener, fields at the end of ExternalRenderContext.
#pragma once

#include <cstdint>

namespace vocta::media {

// A picture in planar YUV 4:2:0.
class IVideoFrame {
 public:
  enum PLANE_TYPE : int32_t { Y_PLANE = 0, U_PLANE = 1, V_PLANE = 2 };

  // Packed pixels are named as little-endian words: ARGB lies in memory as blue, green, red, alpha.
  enum VIDEO_TYPE : int32_t {
    VIDEO_TYPE_UNKNOWN = 0,
    VIDEO_TYPE_I420 = 1,
    VIDEO_TYPE_IYUV = 2,
    VIDEO_TYPE_RGB24 = 3,
    VIDEO_TYPE_ABGR = 4,
    VIDEO_TYPE_ARGB = 5,
    VIDEO_TYPE_ARGB4444 = 6,
    VIDEO_TYPE_RGB565 = 7,
    VIDEO_TYPE_ARGB1555 = 8,
    VIDEO_TYPE_YUY2 = 9,
    VIDEO_TYPE_YV12 = 10,
    VIDEO_TYPE_UYVY = 11,
    VIDEO_TYPE_MJPG = 12,
    VIDEO_TYPE_NV21 = 13,
    VIDEO_TYPE_NV12 = 14,
    VIDEO_TYPE_BGRA = 15,
    VIDEO_TYPE_RGBA = 16,
  };

  // Ends a frame that came from copyFrame. The frame that renderFrame gets belongs to the engine.
  virtual void release() = 0;
  virtual const uint8_t* buffer(PLANE_TYPE plane) const = 0;
  // Copies the picture into *destination, which is null or an earlier copy; for null a new frame is made.
  // Returns 0, or -1.
  virtual int32_t copyFrame(IVideoFrame** destination) const = 0;
  // `stride` is the length of a row of `buffer` in bytes, 0 for rows without padding. Returns a negative
  // value on failure.
  virtual int32_t convertFrame(VIDEO_TYPE type, int32_t stride, uint8_t* buffer) const = 0;
  virtual int32_t allocated_size(PLANE_TYPE plane) const = 0;
  virtual int32_t stride(PLANE_TYPE plane) const = 0;
  virtual int32_t width() const = 0;
  virtual int32_t height() const = 0;
  // RTP time, 90 kHz; 0 in the preview.
  virtual uint32_t timestamp() const = 0;
  virtual int64_t render_time_ms() const = 0;
  virtual bool IsZeroSize() const = 0;

 protected:
  ~IVideoFrame() = default;
};

// How a renderer tells the engine about its view. Callable from any thread until the renderer is released.
class ExternalRenderViewListener {
 public:
  // In a communication call of three or four people the size decides whether a user's large or small stream
  // is asked for, unless the application chose the small one. Until told, it is 640 x 480.
  virtual void onViewSizeChanged(int width, int height) = 0;
  // The renderer still gets pictures, until the application gives the user another view.
  virtual void onViewDestroyed() = 0;

 protected:
  ~ExternalRenderViewListener() = default;
};

// The context is valid only during createRenderer.
struct ExternalRenderContext {
  ExternalRenderViewListener* listener = nullptr;
  void* view = nullptr;  // as the application bound it; never null
  int32_t renderMode = 0;
  uint32_t zOrder = 0;
  // The picture's place in the view, from 0 to 1. A left greater than right asks for a mirrored picture.
  float left = 0;
  float top = 0;
  float right = 0;
  float bottom = 0;
};

class ExternalVideoRenderer {
 public:
  // The engine gives the renderer up, also after a failed initialize.
  virtual void release() = 0;
  // Returns 0 for success.
  virtual int32_t initialize() = 0;
  // Called on the stream's own thread. The frame is valid during the call: keep it with copyFrame. It is to
  // be turned clockwise by `rotation` degrees, which may be negative. A stream begins with the user's last
  // picture, if one has come in this call, again every 5 ms, until a new one is there.
  virtual int32_t renderFrame(IVideoFrame* frame, int32_t rotation, bool mirrored) = 0;

 protected:
  ~ExternalVideoRenderer() = default;
};

class ExternalRenderFactory {
 public:
  // Returns null on failure.
  virtual ExternalVideoRenderer* createRenderer(ExternalRenderContext* context) = 0;

 protected:
  ~ExternalRenderFactory() = default;
};

}  // namespace vocta::media
