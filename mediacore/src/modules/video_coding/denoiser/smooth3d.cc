/*
 * Removes noise from 8-bit planes with table-driven low-pass passes to the right, downwards and
 * from picture to picture. Setting the strengths builds the tables, and the two filter functions
 * differ just in whether the temporal pass follows a spatial one. The context carries the state:
 * the tables, the filtered row above and the previous output of each plane. Buffers get their size
 * in video_denoiser_init, so planes have to match the size given there, and rows have to be
 * filtered from top to bottom.
 */
#include "modules/video_coding/denoiser/smooth3d.h"

#include <algorithm>
#include <cmath>
#include <new>

namespace VoctaRTC {
namespace {

constexpr int kTableSize = 8192;
constexpr int kTableCentre = kTableSize / 2;
// Along a row each pixel waits for the look-up of the one before. Several rows side by side fill that time.
constexpr int kRowsAtOnce = 4;

void BuildTable(double strength, std::vector<int16_t>& table) {
  // Chosen so that the factor below is a quarter where the difference equals the strength. The
  // limit of 252 keeps the logarithm's argument above 0.
  const double gamma = std::log(0.25) / std::log(1 - std::min(strength, 252.0) / 255 - 0.00001);
  // Beyond these bounds the difference would exceed 255 and the power would have a negative base.
  // The entries left out stay 0.
  for (int k = 16; k < kTableSize - 16; ++k) {
    const double difference = (32 * (k - kTableCentre) + 15) / 512.0;  // the middle of the entry's range
    table[k] = std::lrint(std::pow(1 - std::abs(difference) / 255, gamma) * 256 * difference);
  }
  // Two pixels differ by at most 255 * 256, which leads to entries 16 to 8176, so entry 0 is free
  // to serve as the switch.
  table[0] = strength != 0;
}

// The 127 puts the value in the middle of its step, so that the final shift by 8 rounds: 100
// becomes 25727, and small corrections still give 100.
int Load(uint8_t pixel) { return pixel * 256 + 127; }

// At strength 12, a 110 after a 100 is 28287 after 25727. The difference of -2560 selects entry
// 3936, which holds about -810, and the result shifts down to 107.
int Lowpass(int previous, int current, const int16_t* table) {
  return current + table[((previous - current) >> 4) + kTableCentre];
}

// One plane of one picture.
class PlaneFilter {
 public:
  PlaneFilter(smooth3d& ctx, int plane, const uint8_t* src, uint8_t* dst, int src_stride, int dst_stride)
      : ctx_(ctx),
        plane_(plane),
        width_(plane == 0 ? ctx.width : ctx.width / 2),
        height_(plane == 0 ? ctx.height : ctx.height / 2),
        spatial_(ctx.coef[plane == 0 ? smooth3d::kLumaSpatial : smooth3d::kChromaSpatial].data()),
        temporal_(ctx.coef[plane == 0 ? smooth3d::kLumaTemporal : smooth3d::kChromaTemporal].data()),
        src_(src),
        dst_(dst),
        src_stride_(src_stride),
        dst_stride_(dst_stride) {}

  void Run(bool temporal_after_spatial) {
    if (width_ == 0) return;
    if (!spatial_ || !temporal_) {
      // Without tables the plane is copied unchanged; in place there is nothing to do.
      for (int y = 0; y < height_ && src_ != dst_; ++y) std::copy_n(Source(y), width_, Destination(y));
      return;
    }
    // Has to happen before any row is written, since in place the output overwrites the source.
    // The first picture is thus compared with itself in time.
    if (!ctx_.plane_ready[plane_]) SeedPrevious();

    const bool spatial = spatial_[0] != 0;
    for (int y = 0; y < height_; ++y) {
      if (spatial) {
        SmoothInSpace(y);
      } else {
        std::transform(Source(y), Source(y) + width_, ctx_.line.begin(), Load);
      }
      // Without a spatial pass the temporal one is used in both forms.
      const uint16_t* values = !spatial || temporal_after_spatial ? SmoothInTime(y) : ctx_.line.data();
      std::transform(values, values + width_, Destination(y), [](uint16_t value) { return value >> 8; });
    }
  }

 private:
  const uint8_t* Source(int y) const { return src_ + y * src_stride_; }
  uint8_t* Destination(int y) const { return dst_ + y * dst_stride_; }
  uint16_t* Previous(int y) const { return ctx_.prev[plane_].data() + y * width_; }

  void SeedPrevious() {
    for (int y = 0; y < height_; ++y) std::transform(Source(y), Source(y) + width_, Previous(y), Load);
    ctx_.plane_ready[plane_] = true;
  }

