#include "common_video/frame_utils.h"

#include <gtest/gtest.h>

#include <vector>

#include "common_video/i420_video_frame.h"
#include "common_video/scaler.h"

namespace VoctaRTC {
namespace {

// A picture in which each luma sample tells its place.
void Fill(I420VideoFrame& frame, int width, int height) {
  const int half = (width + 1) / 2;
  ASSERT_EQ(frame.CreateEmptyFrame(width, height, width + 3, half + 1, half + 1), 0);
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) frame.buffer(kYPlane)[y * frame.stride(kYPlane) + x] = 16 * y + x;
  }
  for (const PlaneType plane : {kUPlane, kVPlane}) {
    for (int i = 0; i < frame.GetPlane(plane)->plane_size(); ++i) frame.buffer(plane)[i] = 100 + 10 * plane;
  }
}

int Luma(const I420VideoFrame& frame, int x, int y) {
  return frame.buffer(kYPlane)[y * frame.stride(kYPlane) + x];
}

TEST(FrameUtils, BufferSizes) {
  const struct {
    VideoType type;
    int size;
  } kSizes[] = {
      {VideoType::kI420, 27},   {VideoType::kNV12, 27}, {VideoType::kRGB24, 45},   {VideoType::kARGB, 60},
      {VideoType::kRGB565, 30}, {VideoType::kMJPG, -1}, {VideoType::kUnknown, -1}, {VideoType::kRGBA, -1},
  };
  for (const auto& row : kSizes) EXPECT_EQ(CalcBufferSize(row.type, 5, 3), row.size);
}

TEST(FrameUtils, ExtractDropsThePadding) {
  I420VideoFrame frame;
  Fill(frame, 5, 3);
  std::vector<uint8_t> packed(27);
  EXPECT_EQ(ExtractBuffer(frame, 26, packed.data()), -1);
  ASSERT_EQ(ExtractBuffer(frame, 27, packed.data()), 27);
  EXPECT_EQ(packed[5], 16);
  EXPECT_EQ(packed[14], 36);
  EXPECT_EQ(packed[15], 110);
  EXPECT_EQ(packed[26], 120);
}

TEST(FrameUtils, ConvertCutsAndRotates) {
  I420VideoFrame source;
  Fill(source, 8, 6);
  std::vector<uint8_t> packed(CalcBufferSize(VideoType::kI420, 8, 6));
  ASSERT_GT(ExtractBuffer(source, packed.size(), packed.data()), 0);
  const auto convert = [&](int width, int height, int crop_x, int crop_y, int rotation,
                           I420VideoFrame& result) {
    EXPECT_EQ(result.CreateEmptyFrame(width, height, width, width / 2, width / 2), 0);
    return ConvertToI420(VideoType::kI420, packed.data(), crop_x, crop_y, 8, 6, packed.size(), rotation,
                         &result);
  };

  I420VideoFrame result;
  ASSERT_EQ(convert(4, 2, 2, 4, 0, result), 0);
  EXPECT_EQ(Luma(result, 0, 0), Luma(source, 2, 4));
  ASSERT_EQ(convert(6, 8, 0, 0, 90, result), 0);
  EXPECT_EQ(Luma(result, 5, 0), Luma(source, 0, 0));  // clockwise: the first corner goes to the right
  EXPECT_EQ(Luma(result, 0, 7), Luma(source, 7, 5));
  ASSERT_EQ(convert(8, 6, 0, 0, 45, result), 0);
  EXPECT_EQ(Luma(result, 7, 5), Luma(source, 7, 5));
  EXPECT_LT(convert(8, 6, 2, 0, 0, result), 0);  // beyond the source
}

TEST(FrameUtils, ConvertsToPackedPixels) {
  I420VideoFrame grey;
  ASSERT_EQ(grey.CreateEmptyFrame(2, 2, 2, 1, 1), 0);
  std::fill_n(grey.buffer(kYPlane), 4, 126);
  grey.buffer(kUPlane)[0] = grey.buffer(kVPlane)[0] = 128;
  std::vector<uint8_t> pixels(16);
  ASSERT_EQ(ConvertFromI420(grey, VideoType::kARGB, 0, pixels.data()), 0);
  for (int i = 0; i < 16; ++i) EXPECT_NEAR(pixels[i], i % 4 == 3 ? 255 : 128, 1);
  EXPECT_NE(ConvertFromI420(grey, VideoType::kUnknown, 0, pixels.data()), 0);
}

TEST(FrameUtils, Mirrors) {
  I420VideoFrame source, result;
  Fill(source, 8, 6);
  Fill(result, 8, 4);
  EXPECT_EQ(MirrorI420UpDown(&source, &result), -1);
  EXPECT_EQ(MirrorI420LeftRight(&source, &result), -1);
  Fill(result, 8, 6);
  ASSERT_EQ(MirrorI420UpDown(&source, &result), 0);
  EXPECT_EQ(Luma(result, 1, 0), Luma(source, 1, 5));
  ASSERT_EQ(MirrorI420LeftRight(&source, &result), 0);
  EXPECT_EQ(Luma(result, 1, 0), Luma(source, 6, 0));
}

TEST(Scaler, Scales) {
  I420VideoFrame source, result;
  Fill(source, 8, 6);
  Scaler scaler;
  EXPECT_EQ(scaler.Scale(source, &result), -2);
  EXPECT_EQ(scaler.Set(8, 6, 4, 3, VideoType::kRGB24, VideoType::kRGB24, kScaleBilinear), -1);
  EXPECT_EQ(scaler.Scale(source, &result), -2);
  ASSERT_EQ(scaler.Set(8, 6, 4, 3, VideoType::kI420, VideoType::kI420, kScaleBox), 0);
  ASSERT_EQ(scaler.Scale(source, &result), 0);
  EXPECT_EQ(result.width(), 4);
  EXPECT_EQ(result.height(), 3);
  EXPECT_NEAR(Luma(result, 1, 1), (Luma(source, 2, 2) + Luma(source, 3, 3)) / 2, 1);
  EXPECT_EQ(result.buffer(kVPlane)[0], 120);

  I420VideoFrame small;
  Fill(small, 4, 4);
  EXPECT_EQ(scaler.Scale(small, &result), -1);
  EXPECT_EQ(scaler.Scale(I420VideoFrame(), &result), -1);
}

}  // namespace
}  // namespace VoctaRTC
