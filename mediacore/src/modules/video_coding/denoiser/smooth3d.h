#pragma once

#include <array>
#include <cstdint>
#include <vector>

namespace VoctaRTC {

// Both encoders denoise pictures of at most this many pixels.
inline constexpr int kMaxDenoisedPixels = 57600;

// A low-pass over space and time for 8-bit planar pictures, run just before they are encoded. Each pass moves
// a value towards its neighbour's (to the left, above, in the previous output) by an amount that a table
// gives for their difference, so that noise goes and edges stay. Values inside the filter are 8.8 fixed
// point.
struct smooth3d {
  enum Pass { kLumaSpatial, kLumaTemporal, kChromaSpatial, kChromaTemporal, kPassCount };

  std::array<double, kPassCount> strength = {};
  // The correction for a difference d is at (d >> 4) + 4096. Entry 0 says whether the pass is on.
  std::array<std::vector<int16_t>, kPassCount> coef = {};
  int width = 0;  // of luma; chroma has half of both, rounded down
  int height = 0;
  std::array<bool, 3> plane_ready = {};            // `prev` holds a picture
  std::vector<uint16_t> line = {};                 // the row above, filtered
  std::vector<uint16_t> rows = {};                 // a few rows after the horizontal pass
  std::array<std::vector<uint16_t>, 3> prev = {};  // the previous output
};

// Prepares for pictures of this size, with all strengths 0. Returns 1, or 0 without memory or a context; then
// the passes only copy.
int video_denoiser_init(smooth3d* ctx, int width, int height);

// A strength is the difference of which a pass takes away a quarter; 0 switches the pass off, and above 252
// nothing changes any more. Costs nothing while they stay the same. Returns 1, or 0 before
// video_denoiser_init.
int video_denoiser_set_strength(smooth3d* ctx, double luma_spatial, double luma_temporal,
                                double chroma_spatial, double chroma_temporal);

// Filters plane 0 (Y), 1 (U) or 2 (V). `src` and `dst` may be the same. Returns 0.
int denoise_component(smooth3d* ctx, int plane, const uint8_t* src, uint8_t* dst, int src_stride,
                      int dst_stride);

// The H.264 encoder's form: where the spatial pass is on, there is no temporal one.
int x264_denoise_component(smooth3d* ctx, int plane, const uint8_t* src, uint8_t* dst, int src_stride,
                           int dst_stride);

// Frees the buffers.
void video_denoiser_destroy(smooth3d* ctx);

}  // namespace VoctaRTC
