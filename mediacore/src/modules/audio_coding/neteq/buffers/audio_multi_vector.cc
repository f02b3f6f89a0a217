/*
 * Applies each operation to one AudioVector per channel, and converts between interleaved samples
 * and separate channels. Size() and Empty() look at the first channel alone, so whatever changes
 * the length of one channel must change all of them alike. Lengths are unsigned, and for this
 * reason they are clamped before they are subtracted.
 */
#include "modules/audio_coding/neteq/buffers/audio_multi_vector.h"

#include <algorithm>

namespace VoctaRTC {

// Size() and Empty() read channels_[0], which must exist even when no channels are asked for.
AudioMultiVector::AudioMultiVector(size_t channels, size_t size)
    : channels_(std::max<size_t>(channels, 1), AudioVector(size)) {}

void AudioMultiVector::Clear() {
  for (AudioVector& channel : channels_) channel.Clear();
}

void AudioMultiVector::Zeros(size_t length) {
  // AssertSize only appends, so the old samples have to go first.
  Clear();
  AssertSize(length);
}

void AudioMultiVector::PopFront(size_t length) {
  for (AudioVector& channel : channels_) channel.PopFront(length);
}

void AudioMultiVector::PopBack(size_t length) {
  for (AudioVector& channel : channels_) channel.PopBack(length);
}

void AudioMultiVector::AssertSize(size_t length) {
  // The maximum keeps the difference from wrapping around when a channel is already longer; it's
  // then extended by nothing.
  for (AudioVector& channel : channels_) channel.Extend(std::max(length, channel.Size()) - channel.Size());
}

void AudioMultiVector::PushBackInterleaved(std::span<const int16_t> samples) {
  if (Channels() == 1) return channels_[0].PushBack(samples);
  // Values that don't fill up all channels are dropped: 7 values for two channels add 3 samples to
  // each.
  const size_t length = samples.size() / Channels();
  const size_t old_size = Size();
  AssertSize(old_size + length);
  for (size_t c = 0; c < Channels(); ++c) {
    const std::span<int16_t> added = channels_[c].Samples().last(length);
    for (size_t i = 0; i < length; ++i) added[i] = samples[i * Channels() + c];
  }
}

void AudioMultiVector::PushBack(const AudioMultiVector& other) { PushBackFromIndex(other, 0); }

void AudioMultiVector::PushBackFromIndex(const AudioMultiVector& other, size_t index) {
  // With an empty source, Size() - 1 below would wrap around.
  if (other.Channels() != Channels() || other.Empty()) return;
  // An index past the end means the last sample, so at least one is appended: from 5 samples,
  // index 9 becomes 4 and adds one.
  index = std::min(index, other.Size() - 1);
  for (size_t c = 0; c < Channels(); ++c) channels_[c].PushBack(other[c].Samples().subspan(index));
}

void AudioMultiVector::OverwriteAt(const AudioMultiVector& other, size_t length, size_t position) {
  if (other.Channels() != Channels()) return;
  length = std::min(length, other.Size());
  for (size_t c = 0; c < Channels(); ++c) {
    channels_[c].OverwriteAt(other[c].Samples().first(length), position);
  }
}

void AudioMultiVector::CrossFade(const AudioMultiVector& other, size_t fade_length) {
  if (other.Channels() != Channels()) return;
  for (size_t c = 0; c < Channels(); ++c) channels_[c].CrossFade(other[c].Samples(), fade_length);
}

size_t AudioMultiVector::ReadInterleavedFromIndex(size_t start, size_t length, int16_t* destination) const {
  start = std::min(start, Size());
  length = std::min(length, Size() - start);
  for (size_t c = 0; c < Channels(); ++c) {
    const int16_t* source = channels_[c].Samples().data() + start;
    for (size_t i = 0; i < length; ++i) destination[i * Channels() + c] = source[i];
  }
  // This counts the values of all channels, not the samples of each.
  return length * Channels();
}

size_t AudioMultiVector::ReadInterleavedFromEnd(size_t length, int16_t* destination) const {
  length = std::min(length, Size());
  return ReadInterleavedFromIndex(Size() - length, length, destination);
}

}  // namespace VoctaRTC
