/*
 * Passes frames from list to list by splicing: from the spare ones to assembly, on to the output
 * queue, out to the caller of Release, and back through Recycle. Store fills a frame,
 * IsAnyFrameReady2Decode takes it, DropBacklog then judges the queue, and Release hands out at
 * most one frame for each call. The frame numbers and the starts of all waits are in flow_, which
 * these steps share.
 */
#include "modules/rtp_rtcp/packet_fec/frame_queue.h"

#include <algorithm>

namespace VoctaRTC {
namespace {

constexpr size_t kMaxAssembling = 16;
constexpr int64_t kGapWaitMs = 30;
constexpr size_t kMaxHeldFrames = 180;
constexpr int64_t kMaxHoldMs = 150;
// More than the video delay holds back, and than a network that stood still brings at once.
constexpr size_t kMaxWaitingFrames = 2 * kMaxHeldFrames;
// Beyond the video delay. After a stop, or when much comes at once, a decoder that is fast enough soon
// catches up.
constexpr int64_t kMaxLateMs = 2000;
constexpr int64_t kCatchUpMs = 1000;
constexpr size_t kMaxSpareMemory = 768 * 1024;

}  // namespace

void FrameQueue::Reset() {
  // The last output frame becomes -1, so frame 0 is the next in order.
  flow_ = {};
  Recycle(assembling_);
  Recycle(output_queue_);
}

FrameQueue::Intake FrameQueue::Store(const RecvPacketInfo& packet, std::span<const uint8_t> body,
                                     bool key_frame, bool low_stream, int64_t now) {
  const int64_t number = packet.frame_number;
  // The list is sorted, so this finds the frame itself or the place before which it belongs.
  auto frame = std::ranges::find_if(assembling_, [&](auto& other) { return other.frame_number() >= number; });
  if (frame == assembling_.end() || frame->frame_number() != number) {
    if (spare_.empty()) spare_.emplace_front();
    // A frame made just now was never added to the sum, so this relies on its memory being 0.
    spare_memory_ -= spare_.front().memory();
    // The iterator still points to the frame behind the new one, so one step back reaches it.
    assembling_.splice(frame, spare_, spare_.begin());
    (--frame)->Begin(packet, body.size(), key_frame, low_stream);
  }
  if (packet.k != frame->first_packet().k || packet.m != frame->first_packet().m) return Intake::kOtherShape;
  if (frame->Has(packet.index)) return Intake::kDuplicate;

  frame->Add(packet.index, body, now);
  // The wait starts when the frame becomes complete, not only when someone next asks for a frame.
  if (frame->complete() && number != flow_.last_output_frame + 1 && flow_.wait_start == kNone) {
    flow_.wait_start = now;
  }
  // The lowest number goes, which can be the frame that was just stored.
  if (assembling_.size() > kMaxAssembling) RecycleFront(assembling_);
  return Intake::kStored;
}

const RecvRingBuf* FrameQueue::IsAnyFrameReady2Decode(int64_t now) {
  // Frames at or before the last one taken come too late, and would otherwise hide what follows.
  while (!assembling_.empty() && assembling_.front().frame_number() <= flow_.last_output_frame) {
    RecycleFront(assembling_);
  }
  const auto frame = std::ranges::find_if(assembling_, &RecvRingBuf::complete);
  if (frame == assembling_.end()) return nullptr;
  if (frame->frame_number() == flow_.last_output_frame + 1) {
    flow_.wait_start = kNone;
    return Take(frame, now);
  }
  // This is needed when a gap shows only after a frame was taken: with 4 and 6 complete, taking 4
  // clears the wait, and 6 then starts a new one. Started at 100, it holds until 130 and ends at
  // 131.
  if (flow_.wait_start == kNone) flow_.wait_start = now;
  // The wait goes on after a skip: until a frame comes in order, further gaps cost no more time.
  return now - flow_.wait_start > kGapWaitMs ? Take(frame, now) : nullptr;
}

const RecvRingBuf* FrameQueue::Take(Frames::iterator frame, int64_t now) {
  flow_.last_output_frame = frame->frame_number();
  flow_.last_output_time = now;
  flow_.last_taken_timestamp = frame->first_packet().timestamp;
  // Splicing keeps the iterator and the address valid, so the returned pointer holds until the
  // frame is released or recycled.
  output_queue_.splice(output_queue_.end(), assembling_, frame);
  return &*frame;
}

bool FrameQueue::DropBacklog(int64_t video_delay_ms, int64_t now) {
  // The queue must not be empty here, which holds right after a frame was taken.
  const int64_t late_ms = now - output_queue_.front().complete_time() - video_delay_ms;
  if (late_ms <= kMaxLateMs) {
    flow_.late_start = kNone;
  } else if (flow_.late_start == kNone) {
    flow_.late_start = now;
  }
  // With a delay of 100, a frame complete at 0 is late from 2101 on. If the front is late at each
  // call, the backlog goes at 3102.
  const bool stays_late = flow_.late_start != kNone && now - flow_.late_start > kCatchUpMs;
  if (output_queue_.size() <= kMaxWaitingFrames && !stays_late) return false;
  while (output_queue_.size() > 1) RecycleFront(output_queue_);
  return true;
}

FrameQueue::Frames FrameQueue::Release(uint32_t video_delay, int64_t now) {
  Frames released;
  if (output_queue_.empty()) return released;
  if (flow_.queue_wait_start == kNone) flow_.queue_wait_start = now;
  // Unsigned subtraction gives the right distance across the wrap of the timestamp: 50 -
  // 4294967246 is 100.
  const uint32_t queued = output_queue_.back().first_packet().timestamp - flow_.last_output_timestamp;
  if (queued >= video_delay || output_queue_.size() > kMaxHeldFrames ||
      now - flow_.queue_wait_start > kMaxHoldMs) {
    flow_.queue_wait_start = kNone;
    flow_.last_output_timestamp = output_queue_.front().first_packet().timestamp;
    released.splice(released.end(), output_queue_, output_queue_.begin());
  }
  return released;
}

void FrameQueue::Recycle(Frames& frames) {
  while (!frames.empty()) RecycleFront(frames);
}

void FrameQueue::RecycleFront(Frames& frames) {
  const size_t memory = frames.front().memory();
  // A frame that would lift the spare memory above the limit is freed instead of kept.
  if (spare_memory_ + memory > kMaxSpareMemory) return frames.pop_front();
  spare_memory_ += memory;
  spare_.splice(spare_.begin(), frames, frames.begin());
}

}  // namespace VoctaRTC
