#pragma once

#include <atomic>
#include <cstdint>

namespace VoctaRTC {

class Atomic32 {
 public:
  explicit Atomic32(int32_t value = 0) : value_(value) {}

  // Each returns the new value.
  int32_t operator++() { return ++value_; }
  int32_t operator--() { return --value_; }
  int32_t operator+=(int32_t value) { return value_ += value; }
  int32_t operator-=(int32_t value) { return value_ -= value; }

  // Stores `new_value` if the current value is `expected`, and tells whether it did.
  bool CompareExchange(int32_t new_value, int32_t expected) {
    return value_.compare_exchange_strong(expected, new_value);
  }

  int32_t Value() const { return value_; }

 private:
  std::atomic<int32_t> value_;
};

}  // namespace VoctaRTC