  // Fills ctx_.rows, interleaved, from the rows that begin at `top`.
  void SmoothHorizontally(int top) {
    const int16_t* table = spatial_;
    uint16_t* out = ctx_.rows.data();
    const uint8_t* in[kRowsAtOnce];
    int left[kRowsAtOnce];
    for (int row = 0; row < kRowsAtOnce; ++row) {
      // Below the last row it is repeated to fill the group: with 7 rows, the second group reads
      // 4, 5, 6 and 6. The surplus result isn't used.
      in[row] = Source(std::min(top + row, height_ - 1));
      left[row] = Load(in[row][0]);
      // The picture's very first pixel is filtered against itself.
      if (top + row == 0) left[row] = Lowpass(left[row], left[row], table);
      out[row] = left[row];
    }
    for (int x = 1, width = width_; x < width; ++x) {
      for (int row = 0; row < kRowsAtOnce; ++row) {
        left[row] = Lowpass(left[row], Load(in[row][x]), table);
        out[x * kRowsAtOnce + row] = left[row];
      }
    }
  }

  // Leaves row `y` in ctx_.line.
  void SmoothInSpace(int y) {
    // Four source rows are read before the first of them is written, which is what lets `src` and
    // `dst` be the same.
    if (y % kRowsAtOnce == 0) SmoothHorizontally(y);
    const uint16_t* row = ctx_.rows.data() + y % kRowsAtOnce;
    const int16_t* table = spatial_;
    uint16_t* line = ctx_.line.data();
    if (y == 0) {
      for (int x = 0; x < width_; ++x) line[x] = row[x * kRowsAtOnce];
      return;
    }
    // Before this loop `line` holds the filtered row above, after it the current row, so no row
    // may be skipped or taken out of order.
    for (int x = 0, width = width_; x < width; ++x) line[x] = Lowpass(line[x], row[x * kRowsAtOnce], table);
  }

  // Leaves ctx_.line untouched, because the spatial pass needs it for the next row. With the
  // temporal pass off, the row is still stored, so that a later change of strength finds the
  // latest picture.
  const uint16_t* SmoothInTime(int y) {
    const uint16_t* line = ctx_.line.data();
    uint16_t* previous = Previous(y);
    if (temporal_[0] == 0) {
      std::copy_n(line, width_, previous);
    } else {
      for (int x = 0; x < width_; ++x) previous[x] = Lowpass(previous[x], line[x], temporal_);
    }
    return previous;
  }

  smooth3d& ctx_;
  const int plane_;
  const int width_;
  const int height_;
  const int16_t* const spatial_;
  const int16_t* const temporal_;
  const uint8_t* const src_;
  uint8_t* const dst_;
  const int src_stride_;
  const int dst_stride_;
};

}  // namespace

int video_denoiser_init(smooth3d* ctx, int width, int height) {
  if (!ctx) return 0;
  // Also resets the strengths and the seeded planes, so that the zeroed tables below agree with
  // strength 0 and no old picture is mixed in.
  video_denoiser_destroy(ctx);
  ctx->width = width;
  ctx->height = height;
  const size_t pixels = static_cast<size_t>(width) * height;
  try {
    ctx->line.resize(width);
    ctx->rows.resize(width * kRowsAtOnce);
    // A quarter is enough for chroma with odd sizes too: 5x3 luma has 2x1 chroma, and 15 / 4 gives
    // room for 3.
    for (int plane = 0; plane < 3; ++plane) ctx->prev[plane].resize(plane == 0 ? pixels : pixels / 4);
    // The table of strength 0 is all zeros.
    for (auto& table : ctx->coef) table.resize(kTableSize);
  } catch (const std::bad_alloc&) {
    // Drops what was already allocated, so that the filters find no tables and copy.
    video_denoiser_destroy(ctx);
    return 0;
  }
  return 1;
}

int video_denoiser_set_strength(smooth3d* ctx, double luma_spatial, double luma_temporal,
                                double chroma_spatial, double chroma_temporal) {
  // The tables are allocated in order and emptied together, so the last one stands for all.
  if (ctx->coef.back().empty()) return 0;
  const std::array strength = {luma_spatial, luma_temporal, chroma_spatial, chroma_temporal};
  for (int pass = 0; pass < smooth3d::kPassCount; ++pass) {
    if (strength[pass] != ctx->strength[pass]) BuildTable(strength[pass], ctx->coef[pass]);
  }
  ctx->strength = strength;
  return 1;
}

int denoise_component(smooth3d* ctx, int plane, const uint8_t* src, uint8_t* dst, int src_stride,
                      int dst_stride) {
  PlaneFilter(*ctx, plane, src, dst, src_stride, dst_stride).Run(/*temporal_after_spatial=*/true);
  return 0;
}

int x264_denoise_component(smooth3d* ctx, int plane, const uint8_t* src, uint8_t* dst, int src_stride,
                           int dst_stride) {
  PlaneFilter(*ctx, plane, src, dst, src_stride, dst_stride).Run(/*temporal_after_spatial=*/false);
  return 0;
}

void video_denoiser_destroy(smooth3d* ctx) {
  // Keeps the size, which the filters still need in order to copy planes without tables.
  if (ctx) *ctx = {.width = ctx->width, .height = ctx->height};
}

}  // namespace VoctaRTC
