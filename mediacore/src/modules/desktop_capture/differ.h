#pragma once

#include <cstdint>
#include <vector>

#include "modules/desktop_capture/desktop_region.h"

namespace VoctaRTC {

// Finds where two pictures of one format differ, in blocks of 32 x 32 pixels.
class Differ {
 public:
  Differ(int width, int height, int bytes_per_pixel, int bytes_per_row);

  // Replaces `region` by the blocks that differ, cut to the picture.
  void CalcDirtyRegion(const uint8_t* previous, const uint8_t* current, DesktopRegion* region);

 private:
  void MarkDirtyBlocks(int row, const uint8_t* previous, const uint8_t* current);
  // Unmarks a rectangle of marked blocks whose top left one is given, and returns it in pixels.
  DesktopRect TakeDirtyRect(int column, int row);
  uint8_t* MarksOf(int row) { return &marks_[row * (columns_ + 1)]; }

  const DesktopSize size_;
  const int bytes_per_pixel_;
  const int bytes_per_row_;
  const int columns_;
  const int rows_;
  // There is one mark for each block, and a further column and row that are never marked, where runs end.
  std::vector<uint8_t> marks_;
};

}  // namespace VoctaRTC
