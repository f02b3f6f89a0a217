#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>

#include "common_rtp/rtp_records.h"
#include "system_wrappers/threads/module.h"

namespace VoctaRTC {

class Clock;

// Loss, jitter and rate of one received stream. Callable from any thread.
class StreamStatistician {
 public:
  struct Statistics : RtcpStatistics {
    uint32_t max_jitter = 0;
  };

  virtual ~StreamStatistician() = default;
  // With `reset`, makes a new report; without, repeats the last one. Returns false when there is nothing to
  // report.
  virtual bool GetStatistics(Statistics* statistics, bool reset) = 0;
  // Either may be null.
  virtual void GetDataCounters(uint32_t* bytes, uint32_t* packets) const = 0;
  // In bit/s.
  virtual uint32_t BitrateReceived() const = 0;
  virtual void ResetStatistics() = 0;
  // Whether the packet comes later than reordering explains. A round-trip time of 0 is an unknown one.
  virtual bool IsRetransmitOfOldPacket(const RTPHeader& header, int32_t min_rtt_ms) const = 0;
  // Whether the packet is newer than all so far, or so much older that the sender must have started again.
  virtual bool IsPacketInOrder(uint16_t sequence_number) const = 0;
  virtual void LastReceiveTimeNtp(uint32_t* seconds, uint32_t* fraction) const = 0;
};

// A statistician for each SSRC; they live as long as this does. Process updates their rates.
class ReceiveStatistics : public Module {
 public:
  using StatisticianMap = std::map<uint32_t, StreamStatistician*>;

  static std::unique_ptr<ReceiveStatistics> Create(Clock* clock);

  // The header needs its payload type's frequency.
  virtual void IncomingPacket(const RTPHeader& header, size_t bytes, bool retransmitted) = 0;
  // Does nothing when `to` has a statistician already.
  virtual void ChangeSsrc(uint32_t from, uint32_t to) = 0;
  // Returns those with a packet in the last 8 seconds.
  virtual StatisticianMap GetActiveStatisticians() const = 0;
  // Returns null before the first packet.
  virtual StreamStatistician* GetStatistician(uint32_t ssrc) const = 0;
  // The threshold is in packets, for the streams that are known now; new ones begin with 50.
  virtual void SetMaxReorderingThreshold(int32_t threshold) = 0;
};

// An object of the process that keeps nothing.
ReceiveStatistics* NullObjectReceiveStatistics();

}  // namespace VoctaRTC
