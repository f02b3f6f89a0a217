#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <mutex>
#include <set>

#include "system_wrappers/threads/module.h"

namespace VoctaRTC {
namespace paced_sender {

struct Packet {
  uint32_t ssrc = 0;
  uint16_t sequence_number = 0;
  int64_t capture_time_ms = 0;
  int32_t bytes = 0;
};

// A queue that holds each sequence number once.
class PacketList {
 public:
  bool empty() const { return packets_.empty(); }
  const Packet& front() const { return packets_.front(); }
  void push_back(const Packet& packet);
  void pop_front();

 private:
  std::deque<Packet> packets_;
  std::set<uint16_t> sequence_numbers_;
};

// Bytes that may be sent. A debt is carried over, up to 100 ms of the rate; a surplus isn't.
struct Budget {
  void Increase(int64_t elapsed_ms);
  void Use(int32_t bytes);

  int64_t target_kbps = 0;
  int64_t bytes_remaining = 0;
};

}  // namespace paced_sender

// Spreads the packets of a frame over time, in steps of 5 ms, and asks for padding when there are none. It
// holds only their numbers. It begins switched off. Callable from any thread.
class PacedSender : public Module {
 public:
  enum Priority : int32_t { kHighPriority = 0, kNormalPriority = 2, kLowPriority = 3 };

  // Called by Process, without the pacer's lock.
  class Callback {
   public:
    virtual ~Callback() = default;
    // When this returns false, the packet stays at the front until the next step.
    virtual bool TimeToSendPacket(uint32_t ssrc, uint16_t sequence_number, int64_t capture_time_ms) = 0;
    // Returns the bytes that were sent.
    virtual int32_t TimeToSendPadding(int32_t bytes) = 0;
  };

  // Media leaves at the target rate times the multiplier.
  PacedSender(Callback* callback, int32_t target_kbps, float pace_multiplier);

  void SetStatus(bool enable);
  bool Enabled() const;
  void Pause();
  void Resume();
  // Padding stays below its maximum, and together with media below `pad_up_to_kbps`.
  void UpdateBitrate(int32_t target_kbps, int32_t max_padding_kbps, int32_t pad_up_to_kbps);

  // Returns true when the packet is to be sent now, and false when it is queued. A negative capture time
  // means now.
  virtual bool SendPacket(Priority priority, uint32_t ssrc, uint16_t sequence_number, int64_t capture_time_ms,
                          int32_t bytes);
  // The time since the capture of the oldest packet that waits.
  virtual int32_t QueueInMs() const;

  int32_t TimeUntilNextProcess() override;
  int32_t Process() override;

 private:
  void IncreaseBudgets(int64_t elapsed_ms);
  paced_sender::PacketList* NextList();
  bool SendFront(paced_sender::PacketList& list, std::unique_lock<std::mutex>& hold);
  void SendPadding(std::unique_lock<std::mutex>& hold);

  Callback& callback_;
  const float pace_multiplier_;
  mutable std::mutex lock_;
  bool enabled_ = false;
  bool paused_ = false;
  paced_sender::Budget media_budget_;
  paced_sender::Budget padding_budget_;
  paced_sender::Budget pad_up_to_budget_;
  int64_t last_process_ns_;
  int64_t last_send_ns_ = 0;
  paced_sender::PacketList high_;
  paced_sender::PacketList normal_;
  paced_sender::PacketList low_;
};

}  // namespace VoctaRTC
