#include "modules/video_coding/jitter_buffer/frame_list.h"

#include <algorithm>

#include "system_wrappers/logging/trace.h"
#include "system_wrappers/modular_order.h"

namespace VoctaRTC {

FramePool::FramePool(int32_t trace_id) : trace_id_(trace_id), free_(slot_count_) {
  std::ranges::generate(free_, std::make_unique<VCMFrameBuffer>);
}

FrameSlot FramePool::Take() {
  if (free_.empty()) {
    if (slot_count_ == kMaxSlots) return nullptr;
    free_.push_back(std::make_unique<VCMFrameBuffer>());
    Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_,
               "JB(0x%x) FB(0x%x): Jitter buffer  increased to:%d frames", TraceAddress(this),
               TraceAddress(free_.back().get()), ++slot_count_);
  }
  FrameSlot slot = std::move(free_.back());
  free_.pop_back();
  slot->Reset();
  return slot;
}

void FramePool::Return(FrameSlot slot) {
  if (slot) free_.push_back(std::move(slot));
}

void FrameList::Insert(FrameSlot frame) {
  auto place = frames_.end();
  while (place != frames_.begin() && IsNewer(place[-1]->TimeStamp(), frame->TimeStamp())) --place;
  frames_.insert(place, std::move(frame));
}

VCMFrameBuffer* FrameList::Find(uint32_t timestamp) const {
  const auto found = std::ranges::find(frames_, timestamp, &VCMFrameBuffer::TimeStamp);
  return found == frames_.end() ? nullptr : found->get();
}

FrameSlot FrameList::Extract(uint32_t timestamp) {
  const auto found = std::ranges::find(frames_, timestamp, &VCMFrameBuffer::TimeStamp);
  if (found == frames_.end()) return nullptr;
  FrameSlot frame = std::move(*found);
  frames_.erase(found);
  return frame;
}

void FrameList::DropFront() { pool_.Return(Extract(front().TimeStamp())); }

void FrameList::Clear() {
  for (FrameSlot& frame : frames_) pool_.Return(std::move(frame));
  frames_.clear();
}

void FrameList::CopyFrom(const FrameList& other) {
  Clear();
  for (const FrameSlot& frame : other) {
    FrameSlot copy = pool_.Take();
    if (!copy) return;
    *copy = *frame;
    frames_.push_back(std::move(copy));
  }
}

}  // namespace VoctaRTC
