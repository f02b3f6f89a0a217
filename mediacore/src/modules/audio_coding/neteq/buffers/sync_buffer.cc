#include "modules/audio_coding/neteq/buffers/sync_buffer.h"

#include <algorithm>

namespace VoctaRTC {

void SyncBuffer::PushBackInterleaved(std::span<const int16_t> samples) {
  const size_t length = Size();
  AudioMultiVector::PushBackInterleaved(samples);
  KeepLength(length);
}

void SyncBuffer::PushBack(const AudioMultiVector& other) {
  const size_t length = Size();
  AudioMultiVector::PushBack(other);
  KeepLength(length);
}

void SyncBuffer::CrossFade(const AudioMultiVector& other, size_t fade_length) {
  const size_t length = Size();
  AudioMultiVector::CrossFade(other, fade_length);
  KeepLength(length);
}

void SyncBuffer::KeepLength(size_t length) {
  const size_t dropped = Size() - length;
  PopFront(dropped);
  next_index_ -= std::min(dropped, next_index_);
  dtmf_index_ -= std::min(dropped, dtmf_index_);
}

void SyncBuffer::InsertZerosAtIndex(size_t length, size_t position) {
  position = std::min(position, Size());
  length = std::min(length, Size() - position);
  PopBack(length);
  for (size_t c = 0; c < Channels(); ++c) (*this)[c].InsertZerosAt(length, position);
  if (next_index_ >= position) set_next_index(next_index_ + length);
  if (dtmf_index_ > 0 && dtmf_index_ >= position) set_dtmf_index(dtmf_index_ + length);
}

void SyncBuffer::ReplaceAtIndex(const AudioMultiVector& other, size_t length, size_t position) {
  position = std::min(position, Size());
  OverwriteAt(other, std::min(length, Size() - position), position);
}

size_t SyncBuffer::GetNextAudioInterleaved(size_t requested, int16_t* destination) {
  const size_t length = ReadInterleavedFromIndex(next_index_, requested, destination) / Channels();
  next_index_ += length;
  return length;
}

void SyncBuffer::SetFutureLength(size_t length) {
  AssertSize(length);
  next_index_ = Size() - length;
}

void SyncBuffer::Flush() {
  Zeros(Size());
  next_index_ = Size();
  end_timestamp_ = 0;
  dtmf_index_ = 0;
}

void SyncBuffer::set_next_index(size_t index) { next_index_ = std::min(index, Size()); }

void SyncBuffer::set_dtmf_index(size_t index) { dtmf_index_ = std::min(index, Size()); }

}  // namespace VoctaRTC
