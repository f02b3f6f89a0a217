#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "system_wrappers/containers/aligned_malloc.h"
#include "system_wrappers/logging/checks.h"

namespace VoctaRTC {

// Rows of equal length, each aligned to `alignment` bytes.
template <typename T>
class AlignedArray {
 public:
  AlignedArray(int32_t rows, size_t columns, int32_t alignment)
      : rows_(rows), columns_(columns), alignment_(alignment) {
    VRTC_CHECK_GT(alignment_, 0);
    for (int32_t i = 0; i < rows_; ++i) {
      storage_.push_back(MakeAligned<T>(columns_, alignment_));
      VRTC_CHECK(storage_.back() || columns_ == 0);
      std::uninitialized_value_construct_n(storage_.back().get(), columns_);
      row_table_.push_back(storage_.back().get());
    }
  }

  T* const* Array() { return row_table_.data(); }
  const T* const* Array() const { return row_table_.data(); }

  T* Row(int32_t row) {
    CheckRow(row);
    return row_table_[row];
  }
  const T* Row(int32_t row) const {
    CheckRow(row);
    return row_table_[row];
  }

  int32_t rows() const { return rows_; }
  size_t columns() const { return columns_; }

 private:
  void CheckRow(int32_t row) const {
    VRTC_CHECK_GE(row, 0);
    VRTC_CHECK_LT(row, rows_);
  }

  const int32_t rows_;
  const size_t columns_;
  const int32_t alignment_;
  std::vector<AlignedPtr<T>> storage_;
  std::vector<T*> row_table_;
};

}  // namespace VoctaRTC
