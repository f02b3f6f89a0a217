#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "modules/desktop_capture/desktop_geometry.h"
#include "modules/desktop_capture/desktop_region.h"
#include "system_wrappers/containers/shared_memory.h"

namespace VoctaRTC {

// A picture of the screen or a window. A pixel's bytes are blue, green, red and alpha.
class DesktopFrame {
 public:
  static constexpr int kBytesPerPixel = 4;

  virtual ~DesktopFrame() = default;
  DesktopFrame(const DesktopFrame&) = delete;
  DesktopFrame& operator=(const DesktopFrame&) = delete;

  const DesktopSize& size() const { return size_; }
  // Bytes from one row to the one below it. May be negative.
  int32_t stride() const { return stride_; }
  // The top left pixel.
  uint8_t* data() const { return data_; }
  uint8_t* PixelAt(DesktopVector point) const {
    return data_ + ptrdiff_t{point.y} * stride_ + point.x * kBytesPerPixel;
  }
  SharedMemory* shared_memory() const { return shared_memory_; }

  // What has changed since the previous frame of the same source.
  const DesktopRegion& updated_region() const { return updated_region_; }
  DesktopRegion* mutable_updated_region() { return &updated_region_; }
  const DesktopVector& dpi() const { return dpi_; }
  void set_dpi(DesktopVector dpi) { dpi_ = dpi; }
  // How long the capture took.
  int32_t capture_time_ms() const { return capture_time_ms_; }
  void set_capture_time_ms(int32_t ms) { capture_time_ms_ = ms; }

  // Whether other frames show the same pixels, which then must not be painted on.
  virtual bool IsShared() const { return false; }

 protected:
  DesktopFrame(DesktopSize size, int32_t stride, uint8_t* data, SharedMemory* shared_memory)
      : size_(size), stride_(stride), data_(data), shared_memory_(shared_memory) {}

  // Copies the updated region, the dpi and the capture time.
  void CopyInfoFrom(const DesktopFrame& other);

 private:
  const DesktopSize size_;
  const int32_t stride_;
  uint8_t* const data_;
  SharedMemory* const shared_memory_;
  DesktopRegion updated_region_;
  DesktopVector dpi_;
  int32_t capture_time_ms_ = 0;
};

// Owns its pixels, which are zeros at first. Its rows have no padding.
class BasicDesktopFrame final : public DesktopFrame {
 public:
  explicit BasicDesktopFrame(DesktopSize size);
  static std::unique_ptr<BasicDesktopFrame> CopyOf(const DesktopFrame& frame);

 private:
  const std::unique_ptr<uint8_t[]> pixels_;
};

class SharedMemoryDesktopFrame final : public DesktopFrame {
 public:
  SharedMemoryDesktopFrame(DesktopSize size, int32_t stride, std::unique_ptr<SharedMemory> memory);

 private:
  const std::unique_ptr<SharedMemory> memory_;
};

// One of several views of a frame, which lives until the last of them ends. Views may end on different
// threads.
class SharedDesktopFrame final : public DesktopFrame {
 public:
  static std::unique_ptr<SharedDesktopFrame> Wrap(std::unique_ptr<DesktopFrame> frame);

  std::unique_ptr<SharedDesktopFrame> Share() const;
  bool IsShared() const override { return core_.use_count() > 1; }
  DesktopFrame* GetUnderlyingFrame() const { return core_.get(); }

 private:
  using Core = std::shared_ptr<DesktopFrame>;

  explicit SharedDesktopFrame(const Core& core);

  const Core core_;
};

// Another frame's pixels, upside down.
class InvertedDesktopFrame final : public DesktopFrame {
 public:
  explicit InvertedDesktopFrame(std::unique_ptr<DesktopFrame> frame);

  bool IsShared() const override { return original_->IsShared(); }

 private:
  const std::unique_ptr<DesktopFrame> original_;
};

// Copies the same rectangle from one picture to another. Strides may be negative.
void CopyRect(const uint8_t* source, int source_stride, uint8_t* destination, int destination_stride,
              int bytes_per_pixel, const DesktopRect& rect);

}  // namespace VoctaRTC
