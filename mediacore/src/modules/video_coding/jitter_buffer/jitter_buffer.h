#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <vector>

#include "modules/video_coding/jitter_buffer/decoding_state.h"
#include "modules/video_coding/jitter_buffer/frame_list.h"
#include "modules/video_coding/jitter_buffer/incoming_rates.h"
#include "modules/video_coding/jitter_buffer/jitter_sampler.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/threads/critical_section_wrapper.h"
#include "system_wrappers/threads/event_wrapper.h"

namespace VoctaRTC {

struct NackMode {
  static constexpr int32_t kNoThreshold = -1;

  bool enabled = false;
  int32_t low_rtt_ms = kNoThreshold;   // from here on, no delay is added for retransmissions
  int32_t high_rtt_ms = kNoThreshold;  // from here on, they aren't awaited
};

// Beyond these, the buffer gives up on what is missing and goes on from a key frame.
struct NackLimits {
  size_t max_list_size = 0;
  int32_t max_packet_age = 0;          // in sequence numbers
  int32_t max_incomplete_time_ms = 0;  // 0: none
};

// Collects the packets of one stream into frames, and knows which packets are missing. A frame can be taken
// as soon as it is complete, even after a gap; but the decoder is only woken for one that continues what it
// has, so that what is missing before another may still come while the decoder waits.
//
// So "the next frame" has five meanings, from the strictest to the loosest. Of VCMDecodingState: IsNextFrame,
// no packet lies between it and the last one; ContinuousFrame, the decoder has the pictures that it builds
// on. Of the frames here: NextIntactTimestamp, the oldest that is complete and for which nothing earlier may
// still come, or else a later key frame; NextCompleteTimestamp, the oldest if it is complete, even after a
// gap; NextMaybeIncompleteTimestamp, the oldest as it is.
//
// Packets come on one thread and frames are taken on another.
class VCMJitterBuffer {
 public:
  struct TimestampRange {
    uint32_t first = 0;
    uint32_t last = 0;
  };

  // Only a `master` traces each frame.
  VCMJitterBuffer(Clock& clock, EventFactory& events, int32_t trace_id, bool master);

  void Start();
  // Also wakes a thread that waits for a frame.
  void Stop();
  bool Running() const;
  // Drops all frames, and waits for a key frame.
  void Flush();
  // Takes over the settings, the state and copies of the frames.
  void CopyFrom(const VCMJitterBuffer& other);

  // `retransmitted` is set for a frame that can now be decoded: whether any of its packets was missed before.
  VCMFrameBufferEnum InsertPacket(const VCMPacket& packet, bool* retransmitted);

  // Returns the timestamp of the oldest frame that can be decoded, when that is complete or becomes so in
  // time.
  std::optional<uint32_t> NextCompleteTimestamp(uint32_t max_wait_ms);
  // Does the same for an incomplete frame, where errors are allowed and a later frame has begun to arrive.
  std::optional<uint32_t> NextMaybeIncompleteTimestamp();
  // Returns the timestamp of the oldest complete frame that needs nothing more: the next one, or a later key
  // frame.
  std::optional<uint32_t> NextIntactTimestamp() const;
  // Returns false when decoding can only go on with errors.
  bool CompleteSequenceWithNextFrame();
  // Returns the frame, ready for the decoder, or null. Older frames are of no use afterwards. Give it back
  // with ReleaseFrame.
  FrameSlot ExtractAndSetDecode(uint32_t timestamp);
  void ReleaseFrame(FrameSlot frame);
  // Returns when the last packet of a frame that was taken came, in ms; -1 when it isn't known.
  static int64_t LastPacketTime(const VCMFrameBuffer& frame, bool* retransmitted);
  uint32_t LastDecodedTimestamp() const;

  void SetNackMode(const NackMode& mode);
  bool nack_enabled() const;
  void SetNackSettings(const NackLimits& limits);
  // Returns the missing sequence numbers, oldest first.
  std::vector<uint16_t> GetNackList(bool* request_key_frame);

  void SetDecodeErrorMode(VCMDecodeErrorMode mode);
  VCMDecodeErrorMode decode_error_mode() const;
  void UpdateRtt(uint32_t rtt_ms);

  uint32_t EstimatedJitterMs();
  // Counts the complete frames.
  VCMFrameCount FrameStatistics() const;
  IncomingRates::Rates IncomingRateStatistics();
  uint32_t num_discarded_packets() const;
  // Returns the first and the last timestamp of the frames that can be decoded.
  TimestampRange RenderBufferSize();

 private:
  static constexpr uint32_t kDefaultRttMs = 200;

  // All that the buffer holds but the frames.
  struct State {
    JitterSampler jitter;
    bool running = false;
    VCMDecodingState decoded = {};
    DecodePolicy policy = {.rtt_ms = kDefaultRttMs};
    int frames_averaged = 0;

    NackMode nack = {};
    NackLimits nack_limits = {};
    std::deque<uint16_t> missing = {};             // oldest first
    std::optional<uint16_t> latest_received = {};  // none after a start or a flush

    VCMFrameCount complete_frames = {};
    IncomingRates rates = {};
    uint32_t discarded_packets = 0;
    uint32_t dropped_frames = 0;
    int old_packets_in_a_row = 0;
  };

  // jitter_buffer.cc
  void StartOver();
  VCMFrameBufferEnum DiscardOldPacket(const VCMPacket& packet);
  VCMFrameBuffer* FindFrame(uint32_t timestamp) const;
  FrameSlot ExtractFrame(uint32_t timestamp);
  bool TakeNewFrame(FrameSlot* frame);
  VCMFrameBufferEnum InsertIntoFrame(const VCMPacket& packet, VCMFrameBuffer& frame);
  VCMFrameBufferEnum FileFrame(FrameSlot frame);
  VCMFrameBufferEnum FileDecodableFrame(FrameSlot frame);
  void CountFrame(const VCMFrameBuffer& frame);
  // Whether the frame continues what was decoded, or what will be before it; the decoder is woken then.
  bool IsContinuous(const VCMFrameBuffer& frame) const;
  void FindAndInsertContinuousFrames(const VCMFrameBuffer& new_frame);
  bool OldestFrameIsComplete() const;
  bool MayStillGetEarlier(const VCMFrameBuffer& frame) const;
  void UpdateAveragePacketsPerFrame(size_t packets);
  void CleanUpOldOrEmptyFrames();

  // jitter_buffer_nack.cc. Those that return a bool give false when only a new key frame helps.
  bool NoteArrival(const VCMPacket& packet, VCMFrameBuffer& frame);
  bool UpdateNackList(uint16_t sequence_number);
  bool HandleTooLargeNackList();
  bool HandleTooOldPackets(uint16_t latest_sequence_number);
  bool HandleMissingFirstKeyFrame(bool* request_key_frame);
  bool HandleTooLongIncompleteTime();
  bool RecycleFramesUntilKeyFrame();
  size_t RecycleUntilKeyFrame(FrameList& frames);
  void RestartAt(const VCMFrameBuffer& key_frame);
  void DropPacketsFromNackList(uint16_t up_to);

  Clock& clock_;
  const int32_t trace_id_;
  const bool master_;
  const std::unique_ptr<EventWrapper> frame_event_;

  mutable CriticalSection lock_;
  FramePool pool_;
  FrameList decodable_{pool_};
  FrameList incomplete_{pool_};
  State state_;
};

}  // namespace VoctaRTC
