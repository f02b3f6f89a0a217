#include "system_wrappers/sort.h"

#include <algorithm>
#include <boost/sort/spreadsort/integer_sort.hpp>
#include <iterator>
#include <type_traits>

namespace VoctaRTC {
namespace {

// Below this the comparison sort is faster.
constexpr uint32_t kSpreadSortSize = 1000;

template <typename T>
void SortAs(void* data, uint32_t count) {
  T* const begin = static_cast<T*>(data);
  if constexpr (std::is_integral_v<T> && sizeof(T) <= 4) {
    if (count >= kSpreadSortSize) return boost::sort::spreadsort::integer_sort(begin, begin + count);
  }
  std::sort(begin, begin + count);
}

// One function for each Type, in its order.
constexpr void (*kSorts[])(void*, uint32_t) = {
    SortAs<int8_t>,   SortAs<uint8_t>, SortAs<int16_t>,  SortAs<uint16_t>, SortAs<int32_t>,
    SortAs<uint32_t>, SortAs<int64_t>, SortAs<uint64_t>, SortAs<float>,    SortAs<double>,
};

}  // namespace

int32_t Sort(void* data, uint32_t count, Type type) {
  if (!data) return -1;
  if (type >= 0 && type < static_cast<int32_t>(std::size(kSorts))) kSorts[type](data, count);
  return 0;
}

}  // namespace VoctaRTC
