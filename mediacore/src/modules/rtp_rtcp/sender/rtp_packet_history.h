#pragma once

#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "modules/rtp_rtcp/rtp_rtcp_defines.h"

namespace VoctaRTC {

class Clock;

// Copies of packets, for the pacer and for retransmission. Each is handed out once; of two with one sequence
// number, the older comes first. It begins switched off. Results are 0 or -1. Callable from any thread.
class RTPPacketHistory {
 public:
  struct Stored {
    size_t length = 0;
    int64_t stored_time_ms = 0;  // of the capture, where that is known
    StorageType storage = kDontStore;
    PacketPlace place = {};  // without packet count and index
  };

  explicit RTPPacketHistory(Clock& clock) : clock_(clock) {}

  // Beyond `number_to_store`, the oldest packet makes room.
  void SetStorePacketsStatus(bool enable, uint16_t number_to_store);
  bool StorePackets() const;
  void Free() { SetStorePacketsStatus(false, 0); }

  // Fails for a packet that should be kept and has more than 1372 bytes.
  int32_t PutRTPPacket(std::span<const uint8_t> packet, int64_t capture_time_ms, StorageType storage,
                       const PacketPlace& place);
  // Moves the packet into the buffer. One that was resent less than `min_elapsed_ms` ago stays, and is
  // answered with a length of 0.
  std::optional<Stored> GetRTPPacket(uint16_t sequence_number, uint32_t min_elapsed_ms,
                                     std::span<uint8_t> buffer);
  bool HasRTPPacket(uint16_t sequence_number);
  int32_t ReplaceRTPHeader(std::span<const uint8_t> header, uint16_t sequence_number);
  void UpdateResendTime(uint16_t sequence_number);

 private:
  struct RtpHistoryPkg {
    uint16_t sequence_number = 0;
    std::vector<uint8_t> data = {};
    Stored stored = {};
    int64_t resend_time_ms = 0;
  };

  std::deque<RtpHistoryPkg>::iterator Find(uint16_t sequence_number);

  Clock& clock_;
  mutable std::mutex lock_;
  bool store_ = false;
  size_t number_to_store_ = 0;
  std::deque<RtpHistoryPkg> packets_;
};

}  // namespace VoctaRTC
