#pragma once

#include <cstdint>

#include "common_video/i420_video_frame.h"

namespace VoctaRTC {

// A picture that the platform holds, counted by its references.
class NativeHandle {
 public:
  virtual ~NativeHandle() = default;
  virtual int32_t AddRef() = 0;
  virtual int32_t Release() = 0;
  virtual void* GetHandle() = 0;
};

// A frame that has no pixels, only a native handle, of which it holds one reference. Whatever needs pixels
// fails with a line in the trace.
class TextureVideoFrame : public I420VideoFrame {
 public:
  TextureVideoFrame(NativeHandle* handle, int width, int height, uint32_t timestamp, int64_t render_time_ms);
  ~TextureVideoFrame() override;
  TextureVideoFrame(const TextureVideoFrame&) = delete;
  TextureVideoFrame& operator=(const TextureVideoFrame&) = delete;

  NativeHandle* native_handle() const override { return handle_; }

  int CreateEmptyFrame(int width, int height, int stride_y, int stride_u, int stride_v) override;
  int CreateFrame(int size_y, const uint8_t* buffer_y, int size_u, const uint8_t* buffer_u, int size_v,
                  const uint8_t* buffer_v, int width, int height, int stride_y, int stride_u,
                  int stride_v) override;
  int CopyFrame(const I420VideoFrame& other) override;
  void SwapFrame(I420VideoFrame* other) override;
  uint8_t* buffer(PlaneType type) override;
  const uint8_t* buffer(PlaneType type) const override;
  int allocated_size(PlaneType type) const override;
  int stride(PlaneType type) const override;
  bool IsZeroSize() const override;
  void ResetSize() override;

 protected:
  // There are no strides that a size would have to fit.
  int CheckDimensions(int width, int height, int stride_y, int stride_u, int stride_v) const override {
    return 0;
  }

 private:
  NativeHandle* const handle_;
};

}  // namespace VoctaRTC
