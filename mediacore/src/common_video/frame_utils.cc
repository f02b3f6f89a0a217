#include "common_video/frame_utils.h"

#include <libyuv/convert.h>
#include <libyuv/convert_from.h>
#include <libyuv/planar_functions.h>
#include <libyuv/video_common.h>

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <utility>

#include "common_video/i420_video_frame.h"

namespace VoctaRTC {
namespace {

uint32_t FourCc(VideoType type) {
  static constexpr uint32_t kCodes[] = {
      static_cast<uint32_t>(libyuv::FOURCC_ANY),
      libyuv::FOURCC_I420,
      libyuv::FOURCC_YV12,  // IYUV, which comes with its chroma planes in this order
      libyuv::FOURCC_24BG,
      libyuv::FOURCC_ABGR,
      libyuv::FOURCC_ARGB,
      libyuv::FOURCC_R444,
      libyuv::FOURCC_RGBP,
      libyuv::FOURCC_RGBO,
      libyuv::FOURCC_YUY2,
      libyuv::FOURCC_YV12,
      libyuv::FOURCC_UYVY,
      libyuv::FOURCC_MJPG,
      libyuv::FOURCC_NV21,
      libyuv::FOURCC_NV12,
      libyuv::FOURCC_BGRA,
      libyuv::FOURCC_RGBA,
  };
  const auto index = static_cast<uint32_t>(type);
  return kCodes[index < std::size(kCodes) ? index : 0];
}

libyuv::RotationMode RotationMode(int degrees) {
  switch (degrees) {
    case 90:
      return libyuv::kRotate90;
    case 180:
      return libyuv::kRotate180;
    case 270:
      return libyuv::kRotate270;
    default:
      return libyuv::kRotate0;
  }
}

bool SameSize(const I420VideoFrame& a, const I420VideoFrame& b) {
  return a.width() == b.width() && a.height() == b.height();
}

int HalfUp(int size) { return (size + 1) / 2; }

// Calls write(row, length) for each row of each plane; stops when it returns false.
template <typename Write>
bool ForEachRow(const I420VideoFrame& frame, const Write& write) {
  for (const PlaneType plane : {kYPlane, kUPlane, kVPlane}) {
    const int width = plane == kYPlane ? frame.width() : HalfUp(frame.width());
    const int height = plane == kYPlane ? frame.height() : HalfUp(frame.height());
    const uint8_t* row = frame.buffer(plane);
    for (int i = 0; i < height; ++i, row += frame.stride(plane)) {
      if (!write(row, static_cast<size_t>(width))) return false;
    }
  }
  return true;
}

}  // namespace

VideoType RawVideoTypeToCommonVideoVideoType(RawVideoType type) {
  static constexpr VideoType kTypes[] = {
      VideoType::kI420, VideoType::kYV12,  VideoType::kYUY2,   VideoType::kUYVY,     VideoType::kIYUV,
      VideoType::kARGB, VideoType::kRGB24, VideoType::kRGB565, VideoType::kARGB4444, VideoType::kARGB1555,
      VideoType::kMJPG, VideoType::kNV12,  VideoType::kNV21,   VideoType::kBGRA,
  };
  const auto index = static_cast<uint32_t>(type);
  return index < std::size(kTypes) ? kTypes[index] : VideoType::kUnknown;
}

int CalcBufferSize(VideoType type, int width, int height) {
  switch (type) {
    case VideoType::kI420:
    case VideoType::kIYUV:
    case VideoType::kYV12:
    case VideoType::kNV12:
    case VideoType::kNV21:
      return width * height + 2 * HalfUp(width) * HalfUp(height);
    case VideoType::kRGB24:
      return 3 * width * height;
    case VideoType::kARGB:
    case VideoType::kBGRA:
      return 4 * width * height;
    case VideoType::kARGB4444:
    case VideoType::kRGB565:
    case VideoType::kARGB1555:
    case VideoType::kYUY2:
    case VideoType::kUYVY:
      return 2 * width * height;
    default:
      return -1;
  }
}

int ConvertToI420(VideoType source_type, const uint8_t* source, int crop_x, int crop_y, int source_width,
                  int source_height, size_t sample_size, int rotation, I420VideoFrame* destination) {
  int width = destination->width();
  int height = destination->height();
  if (rotation == 90 || rotation == 270) std::swap(width, height);
  if (crop_x < 0 || crop_y < 0 || crop_x + width > source_width ||
      crop_y + height > std::abs(source_height)) {
    return -1;
  }
  return libyuv::ConvertToI420(source, sample_size, destination->buffer(kYPlane),
                               destination->stride(kYPlane), destination->buffer(kUPlane),
                               destination->stride(kUPlane), destination->buffer(kVPlane),
                               destination->stride(kVPlane), crop_x, crop_y, source_width, source_height,
                               width, height, RotationMode(rotation), FourCc(source_type));
}

int ConvertFromI420(const I420VideoFrame& source, VideoType destination_type, int destination_stride,
                    uint8_t* destination) {
  return libyuv::ConvertFromI420(source.buffer(kYPlane), source.stride(kYPlane), source.buffer(kUPlane),
                                 source.stride(kUPlane), source.buffer(kVPlane), source.stride(kVPlane),
                                 destination, destination_stride, source.width(), source.height(),
                                 FourCc(destination_type));
}

int MirrorI420LeftRight(const I420VideoFrame* source, I420VideoFrame* destination) {
  if (!SameSize(*source, *destination)) return -1;
  return libyuv::I420Mirror(
      source->buffer(kYPlane), source->stride(kYPlane), source->buffer(kUPlane), source->stride(kUPlane),
      source->buffer(kVPlane), source->stride(kVPlane), destination->buffer(kYPlane),
      destination->stride(kYPlane), destination->buffer(kUPlane), destination->stride(kUPlane),
      destination->buffer(kVPlane), destination->stride(kVPlane), source->width(), source->height());
}

int MirrorI420UpDown(const I420VideoFrame* source, I420VideoFrame* destination) {
  if (!SameSize(*source, *destination)) return -1;
  // A negative height copies the picture upside down.
  return libyuv::I420Copy(
      source->buffer(kYPlane), source->stride(kYPlane), source->buffer(kUPlane), source->stride(kUPlane),
      source->buffer(kVPlane), source->stride(kVPlane), destination->buffer(kYPlane),
      destination->stride(kYPlane), destination->buffer(kUPlane), destination->stride(kUPlane),
      destination->buffer(kVPlane), destination->stride(kVPlane), source->width(), -source->height());
}

int ExtractBuffer(const I420VideoFrame& frame, size_t size, uint8_t* buffer) {
  if (frame.IsZeroSize()) return -1;
  const int length = CalcBufferSize(VideoType::kI420, frame.width(), frame.height());
  if (size < static_cast<size_t>(length)) return -1;
  ForEachRow(frame, [&](const uint8_t* row, size_t width) {
    buffer = std::copy_n(row, width, buffer);
    return true;
  });
  return length;
}

int PrintI420VideoFrame(const I420VideoFrame& frame, FILE* file) {
  if (file == nullptr || frame.IsZeroSize()) return -1;
  const bool written = ForEachRow(
      frame, [&](const uint8_t* row, size_t width) { return fwrite(row, 1, width, file) == width; });
  return written ? 0 : -1;
}

}  // namespace VoctaRTC
