#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <optional>

#include "modules/rtp_rtcp/back_channel/bc_manager.h"

namespace VoctaRTC {

// Which frames were decoded since the last picture report. A frame is bad unless it is set good.
class PictureReporter {
 public:
  // Whether a packet of this frame fits to the frames that the next report will cover.
  bool Accepts(int64_t frame_number) const { return gb_base_ == 0 || Holds(frame_number); }
  // The next report ends with this frame. It begins there too when the frame is far away.
  void ReportUpTo(int64_t frame_number);
  void SetStatus(int64_t frame_number, bool good);

  // Returns none when there is nothing new. The message is valid until the next call.
  std::optional<BackChannelMessage> TakeReport();

 private:
  static constexpr int kFrames = 1024;

  bool Holds(int64_t frame_number) const {
    return frame_number >= gb_base_ && frame_number < gb_base_ + kFrames;
  }

  std::bitset<kFrames> frame_status_;  // from gb_base_
  int64_t gb_base_ = 0;                // 0 is also "not set"
  int64_t gb_last_ = 0;
  std::bitset<BcManager::kGoodBadInfoInterleave> gb_history_;  // bit 0 is the last reported frame
  int64_t last_reported_frame_ = 0;
  std::array<uint8_t, PictureReport::kBitsOffset + kFrames / 8> payload_ = {};
};

}  // namespace VoctaRTC
