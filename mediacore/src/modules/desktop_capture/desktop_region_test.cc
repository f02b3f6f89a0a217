#include "modules/desktop_capture/desktop_region.h"

#include <gmock/gmock.h>

#include <bitset>
#include <random>
#include <vector>

#include "modules/desktop_capture/differ.h"
#include "modules/desktop_capture/differ_block.h"
#include "modules/desktop_capture/screen_capturer_helper.h"
#include "modules/desktop_capture/test_desktop.h"

namespace VoctaRTC {
namespace {

using testing::ElementsAre;
using Rect = DesktopRect;

TEST(DesktopRegion, GivesFewRectanglesFromTheTop) {
  const std::pair<std::vector<Rect>, std::vector<Rect>> kCases[] = {
      {{{0, 0, 10, 10}, {10, 0, 20, 10}}, {{0, 0, 20, 10}}},
      {{{0, 10, 10, 20}, {0, 0, 10, 10}, {3, 3, 3, 30}}, {{0, 0, 10, 20}}},
      {{{0, 0, 10, 10}, {5, 5, 15, 15}}, {{0, 0, 10, 5}, {0, 5, 15, 10}, {5, 10, 15, 15}}},
      {{{0, 0, 2, 30}, {5, 10, 7, 20}}, {{0, 0, 2, 30}, {5, 10, 7, 20}}},
  };
  for (const auto& [added, expected] : kCases) EXPECT_EQ(RectsOf(DesktopRegion(added)), expected);
}

constexpr int kSide = 16;
using Bitmap = std::bitset<kSide * kSide>;

Bitmap BitmapOf(const std::vector<Rect>& rects) {
  Bitmap bits;
  for (const Rect& rect : rects) {
    for (int y = rect.top; y < rect.bottom; ++y) {
      for (int x = rect.left; x < rect.right; ++x) bits.set(y * kSide + x);
    }
  }
  return bits;
}

void ExpectSame(const DesktopRegion& region, const Bitmap& bits) {
  const std::vector<Rect> rects = RectsOf(region);
  ASSERT_EQ(BitmapOf(rects), bits);
  size_t area = 0;
  for (const Rect& rect : rects) area += rect.width() * rect.height();
  ASSERT_EQ(area, bits.count()) << "rectangles overlap";

  // However it came about, and wherever.
  DesktopRegion by_pixels;
  for (int i = 0; i < kSide * kSide; ++i) {
    if (bits[i]) by_pixels.AddRect(Rect::MakeXYWH(i % kSide + 3, i / kSide - 5, 1, 1));
  }
  by_pixels.Translate(-3, 5);
  ASSERT_TRUE(region.Equals(by_pixels));
}

TEST(DesktopRegion, UnionsIntersectionsAndDifferencesEqualABitmaps) {
  std::mt19937 random(1);
  const auto some_rects = [&] {
    std::vector<Rect> rects(random() % 5);
    for (Rect& rect : rects) {
      const auto [left, right] = std::minmax({random() % (kSide + 1), random() % (kSide + 1)});
      const auto [top, bottom] = std::minmax({random() % (kSide + 1), random() % (kSide + 1)});
      rect = {int(left), int(top), int(right), int(bottom)};
    }
    return rects;
  };
  DesktopRegion region;
  Bitmap bits;
  for (int i = 0; i < 1000 && !HasFatalFailure(); ++i) {
    const std::vector<Rect> rects = some_rects();
    switch (random() % 4) {
      case 0:
        region.IntersectWith(DesktopRegion(rects));
        bits &= BitmapOf(rects);
        break;
      case 1:
        region.Subtract(DesktopRegion(rects));
        bits &= ~BitmapOf(rects);
        break;
      default:
        region.AddRegion(DesktopRegion(rects));
        bits |= BitmapOf(rects);
    }
    ExpectSame(region, bits);
  }
}

TEST(ScreenCapturerHelper, WidensToItsGridWithinTheScreen) {
  ScreenCapturerHelper helper;
  helper.set_size_most_recent({30, 30});
  helper.SetLogGridSize(3);
  helper.InvalidateRegion(DesktopRegion(Rect{9, -2, 25, 8}));
  DesktopRegion taken;
  helper.TakeInvalidRegion(&taken);
  EXPECT_THAT(RectsOf(taken), ElementsAre(Rect{8, 0, 30, 8}));
  helper.TakeInvalidRegion(&taken);
  EXPECT_TRUE(taken.is_empty());
}

TEST(Differ, FindsTheChangedBlocksOfPaddedPictures) {
  constexpr int kStride = 4 * 100 + 40;
  const std::pair<std::vector<DesktopVector>, std::vector<Rect>> kCases[] = {
      {{{99, 69}}, {{96, 64, 100, 70}}},
      {{{31, 32}, {32, 63}}, {{0, 32, 64, 64}}},
      {{{0, 0}, {0, 40}, {97, 5}}, {{0, 0, 32, 64}, {96, 0, 100, 32}}},
      {{{101, 3}}, {}},  // in the padding
  };
  Differ differ(100, 70, 4, kStride);
  const std::vector<uint8_t> previous(kStride * 70);
  DesktopRegion region;
  for (const auto& [changed, expected] : kCases) {
    std::vector<uint8_t> current = previous;
    for (const auto [x, y] : changed) current[y * kStride + 4 * x + 2] = 1;
    differ.CalcDirtyRegion(previous.data(), current.data(), &region);
    EXPECT_EQ(RectsOf(region), expected);
  }
}

TEST(Differ, EveryBlockRoutineSeesEveryByteOfItsBlock) {
  constexpr int kStride = 130;
  const std::vector<uint8_t> a(kStride * 33);
  std::vector<uint8_t> b = a;
  for (size_t i = 0; i < b.size(); b[i++] = 0) {
    b[i] = 1;
    const auto lies_within = [&](size_t bytes) { return i % kStride < bytes && i / kStride < 32; };
    ASSERT_EQ(BlockDifference_C(a.data(), b.data(), kStride), lies_within(128));
    ASSERT_EQ(BlockDifference_SSE2_W32(a.data(), b.data(), kStride), lies_within(128));
    ASSERT_EQ(BlockDifference_SSE2_W16(a.data(), b.data(), kStride), lies_within(64));
  }
}

}  // namespace
}  // namespace VoctaRTC
