#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "modules/video_coding/jitter_buffer/frame_buffer.h"

namespace VoctaRTC {

using FrameSlot = std::unique_ptr<VCMFrameBuffer>;

// The slots of one jitter buffer that are not in use. They keep their memory.
class FramePool {
 public:
  static constexpr int kMaxSlots = 300;

  explicit FramePool(int32_t trace_id);

  // Returns a slot that was reset, or null when all are in use.
  FrameSlot Take();
  // Ignores null.
  void Return(FrameSlot slot);

 private:
  const int32_t trace_id_;
  int slot_count_ = 6;
  std::vector<FrameSlot> free_;
};

// Frames in the order of their timestamps, oldest first. Those that leave go back to the pool.
class FrameList {
 public:
  explicit FrameList(FramePool& pool) : pool_(pool) {}

  void Insert(FrameSlot frame);
  // Returns null when there is none.
  VCMFrameBuffer* Find(uint32_t timestamp) const;
  FrameSlot Extract(uint32_t timestamp);
  void DropFront();
  void Clear();
  void CopyFrom(const FrameList& other);

  bool empty() const { return frames_.empty(); }
  size_t size() const { return frames_.size(); }
  VCMFrameBuffer& operator[](size_t index) const { return *frames_[index]; }
  VCMFrameBuffer& front() const { return *frames_.front(); }
  VCMFrameBuffer& back() const { return *frames_.back(); }
  auto begin() const { return frames_.begin(); }
  auto end() const { return frames_.end(); }

 private:
  FramePool& pool_;
  std::vector<FrameSlot> frames_;
};

// How an object appears in the trace.
inline uint32_t TraceAddress(const void* object) { return reinterpret_cast<uintptr_t>(object); }

}  // namespace VoctaRTC
