#include "testing/pictures/picture.h"

#include <libyuv.h>

#include <algorithm>

namespace pictures {

Picture::Picture(int width, int height) : width(width), height(height), bytes(PlaneOffset(3), 128) {
  std::fill_n(plane(0), width * height, 16);
}

Picture::Picture(int width, int height, const uint8_t* const planes[3], const int strides[3])
    : Picture(width, height) {
  for (int i = 0; i < 3; ++i) {
    libyuv::CopyPlane(planes[i], strides[i], plane(i), plane_width(i), plane_width(i), plane_height(i));
  }
}

Picture CropAndScale(const Picture& picture, int width, int height) {
  const int kept_width = std::min(picture.width, picture.height * width / height);
  const int kept_height = std::min(picture.height, picture.width * height / width);
  Picture result(width, height);
  for (int i = 0; i < 3; ++i) {
    const int shift = i == 0 ? 0 : 1;
    const int left = ((picture.width - kept_width) / 2 & ~1) >> shift;
    const int top = ((picture.height - kept_height) / 2 & ~1) >> shift;
    libyuv::ScalePlane(picture.plane(i) + top * picture.plane_width(i) + left, picture.plane_width(i),
                       (kept_width + shift) >> shift, (kept_height + shift) >> shift, result.plane(i),
                       result.plane_width(i), result.plane_width(i), result.plane_height(i),
                       libyuv::kFilterBox);
  }
  return result;
}

double Psnr(const Picture& reference, const Picture& picture) {
  if (reference.width != picture.width || reference.height != picture.height) {
    return Psnr(CropAndScale(reference, picture.width, picture.height), picture);
  }
  const size_t count = picture.bytes.size();
  const uint64_t error = libyuv::ComputeSumSquareError(reference.bytes.data(), picture.bytes.data(), count);
  return error == 0 ? kPerfectPsnr : libyuv::SumSquareErrorToPsnr(error, count);
}

}  // namespace pictures
