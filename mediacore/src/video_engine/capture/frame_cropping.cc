#include "video_engine/capture/frame_cropping.h"

#include <libyuv/planar_functions.h>

namespace VoctaRTC {
namespace {

int NearestMultipleOf4(float length) { return 4 * static_cast<int>(length * 0.25f + 0.5f); }

void CopyWindow(const I420VideoFrame& source, PlaneType plane, int left, int top, PictureSize size,
                I420VideoFrame& target) {
  libyuv::CopyPlane(source.buffer(plane) + top * source.stride(plane) + left, source.stride(plane),
                    target.buffer(plane), target.stride(plane), size.width, size.height);
}

}  // namespace

int CreateAlignedFrame(PictureSize size, I420VideoFrame& frame) {
  const int stride = (size.width + 15) & ~15;
  return frame.CreateEmptyFrame(size.width, size.height, stride, stride / 2, stride / 2);
}

PictureSize CropSizeFor(PictureSize incoming, PictureSize target) {
  const float aspect = target.Aspect();
  PictureSize crop = incoming;
  if (aspect > incoming.Aspect())
    crop.height = NearestMultipleOf4(static_cast<float>(incoming.width) / aspect);
  if (aspect < incoming.Aspect())
    crop.width = NearestMultipleOf4(aspect * static_cast<float>(incoming.height));
  return crop;
}

int FrameCropping(const I420VideoFrame& source, PictureSize size, I420VideoFrame& target) {
  if (CreateAlignedFrame(size, target) != 0) return -1;
  CopyWindow(source, kYPlane, (source.width() - size.width) / 2, (source.height() - size.height) / 2, size,
             target);
  const PictureSize chroma = {(size.width + 1) / 2, (size.height + 1) / 2};
  const int left = ((source.width() + 1) / 2 - chroma.width) / 2;
  const int top = (source.height() / 2 - size.height / 2) / 2;
  for (const PlaneType plane : {kUPlane, kVPlane}) CopyWindow(source, plane, left, top, chroma, target);
  target.set_timestamp(source.timestamp());
  target.set_render_time_ms(source.render_time_ms());
  target.set_rotation(source.get_rotation());
  return 0;
}

}  // namespace VoctaRTC
