#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

// libavcodec's H.264 decoder, set up for streams whose key frames are no IDR pictures and that go on after
// loss.
namespace VoctaRTC {

struct AvcDecoder;

// A decoded I420 picture. Its planes are the decoder's, and last until the next call.
struct image_d_t {
  std::array<const uint8_t*, 3> planes{};
  std::array<int32_t, 3> strides{};
  int32_t width = 0;
  int32_t height = 0;
  int32_t coded_picture_number = 0;
  bool intra = false;
  bool intact = false;  // all its own slices decoded; this says nothing of the pictures that it predicts from
};

// Takes null too.
void AVCDecoder_Release(AvcDecoder* handle);

struct AvcDecoderReleaser {
  void operator()(AvcDecoder* handle) const { AVCDecoder_Release(handle); }
};
using AvcDecoderHandle = std::unique_ptr<AvcDecoder, AvcDecoderReleaser>;

// Returns 1, or 0 and an empty handle.
int AVCDecoder_Init(AvcDecoderHandle* handle);

// Returns 1 with a picture, 0 without, -1 for an error. Pictures above kMaxDecodedPixels, and others than
// 8-bit 4:2:0, are errors.
int AVCDecoder_DecodeOneFrame(AvcDecoder* handle, std::span<const uint8_t> access_unit, image_d_t* out);

// Whether the stream's pictures come out later than they go in, as with B pictures.
bool AVCDecoder_HoldsPicturesBack(const AvcDecoder* handle);

// Forgets all pictures, and keeps the parameter sets.
void AVCDecoder_Flush(AvcDecoder* handle);

}  // namespace VoctaRTC
