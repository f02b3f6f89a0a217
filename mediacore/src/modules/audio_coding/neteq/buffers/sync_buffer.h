#pragma once

#include <cstddef>
#include <cstdint>

#include "modules/audio_coding/neteq/buffers/audio_multi_vector.h"

namespace VoctaRTC {

// What has been played and what will be. It keeps its length: whatever is added drops as much of the oldest
// history.
class SyncBuffer : public AudioMultiVector {
 public:
  // It begins with nothing but history, all zeros.
  SyncBuffer(size_t channels, size_t length) : AudioMultiVector(channels, length), next_index_(length) {}

  void PushBackInterleaved(std::span<const int16_t> samples) override;
  void PushBack(const AudioMultiVector& other) override;
  void CrossFade(const AudioMultiVector& other, size_t fade_length) override;

  // Inserted zeros drop as much of the newest samples.
  void InsertZerosAtIndex(size_t length, size_t position);
  void PushFrontZeros(size_t length) { InsertZerosAtIndex(length, 0); }
  // Overwrites without growing.
  void ReplaceAtIndex(const AudioMultiVector& other, size_t length, size_t position);
  void ReplaceAtIndex(const AudioMultiVector& other, size_t position) {
    ReplaceAtIndex(other, other.Size(), position);
  }

  // Plays up to `requested` samples of each channel and returns how many.
  size_t GetNextAudioInterleaved(size_t requested, int16_t* destination);
  // Samples of each channel not yet played.
  size_t FutureLength() const { return Size() - next_index_; }
  // Makes exactly `length` samples the future.
  void SetFutureLength(size_t length);
  void Flush();

  // The next sample to play.
  size_t next_index() const { return next_index_; }
  void set_next_index(size_t index);
  // The timestamp just past the newest sample.
  uint32_t end_timestamp() const { return end_timestamp_; }
  void set_end_timestamp(uint32_t timestamp) { end_timestamp_ = timestamp; }
  void IncreaseEndTimestamp(uint32_t increment) { end_timestamp_ += increment; }
  // Up to here the buffer holds a telephone event's tone.
  size_t dtmf_index() const { return dtmf_index_; }
  void set_dtmf_index(size_t index);

 private:
  // Drops history until the length is what it was.
  void KeepLength(size_t length);

  size_t next_index_;
  uint32_t end_timestamp_ = 0;
  size_t dtmf_index_ = 0;
};

}  // namespace VoctaRTC
