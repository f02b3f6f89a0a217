/*
 * Checks the denoiser through its public functions, mostly with small planes filtered in place.
 * The cases cover exact table and pixel values, the difference between the two filter forms on a
 * second picture, and the agreement of in-place and separate output. A helper builds a context
 * with the same strengths for luma and chroma.
 */
#include "modules/video_coding/denoiser/smooth3d.h"

#include <gmock/gmock.h>

namespace VoctaRTC {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using Pixels = std::vector<uint8_t>;

smooth3d Denoiser(int width, int height, double spatial, double temporal) {
  smooth3d ctx;
  EXPECT_EQ(video_denoiser_init(&ctx, width, height), 1);
  EXPECT_EQ(video_denoiser_set_strength(&ctx, spatial, temporal, spatial, temporal), 1);
  return ctx;
}

// Takes the pixels by value, so the caller's picture survives although the filter runs in place.
Pixels Filter(smooth3d& ctx, Pixels pixels, decltype(denoise_component) filter = denoise_component) {
  filter(&ctx, 0, pixels.data(), pixels.data(), ctx.width, ctx.width);
  return pixels;
}

TEST(Denoiser, SmoothsNoiseAndKeepsAnEdge) {
  smooth3d ctx = Denoiser(4, 2, 12, 0);
  const auto& table = ctx.coef[smooth3d::kLumaSpatial];
  EXPECT_THAT((std::array{table[4095], table[4096], table[4112], table[8176]}), ElementsAre(-8, 7, 235, 0));
  // Both forms must agree because the temporal strength is 0. In the second row, 104 below 100
  // moves to 101, while the 200s at the edge stay.
  for (auto filter : {denoise_component, x264_denoise_component}) {
    EXPECT_THAT(Filter(ctx, {100, 110, 100, 200, 104, 90, 120, 200}, filter),
                ElementsAre(100, 107, 103, 200, 101, 96, 116, 200));
  }
}

TEST(Denoiser, FollowsThePreviousPictureExceptAfterTheH264SpatialPass) {
  struct Case {
    double spatial;
    decltype(&denoise_component) filter;
    int result;
  };
  // At strength 12 a step from 100 to 112 loses a quarter, 3, which gives 109; without the
  // temporal pass 112 remains. Seven rows also exercise an incomplete group of four.
  for (const Case& c : {Case{0, denoise_component, 109}, Case{12, denoise_component, 109},
                        Case{0, x264_denoise_component, 109}, Case{12, x264_denoise_component, 112}}) {
    smooth3d ctx = Denoiser(3, 7, c.spatial, 12);
    EXPECT_THAT(Filter(ctx, Pixels(21, 100), c.filter), Each(100));
    EXPECT_THAT(Filter(ctx, Pixels(21, 112), c.filter), Each(c.result));
  }
}

TEST(Denoiser, FiltersChromaInPlaceAsIntoAnotherBuffer) {
  Pixels noise(9 * 11);
  for (size_t i = 0; i < noise.size(); ++i) noise[i] = 100 + i * 37 % 23;
  // Strengths 300 and 252 must give the same table, so the comparison below covers the upper limit
  // as well. The 18x22 luma size makes chroma 9x11.
  smooth3d first = Denoiser(18, 22, 300, 5);
  smooth3d second = Denoiser(18, 22, 252, 5);
  Pixels separate(noise.size());
  denoise_component(&first, 2, noise.data(), separate.data(), 9, 9);
  // Has to come before the second call, which overwrites `noise`.
  EXPECT_NE(separate, noise);
  denoise_component(&second, 2, noise.data(), noise.data(), 9, 9);
  EXPECT_EQ(separate, noise);
}

}  // namespace
}  // namespace VoctaRTC
