#pragma once

#include <array>
#include <cstdint>

#include "common_video/plane.h"

namespace VoctaRTC {

class NativeHandle;

enum PlaneType : int { kYPlane = 0, kUPlane = 1, kVPlane = 2 };

// An OpenGL rectangle texture that holds a frame's picture on the way from the screen to a hardware encoder.
// Owned by whoever captured it.
struct FrameTexture {
  void* context = nullptr;  // the OpenGL context that the texture belongs to
  int32_t id = 0;           // 0: none
  void* buffer = nullptr;   // the native pixel buffer behind it
};

// A raw picture in planar YUV 4:2:0, as all stages of the video path hand it on. Its buffers are kept from
// picture to picture and only grow; SwapFrame hands a picture over without copying it.
//
// Operations return 0, or -1 and leave the frame unchanged.
class I420VideoFrame {
 public:
  I420VideoFrame() = default;
  virtual ~I420VideoFrame() = default;

  // Frames are owned, not counted: both do nothing and return -1.
  virtual int32_t AddRef() { return -1; }
  virtual int32_t Release() { return -1; }

  // Gives the frame a size. The picture isn't cleared; rotation and texture id stay.
  virtual int CreateEmptyFrame(int width, int height, int stride_y, int stride_u, int stride_v);
  virtual int CreateFrame(int size_y, const uint8_t* buffer_y, int size_u, const uint8_t* buffer_u,
                          int size_v, const uint8_t* buffer_v, int width, int height, int stride_y,
                          int stride_u, int stride_v);
  virtual int CopyFrame(const I420VideoFrame& other);
  virtual void SwapFrame(I420VideoFrame* other);

  // Any value that isn't a plane gives null and -1.
  virtual uint8_t* buffer(PlaneType type);
  virtual const uint8_t* buffer(PlaneType type) const;
  virtual int allocated_size(PlaneType type) const;
  virtual int stride(PlaneType type) const;
  Plane* GetPlane(PlaneType type);
  const Plane* GetPlane(PlaneType type) const;

  // Both refuse a size with which the picture wouldn't fit the current strides.
  virtual int set_width(int width);
  virtual int set_height(int height);
  virtual int width() const { return width_; }
  virtual int height() const { return height_; }

  // RTP time, 90 kHz.
  virtual void set_timestamp(uint32_t timestamp) { timestamp_ = timestamp; }
  virtual uint32_t timestamp() const { return timestamp_; }
  virtual void set_render_time_ms(int64_t render_time_ms) { render_time_ms_ = render_time_ms; }
  virtual int64_t render_time_ms() const { return render_time_ms_; }
  // Degrees: 0, 90, 180 or 270.
  virtual void set_rotation(int rotation) { rotation_ = rotation; }
  virtual int get_rotation() const { return rotation_; }

  virtual bool IsZeroSize() const;
  // Marks the frame as empty and keeps its buffers.
  virtual void ResetSize();

  // Returns null for frames that have pixels.
  virtual NativeHandle* native_handle() const { return nullptr; }

  FrameTexture& texture() { return texture_; }
  const FrameTexture& texture() const { return texture_; }

  // When the sender took the picture, in ms; 0 when not known.
  void set_source_time_ms(int64_t source_time_ms) { source_time_ms_ = source_time_ms; }
  int64_t source_time_ms() const { return source_time_ms_; }

  // What a decoder knows about the picture: 0 nothing, 1 it comes from a key frame, 2 it refers to others.
  void set_reference_status(int32_t status) { reference_status_ = status; }
  int32_t reference_status() const { return reference_status_; }

 protected:
  virtual int CheckDimensions(int width, int height, int stride_y, int stride_u, int stride_v) const;

 private:
  std::array<Plane, 3> planes_;
  FrameTexture texture_;
  int32_t width_ = 0;
  int32_t height_ = 0;
  uint32_t timestamp_ = 0;
  int64_t render_time_ms_ = 0;
  int64_t source_time_ms_ = 0;
  int32_t rotation_ = 0;
  int32_t reference_status_ = 0;
};

}  // namespace VoctaRTC
