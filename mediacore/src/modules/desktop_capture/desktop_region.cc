#include "modules/desktop_capture/desktop_region.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace VoctaRTC {

void DesktopRegion::SetRect(const DesktopRect& rect) {
  Clear();
  AddRect(rect);
}

void DesktopRegion::AddRect(const DesktopRect& rect) {
  if (rect.is_empty()) return;
  SplitAt(rect.top);
  SplitAt(rect.bottom);

  auto row = rows_.upper_bound(rect.top);
  for (int32_t top = rect.top; top < rect.bottom; top = row++->second.bottom) {
    if (row == rows_.end() || row->second.top > top) {
      const int32_t bottom = row == rows_.end() ? rect.bottom : std::min(rect.bottom, row->second.top);
      row = rows_.emplace_hint(row, bottom, Row{top, bottom, {}});
    }
    AddSpan(row->second.spans, {rect.left, rect.right});
  }
  MergeRows(rect.top, rect.bottom);
}

void DesktopRegion::AddRects(std::span<const DesktopRect> rects) {
  for (const DesktopRect& rect : rects) AddRect(rect);
}

void DesktopRegion::AddRegion(const DesktopRegion& region) {
  if (&region == this) return;
  for (Iterator it(region); !it.IsAtEnd(); it.Advance()) AddRect(it.rect());
}

void DesktopRegion::Intersect(const DesktopRegion& a, const DesktopRegion& b) {
  DesktopRegion result;
  auto in_a = a.rows_.begin();
  auto in_b = b.rows_.begin();
  while (in_a != a.rows_.end() && in_b != b.rows_.end()) {
    const int32_t top = std::max(in_a->second.top, in_b->second.top);
    const int32_t bottom = std::min(in_a->second.bottom, in_b->second.bottom);
    if (top < bottom) {
      result.rows_[bottom] = {top, bottom, IntersectSpans(in_a->second.spans, in_b->second.spans)};
      result.MergeRows(top, bottom);
    }
    if (in_a->second.bottom == bottom) ++in_a;
    if (in_b->second.bottom == bottom) ++in_b;
  }
  Swap(&result);
}

void DesktopRegion::Subtract(const DesktopRegion& region) {
  if (&region == this) return Clear();
  for (const auto& [bottom, holes] : region.rows_) {
    SplitAt(holes.top);
    SplitAt(holes.bottom);
    for (auto row = rows_.upper_bound(holes.top); row != rows_.end() && row->first <= holes.bottom; ++row) {
      row->second.spans = SubtractSpans(row->second.spans, holes.spans);
    }
    MergeRows(holes.top, holes.bottom);
  }
}

void DesktopRegion::Translate(int32_t dx, int32_t dy) {
  Rows moved;
  for (auto& [bottom, row] : rows_) {
    for (RowSpan& span : row.spans) span = {span.left + dx, span.right + dx};
    moved.emplace_hint(moved.end(), bottom + dy, Row{row.top + dy, bottom + dy, std::move(row.spans)});
  }
  rows_.swap(moved);
}

// Cuts the row that `y` lies inside of, if any, in two.
void DesktopRegion::SplitAt(int32_t y) {
  const auto lower = rows_.upper_bound(y);
  if (lower == rows_.end() || lower->second.top >= y) return;
  rows_.emplace_hint(lower, y, Row{lower->second.top, y, lower->second.spans});
  lower->second.top = y;
}

// Restores the invariants after the rows from `top` to `bottom` were split or changed.
void DesktopRegion::MergeRows(int32_t top, int32_t bottom) {
  for (auto row = rows_.upper_bound(top); row != rows_.end() && row->second.top <= bottom;) {
    if (row->second.spans.empty()) {
      row = rows_.erase(row);
      continue;
    }
    const auto above = row == rows_.begin() ? rows_.end() : std::prev(row);
    if (above != rows_.end() && above->first == row->second.top && above->second.spans == row->second.spans) {
      row->second.top = above->second.top;
      rows_.erase(above);
    }
    ++row;
  }
}

void DesktopRegion::AddSpan(RowSpans& spans, RowSpan span) {
  if (spans.empty() || span.left > spans.back().right) return spans.push_back(span);

  // The spans that it overlaps or touches become one with it.
  const auto first = std::ranges::lower_bound(spans, span.left, {}, &RowSpan::right);
  const auto end = std::ranges::upper_bound(spans, span.right, {}, &RowSpan::left);
  if (first < end) span = {std::min(span.left, first->left), std::max(span.right, std::prev(end)->right)};
  spans.insert(spans.erase(first, end), span);
}

DesktopRegion::RowSpans DesktopRegion::IntersectSpans(const RowSpans& a, const RowSpans& b) {
  RowSpans result;
  auto in_a = a.begin();
  auto in_b = b.begin();
  while (in_a != a.end() && in_b != b.end()) {
    const RowSpan common = {std::max(in_a->left, in_b->left), std::min(in_a->right, in_b->right)};
    if (common.left < common.right) result.push_back(common);
    if (in_a->right == common.right) ++in_a;
    if (in_b->right == common.right) ++in_b;
  }
  return result;
}

DesktopRegion::RowSpans DesktopRegion::SubtractSpans(const RowSpans& from, const RowSpans& holes) {
  RowSpans result;
  for (RowSpan rest : from) {
    auto hole = std::ranges::upper_bound(holes, rest.left, {}, &RowSpan::right);
    for (; hole != holes.end() && hole->left < rest.right; ++hole) {
      if (hole->left > rest.left) result.push_back({rest.left, hole->left});
      rest.left = hole->right;
    }
    if (rest.left < rest.right) result.push_back(rest);
  }
  return result;
}

DesktopRegion::Iterator::Iterator(const DesktopRegion& region) : rows_(region.rows_), row_(rows_.begin()) {
  UpdateRect();
}

void DesktopRegion::Iterator::Advance() {
  do {
    if (++span_ == row_->second.spans.size()) {
      ++row_;
      span_ = 0;
    }
  } while (!IsAtEnd() && ContinuesFromAbove());
  UpdateRect();
}

// When this is true, an earlier rectangle has covered the span.
bool DesktopRegion::Iterator::ContinuesFromAbove() const {
  if (row_ == rows_.begin()) return false;
  const Row& above = std::prev(row_)->second;
  return above.bottom == row_->second.top && Has(above, row_->second.spans[span_]);
}

void DesktopRegion::Iterator::UpdateRect() {
  if (IsAtEnd()) return;
  const RowSpan span = row_->second.spans[span_];
  rect_ = {span.left, row_->second.top, span.right, row_->second.top};
  for (auto row = row_; row != rows_.end() && row->second.top == rect_.bottom && Has(row->second, span);
       ++row) {
    rect_.bottom = row->second.bottom;
  }
}

bool DesktopRegion::Iterator::Has(const Row& row, RowSpan span) {
  const auto found = std::ranges::lower_bound(row.spans, span.left, {}, &RowSpan::left);
  return found != row.spans.end() && *found == span;
}

}  // namespace VoctaRTC
