#include "modules/desktop_capture/differ.h"

#include <algorithm>

#include "modules/desktop_capture/desktop_frame.h"
#include "modules/desktop_capture/differ_block.h"

namespace VoctaRTC {

Differ::Differ(int width, int height, int bytes_per_pixel, int bytes_per_row)
    : size_{width, height},
      bytes_per_pixel_(bytes_per_pixel),
      bytes_per_row_(bytes_per_row),
      columns_((width + kBlockSize - 1) / kBlockSize),
      rows_((height + kBlockSize - 1) / kBlockSize),
      marks_((columns_ + 1) * (rows_ + 1)) {}

void Differ::CalcDirtyRegion(const uint8_t* previous, const uint8_t* current, DesktopRegion* region) {
  for (int row = 0; row < rows_; ++row) {
    const ptrdiff_t offset = ptrdiff_t{row} * kBlockSize * bytes_per_row_;
    MarkDirtyBlocks(row, previous + offset, current + offset);
  }
  // This leaves all marks cleared for the next time.
  region->Clear();
  for (int row = 0; row < rows_; ++row) {
    for (int column = 0; column < columns_; ++column) {
      if (MarksOf(row)[column]) region->AddRect(TakeDirtyRect(column, row));
    }
  }
}

void Differ::MarkDirtyBlocks(int row, const uint8_t* previous, const uint8_t* current) {
  const int height = std::min(kBlockSize, size_.height - row * kBlockSize);
  // Most of a screen stands still, and whole rows are read much faster than blocks.
  if (!RowsDiffer(previous, current, bytes_per_row_, size_.width * bytes_per_pixel_, height)) return;

  for (int column = 0; column < columns_; ++column) {
    const int width = std::min(kBlockSize, size_.width - column * kBlockSize);
    const int offset = column * kBlockSize * bytes_per_pixel_;
    const bool is_whole =
        width == kBlockSize && height == kBlockSize && bytes_per_pixel_ == DesktopFrame::kBytesPerPixel;
    MarksOf(row)[column] = is_whole ? BlockDifference(previous + offset, current + offset, bytes_per_row_)
                                    : RowsDiffer(previous + offset, current + offset, bytes_per_row_,
                                                 width * bytes_per_pixel_, height);
  }
}

DesktopRect Differ::TakeDirtyRect(int column, int row) {
  int width = 0;
  while (MarksOf(row)[column + width]) ++width;
  int height = 0;
  for (; std::count(MarksOf(row + height) + column, MarksOf(row + height) + column + width, 0) == 0;
       ++height) {
    std::fill_n(MarksOf(row + height) + column, width, 0);
  }
  auto rect =
      DesktopRect::MakeXYWH(column * kBlockSize, row * kBlockSize, width * kBlockSize, height * kBlockSize);
  rect.IntersectWith(DesktopRect::MakeSize(size_));
  return rect;
}

}  // namespace VoctaRTC
