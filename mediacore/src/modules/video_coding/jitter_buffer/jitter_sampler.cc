/*
 * Measures frames by their size and the arrival of their latest packet, and turns the differences
 * between them into updates of the jitter estimate. OnFrameTaken opens a pending sample, to which
 * OnPacket adds late packets. A pending sample is fed before the next one, so the delays are taken
 * in the order in which the frames left the buffer.
 */
#include "modules/video_coding/jitter_buffer/jitter_sampler.h"

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr int64_t kMaxPendingMs = 2000;

}  // namespace

void JitterSampler::OnPacket(const VCMPacket& packet, int64_t now_ms) {
  if (!pending_ || packet.frame_type == kFrameEmpty) return;
  if (packet.timestamp == pending_->timestamp) {
    // The sample grows with its late packets and its time moves to the newest of them, which also
    // starts the 2000 ms anew.
    pending_->bytes += packet.payload.size();
    pending_->latest_packet_ms = now_ms;
  } else if (now_ms - pending_->latest_packet_ms >= kMaxPendingMs) {
    // It takes a packet of another frame to close the sample, once 2000 ms have passed since its
    // latest packet.
    FeedPendingFrame();
  }
}

void JitterSampler::OnFrameTaken(const VCMFrameBuffer& frame) {
  // The delay of a retransmission is accounted for by the round-trip time.
  if (frame.IsRetransmitted()) return estimator_.FrameNacked();
  // A frame without bytes does not close the pending sample.
  if (frame.Length() == 0) return;

  // Must come before the new sample, which would otherwise overwrite the pending one or be fed
  // ahead of it.
  FeedPendingFrame();
  const Sample sample = {.timestamp = frame.TimeStamp(),
                         .bytes = frame.Length(),
                         .latest_packet_ms = frame.LatestPacketTimeMs()};
  if (!frame.session().complete()) {
    pending_ = sample;
    return;
  }
  Trace::Add(
      kTraceDebug, kTraceVideoCoding, trace_id_,
      "Received complete frame timestamp %u frame type %d frame size %u at time %u, jitter estimate was %u",
      sample.timestamp, frame.session().frame_type(), sample.bytes,
      static_cast<uint32_t>(sample.latest_packet_ms), estimator_.GetJitterEstimate(1));
  Feed(sample, false);
}

void JitterSampler::FeedPendingFrame() {
  if (!pending_) return;
  Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_,
             "Received incomplete frame timestamp %u frame size %u at time %u", pending_->timestamp,
             pending_->bytes, static_cast<uint32_t>(pending_->latest_packet_ms));
  Feed(*pending_, true);
  pending_.reset();
}

void JitterSampler::Feed(const Sample& sample, bool incomplete) {
  Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_,
             "Packet received and sent to jitter estimate with: timestamp=%u wall_clock=%u", sample.timestamp,
             static_cast<uint32_t>(sample.latest_packet_ms));
  // Without a delay from CalculateDelay, the sample leaves the estimate as it is.
  if (const auto delay_ms = delay_.CalculateDelay(sample.timestamp, sample.latest_packet_ms)) {
    estimator_.UpdateEstimate(*delay_ms, sample.bytes, incomplete);
  }
}

}  // namespace VoctaRTC
