#pragma once

#include <cstdint>
#include <list>
#include <span>

#include "modules/rtp_rtcp/packet_fec/recv_ring_buf.h"

namespace VoctaRTC {

// The frames of one user on their way to the video decoder: they are assembled, taken in order, held for the
// video delay, and released. Times are in ms.
class FrameQueue {
 public:
  static constexpr int64_t kNone = -1;
  // Frames move between lists, so that none is allocated or copied.
  using Frames = std::list<RecvRingBuf>;

  enum class Intake { kStored, kDuplicate, kOtherShape };

  void Reset();

  // The flags count for the first packet of a frame.
  Intake Store(const RecvPacketInfo& packet, std::span<const uint8_t> body, bool key_frame, bool low_stream,
               int64_t now);
  // Takes the next frame if it is complete, or a later one once a gap has been waited for long enough.
  const RecvRingBuf* IsAnyFrameReady2Decode(int64_t now);
  // To be called for each frame that is taken. Returns whether the decoder can't keep up; then all frames but
  // the newest are gone.
  bool DropBacklog(int64_t video_delay_ms, int64_t now);
  // Returns the oldest frame that was taken, or nothing while it is held back. The delay is in ticks of 90
  // kHz.
  Frames Release(uint32_t video_delay, int64_t now);
  void Recycle(Frames& frames);

  int64_t last_output_frame() const { return flow_.last_output_frame; }
  int64_t last_output_time() const { return flow_.last_output_time; }
  // Whether a picture is newer than the last frame that was taken.
  bool IsNewer(uint32_t timestamp) const {
    return static_cast<int32_t>(timestamp - flow_.last_taken_timestamp) > 0;
  }

 private:
  struct Flow {
    int64_t last_output_frame = kNone;
    int64_t last_output_time = kNone;
    int64_t wait_start = kNone;        // since when a complete frame stands behind a gap
    int64_t queue_wait_start = kNone;  // since when the video delay holds a frame back
    int64_t late_start = kNone;        // since when the oldest frame has always waited too long
    uint32_t last_taken_timestamp = 0;
    uint32_t last_output_timestamp = 0;  // of the last that was released
  };

  const RecvRingBuf* Take(Frames::iterator frame, int64_t now);
  void RecycleFront(Frames& frames);

  Flow flow_;
  Frames assembling_;  // by frame number
  Frames output_queue_;
  Frames spare_;
  size_t spare_memory_ = 0;
};

}  // namespace VoctaRTC
