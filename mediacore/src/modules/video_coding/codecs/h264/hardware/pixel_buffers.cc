/*
 * Moves pictures between I420, with three planes, and the NV12 of CoreVideo buffers, with two, and
 * builds the Core Foundation values that session settings need. Both copies take the size from the
 * buffer's luma plane, hold its memory through LockedPlanes while libyuv converts, and unlock it
 * on leaving the scope.
 */
#include "modules/video_coding/codecs/h264/hardware/pixel_buffers.h"

#include <libyuv.h>

#include <vector>

#include "system_wrappers/logging/log_message.h"

namespace VoctaRTC {
namespace {

// A pixel buffer's memory, while this lives.
class LockedPlanes {
 public:
  LockedPlanes(CVPixelBufferRef buffer, CVPixelBufferLockFlags flags)
      : buffer_(buffer), flags_(flags), status_(CVPixelBufferLockBaseAddress(buffer, flags)) {
    if (!ok()) VRTC_LOG(kLogError) << "Failed to lock base address: " << status_;
  }
  // A copy would unlock the buffer a second time for one lock.
  LockedPlanes(const LockedPlanes&) = delete;
  ~LockedPlanes() {
    // CoreVideo wants the same flags for unlocking as for locking, and no unlock after a lock that
    // failed.
    if (ok()) CVPixelBufferUnlockBaseAddress(buffer_, flags_);
  }

  bool ok() const { return status_ == kCVReturnSuccess; }
  // Plane 0 is luma, plane 1 is U and V interleaved. The pointer holds only while the lock does.
  uint8_t* data(size_t plane) const {
    return static_cast<uint8_t*>(CVPixelBufferGetBaseAddressOfPlane(buffer_, plane));
  }
  int stride(size_t plane) const { return CVPixelBufferGetBytesPerRowOfPlane(buffer_, plane); }

 private:
  const CVPixelBufferRef buffer_;
  const CVPixelBufferLockFlags flags_;
  const CVReturn status_;
};

}  // namespace

ScopedCFType<CFDictionaryRef> CreateDictionary(
    std::initializer_list<std::pair<CFStringRef, CFTypeRef>> entries) {
  std::vector<CFTypeRef> keys;
  std::vector<CFTypeRef> values;
  for (const auto& [key, value] : entries) {
    keys.push_back(key);
    values.push_back(value);
  }
  // With these callbacks the dictionary retains its keys and values, so callers may pass
  // temporaries and drop their own references afterwards. No entries give an empty dictionary.
  return ScopedCFType<CFDictionaryRef>(CFDictionaryCreate(kCFAllocatorDefault, keys.data(), values.data(),
                                                          keys.size(), &kCFTypeDictionaryKeyCallBacks,
                                                          &kCFTypeDictionaryValueCallBacks));
}

ScopedCFType<CFNumberRef> CreateNumber(int32_t value) {
  return ScopedCFType<CFNumberRef>(CFNumberCreate(kCFAllocatorDefault, kCFNumberSInt32Type, &value));
}

ScopedCFType<CFNumberRef> CreateNumber(int64_t value) {
  return ScopedCFType<CFNumberRef>(CFNumberCreate(kCFAllocatorDefault, kCFNumberSInt64Type, &value));
}

ScopedCFType<CFDictionaryRef> CreatePixelBufferAttributes() {
  // Full range means that 8-bit luma runs from 0 to 255. The conversions below only rearrange
  // samples and don't rescale them.
  const auto format = CreateNumber(int64_t{kCVPixelFormatType_420YpCbCr8BiPlanarFullRange});
  // The empty IOSurface dictionary isn't a blank: its presence asks for buffers backed by an
  // IOSurface, with default properties.
  return CreateDictionary({{kCVPixelBufferOpenGLCompatibilityKey, kCFBooleanTrue},
                           {kCVPixelBufferIOSurfacePropertiesKey, CreateDictionary({}).get()},
                           {kCVPixelBufferPixelFormatTypeKey, format.get()}});
}

bool CopyVideoFrameToPixelBuffer(const I420VideoFrame& frame, CVPixelBufferRef buffer) {
  const int width = CVPixelBufferGetWidthOfPlane(buffer, 0);
  const int height = CVPixelBufferGetHeightOfPlane(buffer, 0);
  if (width != frame.width() || height != frame.height()) {
    VRTC_LOG(kLogError) << "Video Toolbox Hardware Encode Size Error!";
    VRTC_LOG(kLogError) << "Encoder size: " << width << "  " << height;
    VRTC_LOG(kLogError) << "Frame size: " << frame.width() << "  " << frame.height();
    return false;
  }

  const LockedPlanes planes(buffer, 0);
  if (!planes.ok()) return false;
  const int error =
      libyuv::I420ToNV12(frame.buffer(kYPlane), frame.stride(kYPlane), frame.buffer(kUPlane),
                         frame.stride(kUPlane), frame.buffer(kVPlane), frame.stride(kVPlane), planes.data(0),
                         planes.stride(0), planes.data(1), planes.stride(1), width, height);
  if (error) VRTC_LOG(kLogError) << "Error converting I420 VideoFrame to NV12 :" << error;
  return !error;
}

bool VideoFrameBufferForPixelBuffer(CVPixelBufferRef buffer, I420VideoFrame* frame) {
  const int width = CVPixelBufferGetWidthOfPlane(buffer, 0);
  const int height = CVPixelBufferGetHeightOfPlane(buffer, 0);
  // Rounded up, so that an odd last column keeps its chroma: a width of 641 gives 321, not 320.
  const int chroma_width = (width + 1) / 2;
  const LockedPlanes planes(buffer, kCVPixelBufferLock_ReadOnly);
  if (!planes.ok() || frame->CreateEmptyFrame(width, height, width, chroma_width, chroma_width) != 0)
    return false;
  // The target rows are packed, with strides equal to the plane widths, while the buffer's rows
  // may be padded and need their own strides.
  const int error = libyuv::NV12ToI420(planes.data(0), planes.stride(0), planes.data(1), planes.stride(1),
                                       frame->buffer(kYPlane), width, frame->buffer(kUPlane), chroma_width,
                                       frame->buffer(kVPlane), chroma_width, width, height);
  if (error) VRTC_LOG(kLogError) << "Error converting NV12 to I420: " << error;
  return !error;
}

}  // namespace VoctaRTC
