/*
 * Decides how large a packet must at least be so that the far end can measure the link, and tracks
 * how many milliseconds of data wait on it. For a packet that may be filled,
 * VrtcIsacfix_GetMinBytes takes a rate from the start burst or a periodic burst, turns it into
 * bytes, and then updates the age and the buffer estimate that steer later bursts.
 * VrtcIsacfix_UpdateRateModel keeps that estimate going for other packets. The bottleneck is a
 * divisor and must not be 0.
 */
#include "codecs/isac/fixed/rate_model.h"

#include <algorithm>

#include "codecs/isac/format/frame_clock.h"

namespace isacfix {
namespace {

using namespace isac;

constexpr int kStartBurstPackets = 5;
constexpr int kStartBurstRate = 20000;
constexpr int kBurstPackets = 3;
constexpr int kBurstIntervalMs = 800;

bool IsFrameLength(int samples) { return samples == kFrameLength || samples == kLongFrameLength; }

// Returns by what to multiply the bottleneck, in Q9.
int BurstFactor(int buffered_ms, int frame_length, int max_delay_ms) {
  // Below about two thirds of the allowed delay, the extra is spread so that a burst of three
  // packets would roughly fill it.
  if (buffered_ms < (342 * max_delay_ms) >> 9) {
    return 512 + kSamplesPerMs * ((max_delay_ms * (4096 / (kBurstPackets * frame_length))) >> 3);
  }
  const int inverse_q12 = 4096 / frame_length;
  const int excess = kSamplesPerMs * (buffered_ms - max_delay_ms);
  int factor = 0;
  if (excess < 0) {
    // This one packet may fill the rest of the delay: with 10 ms left and 480 samples, 512 + 16 *
    // ((10 * 8) >> 3) = 672, or 1.31 times the bottleneck.
    factor = 512 + kSamplesPerMs * (((max_delay_ms - buffered_ms) * inverse_q12) >> 3);
  } else if (excess < frame_length) {
    factor = 512 - ((excess * inverse_q12) >> 3);
  }
  return factor < 532 ? factor + 22 : factor;
}

int MinimumRate(IsacFixRateModel& model, int frame_length, int bottleneck, int max_delay_ms) {
  // The counter starts at 15, so ten packets get no minimum and the next five get the start rate.
  if (model.initial_counter > 0) return model.initial_counter-- <= kStartBurstPackets ? kStartBurstRate : 0;
  if (model.burst_counter == 0) return 0;
  --model.burst_counter;
  return (bottleneck * BurstFactor(model.still_buffered_ms, frame_length, max_delay_ms) + 256) >> 9;
}

void Buffer(IsacFixRateModel& model, int bytes, int frame_length, int bottleneck, int most_ms) {
  // Adds the time that the packet takes on the link and subtracts the time until the next: 75
  // bytes at 20000 bit/s take 30 ms, which a frame of 480 samples just cancels.
  model.still_buffered_ms = std::clamp(
      model.still_buffered_ms + bytes * 8000 / bottleneck - frame_length / kSamplesPerMs, 0, most_ms);
}

}  // namespace

int VrtcIsacfix_GetMinBytes(IsacFixRateModel& model, int bytes, int frame_length, int bottleneck,
                            int max_delay_ms) {
  const int min_bytes = MinimumRate(model, frame_length, bottleneck, max_delay_ms) * frame_length / 128000;
  bytes = std::max(bytes, min_bytes);
  const bool exceeds = bytes * 128000 / frame_length > (517 * bottleneck) >> 9;
  // A second large packet in a row takes 400 ms off the age, so a full burst of three takes off
  // 800. A lone large packet still lets the age grow.
  const int ageing = exceeds && model.previous_exceeded ? -kBurstIntervalMs / (kBurstPackets - 1)
                                                        : frame_length / kSamplesPerMs;
  model.exceed_age_ms = std::clamp<int>(model.exceed_age_ms + ageing, 0, INT16_MAX);
  model.previous_exceeded = exceeds;
  // If this packet is itself above the bottleneck, it counts as the first of the burst and two
  // remain.
  if (model.exceed_age_ms > kBurstIntervalMs && model.burst_counter == 0)
    model.burst_counter = kBurstPackets - exceeds;
  Buffer(model, bytes, frame_length, bottleneck, 2000);
  return min_bytes;
}

void VrtcIsacfix_UpdateRateModel(IsacFixRateModel& model, int bytes, int frame_length, int bottleneck) {
  // Ends the start burst for good, even if it was still to come.
  model.initial_counter = 0;
  Buffer(model, bytes, frame_length, bottleneck, INT16_MAX);
}

int16_t VrtcIsacfix_GetNewFrameLength(int bottleneck, int16_t frame_length) {
  return IsFrameLength(frame_length) ? AdaptedFrameLength(bottleneck, frame_length) : -1;
}

int16_t VrtcIsacfix_GetSnr(int bottleneck, int frame_length) {
  return static_cast<int16_t>(IsFrameLength(frame_length) ? -22500 + ((500 * bottleneck) >> 10) : -1);
}

}  // namespace isacfix
