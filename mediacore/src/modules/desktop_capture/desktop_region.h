#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <vector>

#include "modules/desktop_capture/desktop_geometry.h"

namespace VoctaRTC {

// A set of pixels, kept as horizontal bands. Equal sets have equal bands.
class DesktopRegion {
  struct RowSpan {
    int32_t left;
    int32_t right;

    bool operator==(const RowSpan&) const = default;
  };
  // The spans are sorted, and neither overlap nor touch.
  using RowSpans = std::vector<RowSpan>;

  struct Row {
    int32_t top;
    int32_t bottom;
    RowSpans spans;

    bool operator==(const Row&) const = default;
  };
  // The rows by their bottom. They don't overlap, none is without spans, and two that touch have different
  // spans.
  using Rows = std::map<int32_t, Row>;

 public:
  // Gives rectangles that don't overlap, from the top and from the left, each as high as it can be. The
  // region must not change meanwhile.
  class Iterator {
   public:
    explicit Iterator(const DesktopRegion& region);

    bool IsAtEnd() const { return row_ == rows_.end(); }
    void Advance();
    const DesktopRect& rect() const { return rect_; }

   private:
    static bool Has(const Row& row, RowSpan span);
    bool ContinuesFromAbove() const;
    void UpdateRect();

    const Rows& rows_;
    Rows::const_iterator row_;
    size_t span_ = 0;
    DesktopRect rect_;
  };

  DesktopRegion() = default;
  explicit DesktopRegion(const DesktopRect& rect) { AddRect(rect); }
  explicit DesktopRegion(std::span<const DesktopRect> rects) { AddRects(rects); }

  bool is_empty() const { return rows_.empty(); }
  bool Equals(const DesktopRegion& other) const { return rows_ == other.rows_; }

  void Clear() { rows_.clear(); }
  void SetRect(const DesktopRect& rect);
  void AddRect(const DesktopRect& rect);
  void AddRects(std::span<const DesktopRect> rects);
  void AddRegion(const DesktopRegion& region);

  // Becomes the intersection of the two.
  void Intersect(const DesktopRegion& a, const DesktopRegion& b);
  void IntersectWith(const DesktopRegion& region) { Intersect(*this, region); }
  void IntersectWith(const DesktopRect& rect) { IntersectWith(DesktopRegion(rect)); }
  void Subtract(const DesktopRegion& region);
  void Subtract(const DesktopRect& rect) { Subtract(DesktopRegion(rect)); }

  void Translate(int32_t dx, int32_t dy);
  void Swap(DesktopRegion* other) { rows_.swap(other->rows_); }

 private:
  static void AddSpan(RowSpans& spans, RowSpan span);
  static RowSpans IntersectSpans(const RowSpans& a, const RowSpans& b);
  static RowSpans SubtractSpans(const RowSpans& from, const RowSpans& holes);

  void SplitAt(int32_t y);
  void MergeRows(int32_t top, int32_t bottom);

  Rows rows_;
};

}  // namespace VoctaRTC
