#pragma once

#include <array>
#include <cstdint>

#include "modules/rtp_rtcp/back_channel/messages.h"
#include "modules/rtp_rtcp/packet_fec/evp_packet.h"

namespace VoctaRTC {

// Which packets have come since the last network report. Positions are sequence numbers that go on counting
// past 65535.
class PacketWindow {
 public:
  struct Loss {
    double before_fec = 0;  // 0 to 1
    double after_fec = 0;
    NetworkReport::Bursts bursts = {};
  };

  // The window begins again with the frame of the next packet.
  void Restart() { window_reset_ = true; }
  bool restarting() const { return window_reset_; }

  void update_stat_info(const RecvPacketInfo& packet);
  // The frame of this packet can be rebuilt, whatever is missing of it.
  void OnFrameTaken(const RecvPacketInfo& packet);
  // Measures up to the last frame that was taken, or the one before while its parity may still be on the way.
  // Where none was, up to the newest packet: a line that has become narrow lets no frame through whole.
  Loss Measure(uint16_t highest_sequence_number) const;

 private:
  static constexpr int kSize = 16384;
  enum Status : uint8_t { kMissing = 0, kReceived = 1, kRebuilt = 2 };

  int FirstOfFrame(const RecvPacketInfo& packet) const;
  void Rebase(const RecvPacketInfo& packet);
  bool Holds(int position) const { return position >= window_base_ && position < window_base_ + kSize; }

  std::array<Status, kSize> packet_status_ = {};
  int64_t received_count_ = 0;
  int window_base_ = 0;
  int window_end_ = 0;  // behind the newest frame
  int end_at_output_ = 0;
  int end_at_previous_output_ = 0;
  bool window_reset_ = true;
};

}  // namespace VoctaRTC
