#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "modules/audio_coding/neteq/buffers/audio_vector.h"

namespace VoctaRTC {

// Channels of equal length. An operation with another number of channels does nothing.
class AudioMultiVector {
 public:
  // There is always one channel at least.
  explicit AudioMultiVector(size_t channels, size_t size = 0);
  virtual ~AudioMultiVector() = default;

  size_t Channels() const { return channels_.size(); }
  size_t Size() const { return channels_[0].Size(); }  // of each channel
  bool Empty() const { return channels_[0].Empty(); }
  AudioVector& operator[](size_t channel) { return channels_[channel]; }
  const AudioVector& operator[](size_t channel) const { return channels_[channel]; }

  void Clear();
  // Replaces the contents by `length` zeros.
  void Zeros(size_t length);
  void PopFront(size_t length);
  void PopBack(size_t length);
  // Appends zeros until there are `length` samples at least.
  void AssertSize(size_t length);

  virtual void PushBackInterleaved(std::span<const int16_t> samples);
  virtual void PushBack(const AudioMultiVector& other);
  // Appends the other's samples from `index` on.
  void PushBackFromIndex(const AudioMultiVector& other, size_t index);
  void OverwriteAt(const AudioMultiVector& other, size_t length, size_t position);
  // Works as AudioVector::CrossFade does.
  virtual void CrossFade(const AudioMultiVector& other, size_t fade_length);

  // Read `length` samples of each channel, or what there is. Return the number of values written.
  size_t ReadInterleaved(size_t length, int16_t* destination) const {
    return ReadInterleavedFromIndex(0, length, destination);
  }
  size_t ReadInterleavedFromIndex(size_t start, size_t length, int16_t* destination) const;
  size_t ReadInterleavedFromEnd(size_t length, int16_t* destination) const;

 private:
  std::vector<AudioVector> channels_;
};

}  // namespace VoctaRTC
