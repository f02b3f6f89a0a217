/*
 * Tracks the last frame handed to the decoder and judges from headers whether another one can
 * follow it. The checks go from strong evidence to weak: key frame, base layer index, picture id,
 * H.264 frame number and finally the time since a key frame. SetState replaces the whole reference
 * point, while late packets and padding move just parts of it.
 */
#include "modules/video_coding/jitter_buffer/decoding_state.h"

#include "system_wrappers/modular_order.h"

namespace VoctaRTC {
namespace {

// Without picture ids and frame numbers, frames count as continuous for this long after a key frame.
constexpr uint32_t kTicksTrustedAfterKeyFrame = 120000;

}  // namespace

void VCMDecodingState::SetState(const VCMFrameBuffer& frame) {
  const VCMSessionInfo& session = frame.session();
  const bool layered = session.TemporalId() >= 0 && session.Tl0PicId() >= 0;
  // Has to be worked out before the fields below change, since StaysInSync compares the frame with
  // the last one. Once lost, sync returns with a key frame, a layer sync frame or a frame without
  // layers.
  full_sync_ = !layered || frame.IsKeyFrame() || session.LayerSync() || (full_sync_ && StaysInSync(session));
  initial_ = false;
  sequence_number_ = session.HighSequenceNumber();
  timestamp_ = frame.TimeStamp();
  stream_ = frame.stream();
  frame_number_ = frame.CodecSpecific()->h264.frame_number;
  picture_id_ = session.PictureId();
  temporal_id_ = session.TemporalId();
  tl0_pic_id_ = session.Tl0PicId();
  if (frame.IsKeyFrame()) key_frame_timestamp_ = timestamp_;
}

bool VCMDecodingState::ContinuousFrame(const VCMFrameBuffer& frame) const {
  const VCMSessionInfo& session = frame.session();
  if (frame.IsKeyFrame()) return true;
  if (initial_) return false;
  if (ContinuesBaseLayer(session)) return true;
  // Frames of upper layers have to build on the same base frame as the last one; without layers
  // both ids are -1 and pass.
  if (session.Tl0PicId() != tl0_pic_id_ || (!full_sync_ && !session.LayerSync())) return false;
  if (HasPictureIds(session)) return PictureIdFollows(session);
  // A frame between may only have been overtaken, and without it nothing is seen up to the next key frame.
  if (const int32_t step = StepTo(frame); step > 0) return step == 1;
  // The unsigned subtraction also holds when the timestamp wraps around: from 0xFFFFFF00 to 0x100
  // is 512 ticks.
  return frame.TimeStamp() - key_frame_timestamp_ <= kTicksTrustedAfterKeyFrame;
}

bool VCMDecodingState::MissesFrameBefore(const VCMFrameBuffer& frame) const {
  const bool numbered = HasPictureIds(frame.session()) || StepTo(frame) > 0;
  // After H.264 frame 5, frame 7 counts as a gap unless its packets follow on directly, which
  // shows that nothing lies between.
  return !initial_ && numbered && !ContinuousFrame(frame) && !IsNextFrame(frame);
}

void VCMDecodingState::UpdateOldPacket(const VCMPacket& packet) {
  // If the last frame ended at 10 and its packet 11 comes late, a next frame that starts at 12 is
  // then seen as adjacent.
  if (packet.timestamp == timestamp_ && IsNewer(packet.sequence_number, sequence_number_)) {
    sequence_number_ = packet.sequence_number;
  }
}

bool VCMDecodingState::UpdateEmptyFrame(const VCMFrameBuffer& frame) {
  const VCMSessionInfo& session = frame.session();
  const bool single = session.LowSequenceNumber() == session.HighSequenceNumber();
  if (initial_) return single;
  if (!(single && IsNextFrame(frame)) && !ContinuousFrame(frame)) return false;
  // Moves the packet position and the time alone; picture ids and layers still describe the last
  // decoded frame, as padding adds no picture.
  sequence_number_ = session.HighSequenceNumber();
  timestamp_ = frame.TimeStamp();
  return true;
}

// The stream that is changed to may begin with the picture that was last seen of the other.
bool VCMDecodingState::IsOld(uint32_t timestamp, uint8_t stream) const {
  if (initial_ || (timestamp == timestamp_ && stream != stream_)) return false;
  return !IsNewer(timestamp, timestamp_);
}

bool VCMDecodingState::StaysInSync(const VCMSessionInfo& frame) const {
  if (!HasPictureIds(frame)) return SequenceNumberFollows(frame);
  // The base index may stay or go up by one: after 7, 8 passes and 9 doesn't. The wrap from 255 to
  // 0 gives -255 and passes too.
  return frame.Tl0PicId() - tl0_pic_id_ <= 1 && PictureIdFollows(frame);
}

bool VCMDecodingState::ContinuesBaseLayer(const VCMSessionInfo& frame) const {
  if (frame.TemporalId() != 0) return false;
  // The index has 8 bits, so 0 follows 255. Upper-layer frames lost in between don't matter to a
  // base frame.
  return tl0_pic_id_ < 0 ? temporal_id_ < 0 : frame.Tl0PicId() == (tl0_pic_id_ + 1) % 256;
}

bool VCMDecodingState::HasPictureIds(const VCMSessionInfo& frame) const {
  return picture_id_ >= 0 && frame.PictureId() >= 0;
}

int32_t VCMDecodingState::StepTo(const VCMFrameBuffer& frame) const {
  // The signed view of the unsigned difference handles both cases: from 0xFFFFFFFF to 0 is a step
  // of 1, while a restart from 500 to 0 gives -500.
  return static_cast<int32_t>(frame.CodecSpecific()->h264.frame_number - frame_number_);
}

// A sender counts in 7 bits or in 15, so either may follow 127.
bool VCMDecodingState::PictureIdFollows(const VCMSessionInfo& frame) const {
  return frame.PictureId() == (picture_id_ + 1) % 0x8000 || (picture_id_ == 0x7F && frame.PictureId() == 0);
}

bool VCMDecodingState::SequenceNumberFollows(const VCMSessionInfo& frame) const {
  // Without the cast, 65535 + 1 would be 65536 as an int and never match the wrapped number 0.
  return frame.LowSequenceNumber() == static_cast<uint16_t>(sequence_number_ + 1);
}

}  // namespace VoctaRTC
