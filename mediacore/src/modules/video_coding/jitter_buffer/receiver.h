#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "modules/video_coding/jitter_buffer/jitter_buffer.h"
#include "modules/video_coding/timing/timing.h"

namespace VoctaRTC {

// The state of the dual receiver; the master is always receiving.
enum VCMReceiverState : int32_t { kReceiving = 0, kPassive = 1, kWaitForPrimaryDecode = 2 };

enum VCMNackStatus : int32_t { kNackOk = 0, kNackNeedMoreMemory = 1, kNackKeyFrameRequest = 2 };

// A jitter buffer whose frames come out when they are due. A master receiver may be paired with a dual one,
// which takes over the last undamaged state when the master goes on with errors, and waits for
// retransmissions.
class VCMReceiver {
 public:
  VCMReceiver(VCMTiming& timing, Clock& clock, EventFactory& events, int32_t trace_id, bool master);

  // Empties or starts the jitter buffer.
  void Reset();
  // Does the same; a dual receiver also switches NACK off.
  void Initialize();

  // Returns kVcmOk, kVcmFlushIndicator or kVcmJitterBufferError.
  int32_t InsertPacket(const VCMPacket& packet);

  // Returns the next frame with its render time, or null. After a gap, or without `render_timing`, it is held
  // until it must be decoded. `dual` may be null.
  FrameSlot FrameForDecoding(uint16_t max_wait_ms, bool render_timing, VCMReceiver* dual);
  // Gives complete frames only, from 50 ms before they are due; it sleeps that long over an earlier one. A
  // frame after a gap is due later: what is missing may be sent again.
  FrameSlot FrameForDecodingEx(uint16_t max_wait_ms);
  void ReleaseFrame(FrameSlot frame) { jitter_buffer_.ReleaseFrame(std::move(frame)); }

  // Makes a dual receiver passive.
  void SetNackMode(const NackMode& mode);
  bool nack_enabled() const { return jitter_buffer_.nack_enabled(); }
  void SetNackSettings(const NackLimits& limits) { jitter_buffer_.SetNackSettings(limits); }
  VCMNackStatus NackList(size_t max_size, std::vector<uint16_t>* list);
  void UpdateRtt(uint32_t rtt_ms) { jitter_buffer_.UpdateRtt(rtt_ms); }
  void SetDecodeErrorMode(VCMDecodeErrorMode mode) { jitter_buffer_.SetDecodeErrorMode(mode); }
  VCMDecodeErrorMode DecodeErrorMode() const { return jitter_buffer_.decode_error_mode(); }
  // Widens the bound beyond which a frame's render time counts as an error. Returns 0, or -1 outside 0 to
  // 10000.
  int32_t SetMinReceiverDelay(int32_t delay_ms);

  IncomingRates::Rates ReceiveStatistics() { return jitter_buffer_.IncomingRateStatistics(); }
  VCMFrameCount ReceivedFrameCount() const { return jitter_buffer_.FrameStatistics(); }
  uint32_t DiscardedPackets() const { return jitter_buffer_.num_discarded_packets(); }
  // The time from the first to the last frame that waits for the decoder.
  int32_t RenderBufferSizeMs();

  VCMReceiverState State() const { return state_; }
  void UpdateState(VCMReceiverState state) { state_ = state; }
  // Takes the state from a frame that the master hands to its decoder.
  void UpdateState(const VCMEncodedFrame& frame);
  // Whether `dual_frame` is this receiver's latest; `dual` then only waits for the next good frame.
  bool DualDecoderCaughtUp(const VCMEncodedFrame& dual_frame, VCMReceiver& dual) const;
  void CopyJitterBufferStateFromReceiver(const VCMReceiver& other) {
    jitter_buffer_.CopyFrom(other.jitter_buffer_);
  }

 private:
  static constexpr int32_t kMaxDelayMs = 10000;

  std::optional<int64_t> PlanRenderTime(uint32_t timestamp);
  bool IsPlausible(int64_t render_time_ms, int64_t now_ms) const;
  FrameSlot TakeFrame(uint32_t timestamp, int64_t render_time_ms);

  VCMTiming& timing_;
  Clock& clock_;
  const int32_t trace_id_;
  const bool master_;
  VCMJitterBuffer jitter_buffer_;
  const std::unique_ptr<EventWrapper> render_event_;
  std::atomic<VCMReceiverState> state_ = kPassive;
  std::atomic<int32_t> delay_bound_ms_ = kMaxDelayMs;
};

}  // namespace VoctaRTC
