#pragma once

#include <cstdint>
#include <vector>

namespace pictures {

// An I420 picture without padding: Y, U and V, one after the other.
struct Picture {
  Picture() = default;
  // Makes a black picture.
  Picture(int width, int height);
  // Copies three planes.
  Picture(int width, int height, const uint8_t* const planes[3], const int strides[3]);

  int plane_width(int plane) const { return plane == 0 ? width : (width + 1) / 2; }
  int plane_height(int plane) const { return plane == 0 ? height : (height + 1) / 2; }
  const uint8_t* plane(int plane) const { return bytes.data() + PlaneOffset(plane); }
  uint8_t* plane(int plane) { return bytes.data() + PlaneOffset(plane); }

  bool operator==(const Picture&) const = default;

  int width = 0;
  int height = 0;
  std::vector<uint8_t> bytes;

 private:
  int PlaneOffset(int plane) const {
    return plane == 0 ? 0 : width * height + (plane - 1) * plane_width(1) * plane_height(1);
  }
};

// The largest part in the middle that has the new shape, at the new size: what a camera's path does.
Picture CropAndScale(const Picture& picture, int width, int height);

inline constexpr double kPerfectPsnr = 128;

// Returns the ratio in dB, over all three planes. A `reference` of another size is cropped and scaled first.
double Psnr(const Picture& reference, const Picture& picture);

}  // namespace pictures
