#pragma once

#include <array>
#include <cstdint>
#include <optional>

namespace VoctaRTC {

// Recognises frames that arrive twice.
class RecentFrames {
 public:
  // Returns false if the frame is known already.
  bool Enter(uint32_t frame_index, uint32_t timestamp) {
    std::optional<uint32_t>& slot = timestamps_[frame_index % timestamps_.size()];
    if (slot == timestamp) return false;
    slot = timestamp;
    return true;
  }
  void Clear() { timestamps_.fill(std::nullopt); }

 private:
  std::array<std::optional<uint32_t>, 512> timestamps_;
};

// Tells from repeated sequence numbers that the sender leaves out silence. A voice packet's frames share its
// number, and silent packets keep the last voice packet's.
class RepeatCounter {
 public:
  void SetFramesPerPacket(int frames) {
    frames_per_packet_ = frames;
    count_ = 0;
  }

  void Count(uint16_t sequence_number) {
    if (sequence_number == last_sequence_number_) {
      ++count_;
    } else if (sequence_number > last_sequence_number_) {
      count_ = Silent() ? -frames_per_packet_ : 0;
      last_sequence_number_ = sequence_number;
    }
  }

  bool Silent() const { return count_ >= frames_per_packet_; }
  // Returns true for the frames of the first voice packet after silence.
  bool AfterSilence() const { return count_ < 0; }

 private:
  int32_t frames_per_packet_ = 32;
  int32_t count_ = 0;
  uint16_t last_sequence_number_ = 0;
};

}  // namespace VoctaRTC
