#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>

namespace VoctaRTC {

class I420VideoFrame;

// The pixel formats that the media engine converts from and to.
enum class VideoType : int32_t {
  kUnknown = 0,
  kI420 = 1,
  kIYUV = 2,
  kRGB24 = 3,
  kABGR = 4,
  kARGB = 5,
  kARGB4444 = 6,
  kRGB565 = 7,
  kARGB1555 = 8,
  kYUY2 = 9,
  kYV12 = 10,
  kUYVY = 11,
  kMJPG = 12,
  kNV21 = 13,
  kNV12 = 14,
  kBGRA = 15,
  kRGBA = 16,
};

// The formats that cameras deliver, as the capture module counts them.
enum class RawVideoType : int32_t {
  kI420 = 0,
  kYV12 = 1,
  kYUY2 = 2,
  kUYVY = 3,
  kIYUV = 4,
  kARGB = 5,
  kRGB24 = 6,
  kRGB565 = 7,
  kARGB4444 = 8,
  kARGB1555 = 9,
  kMJPG = 10,
  kNV12 = 11,
  kNV21 = 12,
  kBGRA = 13,
  kUnknown = 99,
};

VideoType RawVideoTypeToCommonVideoVideoType(RawVideoType type);

// Bytes of a picture without padding; -1 for a type without a fixed size.
int CalcBufferSize(VideoType type, int width, int height);

// Cuts the part at (crop_x, crop_y) out of the source, rotates it clockwise and writes it to `destination`,
// whose size decides how much is taken. Any rotation but 90, 180 and 270 is none. Returns 0, or a negative
// value on failure.
int ConvertToI420(VideoType source_type, const uint8_t* source, int crop_x, int crop_y, int source_width,
                  int source_height, size_t sample_size, int rotation, I420VideoFrame* destination);

// `destination_stride` is the length of a row in bytes, 0 for rows without padding. Returns 0, or a negative
// value on failure.
int ConvertFromI420(const I420VideoFrame& source, VideoType destination_type, int destination_stride,
                    uint8_t* destination);

// Both return 0, or -1 when the frames differ in size.
int MirrorI420LeftRight(const I420VideoFrame* source, I420VideoFrame* destination);
int MirrorI420UpDown(const I420VideoFrame* source, I420VideoFrame* destination);

// Copies the planes one after the other, without padding. Returns the bytes written, or -1 when the frame is
// empty or the buffer too small.
int ExtractBuffer(const I420VideoFrame& frame, size_t size, uint8_t* buffer);

// Appends the planes to an open file in the same layout. Returns 0, or -1 for an empty frame or a failed
// write.
int PrintI420VideoFrame(const I420VideoFrame& frame, FILE* file);

}  // namespace VoctaRTC
