#pragma once

#include <memory>
#include <vector>

namespace VoctaRTC {

// The last so many probabilities, and their mean. A value's age counts back from the newest, which has 0.
class VadCircularBuffer {
 public:
  // Returns null unless the size is positive.
  static std::unique_ptr<VadCircularBuffer> Create(int size);

  void Insert(double value);
  void Reset();
  // Returns 0 when the buffer is empty.
  double Mean() const;
  int BufferLevel() const { return level_; }
  double Oldest() const { return values_[level_ == std::ssize(values_) ? next_ : 0]; }
  // Both return 0, or -1 where no value has that age.
  int Get(int age, double* value) const;
  int Set(int age, double value);

  // If the newest value is below the threshold, it becomes 0, and with it a burst of at most `width` higher
  // values just before it.
  void RemoveTransient(int width, double threshold);

 private:
  explicit VadCircularBuffer(int size) : values_(size) {}
  size_t IndexOf(int age) const { return (next_ + values_.size() - 1 - age) % values_.size(); }

  std::vector<double> values_;
  size_t next_ = 0;
  int level_ = 0;
  double sum_ = 0;
};

}  // namespace VoctaRTC
