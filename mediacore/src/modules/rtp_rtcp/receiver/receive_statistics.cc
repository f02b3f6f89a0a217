/*
 * Keeps one StreamStatisticianImpl per SSRC, created by its first packet, and passes packets,
 * settings and the periodic rate update on to it. lock_ guards the map and is held during these
 * calls. Streams are not removed, only moved to another SSRC, so the pointers that GetStatistician
 * and GetActiveStatisticians hand out stay valid for the life of this object, even after the lock
 * is released.
 */
#include "modules/rtp_rtcp/receiver/receive_statistics.h"

#include <algorithm>

#include "modules/rtp_rtcp/receiver/stream_statistician_impl.h"
#include "system_wrappers/clock.h"

namespace VoctaRTC {
namespace {

constexpr int64_t kProcessIntervalMs = 1000;
constexpr int64_t kActiveMs = 8000;

class ReceiveStatisticsImpl final : public ReceiveStatistics {
 public:
  explicit ReceiveStatisticsImpl(Clock& clock) : clock_(clock) {}

  void IncomingPacket(const RTPHeader& header, size_t bytes, bool retransmitted) override {
    std::scoped_lock hold(lock_);
    std::unique_ptr<StreamStatisticianImpl>& stream = streams_[header.ssrc];
    if (!stream) stream = std::make_unique<StreamStatisticianImpl>(clock_);
    stream->IncomingPacket(header, bytes, retransmitted);
  }

  void ChangeSsrc(uint32_t from, uint32_t to) override {
    std::scoped_lock hold(lock_);
    if (!streams_.contains(from) || streams_.contains(to)) return;
    // Only the owning pointer moves, so a pointer that was obtained under `from` now leads to the
    // stream of `to`.
    streams_[to] = std::move(streams_.extract(from).mapped());
  }

  StatisticianMap GetActiveStatisticians() const override {
    std::scoped_lock hold(lock_);
    const int64_t now = clock_.CurrentNtpInMilliseconds();
    StatisticianMap active;
    for (const auto& [ssrc, stream] : streams_) {
      uint32_t seconds;
      uint32_t fraction;
      stream->LastReceiveTimeNtp(&seconds, &fraction);
      // Both are NTP times in ms. A stream is still active after 7999 ms of silence and no longer
      // after 8000.
      if (now - Clock::NtpToMs(seconds, fraction) < kActiveMs) active[ssrc] = stream.get();
    }
    return active;
  }

  StreamStatistician* GetStatistician(uint32_t ssrc) const override {
    std::scoped_lock hold(lock_);
    const auto entry = streams_.find(ssrc);
    return entry == streams_.end() ? nullptr : entry->second.get();
  }

  void SetMaxReorderingThreshold(int32_t threshold) override {
    std::scoped_lock hold(lock_);
    for (const auto& [ssrc, stream] : streams_) stream->SetMaxReorderingThreshold(threshold);
  }

  int32_t TimeUntilNextProcess() override {
    std::scoped_lock hold(lock_);
    // With the last run at 5000 and the time at 5400, 600 ms are left. An overdue run gives 0, not
    // a negative time.
    const int64_t left = last_process_ms_ + kProcessIntervalMs - clock_.TimeInMilliseconds();
    return static_cast<int32_t>(std::max<int64_t>(left, 0));
  }

  int32_t Process() override {
    std::scoped_lock hold(lock_);
    for (const auto& [ssrc, stream] : streams_) stream->ProcessBitrate();
    last_process_ms_ = clock_.TimeInMilliseconds();
    return 0;
  }

 private:
  Clock& clock_;
  mutable std::mutex lock_;
  std::map<uint32_t, std::unique_ptr<StreamStatisticianImpl>> streams_;
  int64_t last_process_ms_ = 0;
};

}  // namespace

std::unique_ptr<ReceiveStatistics> ReceiveStatistics::Create(Clock* clock) {
  return std::make_unique<ReceiveStatisticsImpl>(*clock);
}

}  // namespace VoctaRTC
