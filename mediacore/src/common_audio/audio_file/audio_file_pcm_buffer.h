#pragma once

#include <cstdint>
#include <vector>

namespace VoctaRTC {

// First-in first-out buffer of samples that grows when it must: it stands between the 10 ms blocks of the
// engine and the blocks of a file.
class AudioFilePCMBuffer {
 public:
  explicit AudioFilePCMBuffer(unsigned capacity);

  void Push(const int16_t* samples, int count);

  // Ask `dataAvailable` first.
  void Pop(int16_t* out, int count);
  void Discard(int count);

  void Reset();
  bool dataAvailable(unsigned count) const;
  int held() const { return held_; }
  int capacity() const { return static_cast<int>(buffer_.size()); }

 private:
  int held_ = 0;
  int read_offset_ = 0;
  std::vector<int16_t> buffer_;
};

}  // namespace VoctaRTC
