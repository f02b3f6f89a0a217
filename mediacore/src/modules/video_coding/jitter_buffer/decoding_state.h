#pragma once

#include <cstdint>

#include "modules/video_coding/jitter_buffer/frame_buffer.h"

namespace VoctaRTC {

// What was last handed to the decoder, and whether a frame continues it.
class VCMDecodingState {
 public:
  void Reset() { *this = {}; }
  void SetState(const VCMFrameBuffer& frame);
  void SetSeqNum(uint16_t sequence_number) { sequence_number_ = sequence_number; }

  bool IsOldFrame(const VCMFrameBuffer& frame) const { return IsOld(frame.TimeStamp(), frame.stream()); }
  bool IsOldPacket(const VCMPacket& packet) const { return IsOld(packet.timestamp, packet.stream()); }
  // Whether the decoder has, as far as the frame's headers tell, the pictures that it builds on.
  bool ContinuousFrame(const VCMFrameBuffer& frame) const;
  // Whether a frame that it builds on is known to be missing. In doubt none is.
  bool MissesFrameBefore(const VCMFrameBuffer& frame) const;
  // Whether no packet lies between.
  bool IsNextFrame(const VCMFrameBuffer& frame) const {
    return !initial_ && SequenceNumberFollows(frame.session());
  }

  // A late packet of the last frame leaves no gap before the next one.
  void UpdateOldPacket(const VCMPacket& packet);
  // Steps over a frame of padding, if it comes next; true when the frame is of no further use.
  bool UpdateEmptyFrame(const VCMFrameBuffer& frame);

  uint32_t time_stamp() const { return timestamp_; }
  uint16_t sequence_num() const { return sequence_number_; }
  // Nothing was decoded yet: only a key frame continues.
  bool in_initial_state() const { return initial_; }
  // No frame of any temporal layer is missing.
  bool full_sync() const { return full_sync_; }

 private:
  bool IsOld(uint32_t timestamp, uint8_t stream) const;
  bool StaysInSync(const VCMSessionInfo& frame) const;
  bool ContinuesBaseLayer(const VCMSessionInfo& frame) const;
  bool HasPictureIds(const VCMSessionInfo& frame) const;
  // Returns 0 or less where the sender doesn't number its frames, or began anew.
  int32_t StepTo(const VCMFrameBuffer& frame) const;
  bool PictureIdFollows(const VCMSessionInfo& frame) const;
  bool SequenceNumberFollows(const VCMSessionInfo& frame) const;

  bool initial_ = true;
  bool full_sync_ = true;
  uint16_t sequence_number_ = 0;
  uint32_t timestamp_ = 0;
  uint8_t stream_ = 0;
  uint32_t key_frame_timestamp_ = 0;
  uint32_t frame_number_ = 0;  // of H.264; always 0 where the sender doesn't tell
  // -1 is none.
  int32_t picture_id_ = -1;
  int32_t temporal_id_ = -1;
  int32_t tl0_pic_id_ = -1;
};

}  // namespace VoctaRTC
