#include "modules/audio_processing/vad/vad_circular_buffer.h"

#include <algorithm>
#include <utility>

namespace VoctaRTC {

std::unique_ptr<VadCircularBuffer> VadCircularBuffer::Create(int size) {
  return std::unique_ptr<VadCircularBuffer>(size > 0 ? new VadCircularBuffer(size) : nullptr);
}

void VadCircularBuffer::Insert(double value) {
  sum_ += value - std::exchange(values_[next_], value);
  next_ = (next_ + 1) % values_.size();
  if (level_ < std::ssize(values_)) ++level_;
}

void VadCircularBuffer::Reset() {
  std::ranges::fill(values_, 0);
  next_ = 0;
  level_ = 0;
  sum_ = 0;
}

double VadCircularBuffer::Mean() const { return level_ == 0 ? 0 : sum_ / level_; }

int VadCircularBuffer::Get(int age, double* value) const {
  if (age < 0 || age >= level_) return -1;
  *value = values_[IndexOf(age)];
  return 0;
}

int VadCircularBuffer::Set(int age, double value) {
  if (age < 0 || age >= level_) return -1;
  sum_ += value - std::exchange(values_[IndexOf(age)], value);
  return 0;
}

void VadCircularBuffer::RemoveTransient(int width, double threshold) {
  const auto is_low = [&](int age) { return age < level_ && values_[IndexOf(age)] < threshold; };
  if (level_ < std::min<ptrdiff_t>(width + 2, std::ssize(values_)) || !is_low(0)) return;
  int age = width + 1;
  while (age > 0 && !is_low(age)) --age;
  for (; age >= 0; --age) Set(age, 0);
}

}  // namespace VoctaRTC
