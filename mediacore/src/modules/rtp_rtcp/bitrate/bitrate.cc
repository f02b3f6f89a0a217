/*
 * Turns counted packets and bytes into rate samples. Update only adds to two counters; Process
 * closes the interval, writes its rates over the oldest slot of a ring and starts the counters
 * again. The readers take a mean of the ring, so they change only as often as Process does, except
 * BitrateNow. One lock guards it all.
 */
#include "modules/rtp_rtcp/bitrate/bitrate.h"

#include <algorithm>

#include "system_wrappers/clock.h"

namespace VoctaRTC {
namespace {

constexpr int64_t kMinIntervalMs = 100;
constexpr int64_t kMaxIntervalMs = 10000;

}  // namespace

void Bitrate::Update(size_t bytes) {
  std::scoped_lock hold(lock_);
  byte_count_ += static_cast<int64_t>(bytes);
  ++packet_count_;
}

void Bitrate::Process() {
  std::scoped_lock hold(lock_);
  const int64_t elapsed = clock_.TimeInMilliseconds() - time_last_rate_update_;
  // The counters stay as they are, so a call that comes too early only lengthens the interval.
  if (elapsed < kMinIntervalMs) return;
  if (elapsed <= kMaxIntervalMs) {
    samples_[next_index_] = {.packet_rate = packet_count_ * 1000 / elapsed,
                             .bitrate = byte_count_ * 1000 / elapsed * 8,
                             .interval_ms = elapsed};
    next_index_ = (next_index_ + 1) % samples_.size();
  }
  time_last_rate_update_ += elapsed;
  byte_count_ = 0;
  packet_count_ = 0;
}

uint32_t Bitrate::Mean(int64_t Sample::*rate) const {
  int64_t weighted = 0;
  int64_t total_ms = 0;
  for (const Sample& sample : samples_) {
    // Longer intervals weigh more, and a slot not yet filled has length 0 and weighs nothing.
    weighted += sample.*rate * sample.interval_ms;
    total_ms += sample.interval_ms;
  }
  return total_ms > 0 ? static_cast<uint32_t>(weighted / total_ms) : 0;
}

uint32_t Bitrate::BitrateLast() const {
  std::scoped_lock hold(lock_);
  return Mean(&Sample::bitrate);
}

uint32_t Bitrate::BitrateNow() const {
  std::scoped_lock hold(lock_);
  const uint32_t last = Mean(&Sample::bitrate);
  const int64_t elapsed = std::max<int64_t>(clock_.TimeInMilliseconds() - time_last_rate_update_, 0);
  if (elapsed > kMaxIntervalMs) return last;
  // Treats the mean as one more second ahead of the open interval: a mean of 15998 and 4000 bytes
  // in 1000 ms give 47998000 / 2000 = 23999.
  return static_cast<uint32_t>((int64_t{last} * 1000 + byte_count_ * 8000) / (elapsed + 1000));
}

uint32_t Bitrate::PacketRate() const {
  std::scoped_lock hold(lock_);
  return Mean(&Sample::packet_rate);
}

int64_t Bitrate::time_last_rate_update() const {
  std::scoped_lock hold(lock_);
  return time_last_rate_update_;
}

}  // namespace VoctaRTC
