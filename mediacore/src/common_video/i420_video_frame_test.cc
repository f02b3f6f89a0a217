#include "common_video/i420_video_frame.h"

#include <gtest/gtest.h>

#include "common_video/texture_video_frame.h"

namespace VoctaRTC {
namespace {

TEST(I420VideoFrame, BuffersGrowAndAreKept) {
  I420VideoFrame frame;
  EXPECT_TRUE(frame.IsZeroSize());
  ASSERT_EQ(frame.CreateEmptyFrame(1280, 720, 1280, 640, 640), 0);
  const uint8_t* const buffer = frame.buffer(kYPlane);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(buffer) % 64, 0u);

  frame.set_timestamp(90000);
  frame.set_rotation(90);
  ASSERT_EQ(frame.CreateEmptyFrame(321, 241, 321, 161, 161), 0);
  EXPECT_EQ(frame.buffer(kYPlane), buffer);
  EXPECT_EQ(frame.allocated_size(kYPlane), 1280 * 720);
  EXPECT_EQ(frame.GetPlane(kYPlane)->plane_size(), 321 * 241);
  EXPECT_EQ(frame.GetPlane(kVPlane)->plane_size(), 161 * 121);
  EXPECT_EQ(frame.timestamp(), 0u);
  EXPECT_EQ(frame.get_rotation(), 90);

  frame.ResetSize();
  EXPECT_TRUE(frame.IsZeroSize());
  EXPECT_EQ(frame.allocated_size(kYPlane), 1280 * 720);
}

TEST(I420VideoFrame, RefusesSizesThatDontFitAndStaysAsItIs) {
  I420VideoFrame frame;
  ASSERT_EQ(frame.CreateEmptyFrame(640, 480, 640, 320, 320), 0);
  const struct {
    int width, height, stride_y, stride_u, stride_v;
  } kBad[] = {
      {641, 481, 641, 320, 321},
      {0, 480, 640, 320, 320},
      {640, -1, 640, 320, 320},
      {640, 480, 639, 320, 320},
      {65535, 65535, 65535, 32768, 32768},  // more than 32 bits
  };
  for (const auto& bad : kBad) {
    EXPECT_EQ(frame.CreateEmptyFrame(bad.width, bad.height, bad.stride_y, bad.stride_u, bad.stride_v), -1);
  }
  EXPECT_EQ(frame.set_width(800), -1);
  EXPECT_EQ(frame.width(), 640);
  EXPECT_EQ(frame.height(), 480);
  EXPECT_EQ(frame.GetPlane(kYPlane)->plane_size(), 640 * 480);
  EXPECT_EQ(frame.buffer(static_cast<PlaneType>(3)), nullptr);
  EXPECT_EQ(frame.stride(static_cast<PlaneType>(3)), -1);
}

TEST(I420VideoFrame, CopyAndSwapCarryEverything) {
  const uint8_t y[] = {1, 2, 3, 4}, u[] = {5}, v[] = {6};
  I420VideoFrame frame;
  ASSERT_EQ(frame.CreateFrame(4, y, 1, u, 1, v, 2, 2, 2, 1, 1), 0);
  frame.set_timestamp(1);
  frame.set_render_time_ms(2);
  frame.set_rotation(180);
  frame.set_source_time_ms(3);
  frame.set_reference_status(1);
  frame.texture().id = 7;

  I420VideoFrame copy, swapped;
  ASSERT_EQ(copy.CopyFrame(frame), 0);
  copy.SwapFrame(&swapped);
  EXPECT_TRUE(copy.IsZeroSize());
  EXPECT_EQ(copy.texture().id, 0);
  EXPECT_EQ(swapped.buffer(kYPlane)[3], 4);
  EXPECT_EQ(swapped.buffer(kVPlane)[0], 6);
  EXPECT_EQ(swapped.timestamp(), 1u);
  EXPECT_EQ(swapped.render_time_ms(), 2);
  EXPECT_EQ(swapped.get_rotation(), 180);
  EXPECT_EQ(swapped.source_time_ms(), 3);
  EXPECT_EQ(swapped.reference_status(), 1);
  EXPECT_EQ(swapped.texture().id, 7);
  EXPECT_EQ(swapped.CopyFrame(copy), -1);
  EXPECT_EQ(swapped.width(), 2);
}

TEST(TextureVideoFrame, HoldsOneReference) {
  struct Handle : NativeHandle {
    int32_t AddRef() override { return ++references; }
    int32_t Release() override { return --references; }
    void* GetHandle() override { return nullptr; }
    int references = 0;
  } handle;
  {
    TextureVideoFrame frame(&handle, 640, 480, 90, 10);
    EXPECT_EQ(handle.references, 1);
    EXPECT_EQ(frame.native_handle(), &handle);
    EXPECT_EQ(frame.width(), 640);
    EXPECT_EQ(frame.height(), 480);
    EXPECT_EQ(frame.buffer(kYPlane), nullptr);
    EXPECT_TRUE(frame.IsZeroSize());
  }
  EXPECT_EQ(handle.references, 0);
}

}  // namespace
}  // namespace VoctaRTC
