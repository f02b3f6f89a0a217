/*
 * Keeps the samples between begin_ and end_ in a larger storage. Removing samples only moves these
 * bounds, while whatever adds samples first gets room from Grow, directly or through Open, and
 * then fills it. Grow may move the samples or reallocate the storage, so a span taken before it
 * must not be used afterwards.
 */
#include "modules/audio_coding/neteq/buffers/audio_vector.h"

#include <algorithm>

namespace VoctaRTC {

void AudioVector::PushBack(std::span<const int16_t> samples) {
  std::ranges::copy(samples, Grow(samples.size()).begin());
}

void AudioVector::PopFront(size_t length) {
  begin_ += std::min(length, Size());
  // Going back to the start of the storage makes all of it available again without moving
  // anything.
  if (Empty()) Clear();
}

void AudioVector::PopBack(size_t length) { end_ -= std::min(length, Size()); }

void AudioVector::Extend(size_t length) { std::ranges::fill(Grow(length), 0); }

void AudioVector::InsertAt(std::span<const int16_t> samples, size_t position) {
  std::ranges::copy(samples, Open(samples.size(), position).begin());
}

void AudioVector::InsertZerosAt(size_t length, size_t position) {
  std::ranges::fill(Open(length, position), 0);
}

void AudioVector::OverwriteAt(std::span<const int16_t> samples, size_t position) {
  position = std::min(position, Size());
  // Only the part that reaches past the end is added: 5 samples at position 8 of 10 grow the
  // vector by 3.
  if (position + samples.size() > Size()) Grow(position + samples.size() - Size());
  std::ranges::copy(samples, Samples().begin() + position);
}

void AudioVector::CrossFade(std::span<const int16_t> samples, size_t fade_length) {
  constexpr int kUnity = 16384;  // Q14
  const size_t fade = std::min({fade_length, Size(), samples.size()});
  // The weights leave out both 0 and 1, which the neighbouring samples have. A fade of 3 gives a
  // step of 4096, and the new samples count for 1/4, 1/2 and 3/4.
  const int step = kUnity / (static_cast<int>(fade) + 1);
  const std::span<int16_t> tail = Samples().last(fade);
  for (size_t i = 0; i < fade; ++i) {
    const int weight = (static_cast<int>(i) + 1) * step;
    tail[i] = static_cast<int16_t>(((kUnity - weight) * tail[i] + weight * samples[i] + kUnity / 2) >> 14);
  }
  PushBack(samples.subspan(fade));
}

std::span<int16_t> AudioVector::Grow(size_t length) {
  const size_t size = Size();
  if (end_ + length > storage_.size()) {
    // With a quarter to spare, a vector that is filled as fast as it's emptied seldom moves its samples.
    std::copy(storage_.begin() + begin_, storage_.begin() + end_, storage_.begin());
    begin_ = 0;
    const size_t wanted = size + length + size / 4;
    if (storage_.size() < wanted) storage_.resize(wanted);
  }
  // The old size is used because begin_ may have changed above.
  end_ = begin_ + size + length;
  return Samples().last(length);
}

std::span<int16_t> AudioVector::Open(size_t length, size_t position) {
  // This must come before Grow, after which a position past the old end could lie within the new
  // samples.
  position = std::min(position, Size());
  Grow(length);
  const std::span<int16_t> tail = Samples().subspan(position);
  // The ranges may overlap, and copying from the back reads each sample before it's overwritten.
  // Opening 2 at position 3 of 5 moves the last two samples by two.
  std::copy_backward(tail.begin(), tail.end() - length, tail.end());
  return tail.first(length);
}

}  // namespace VoctaRTC
