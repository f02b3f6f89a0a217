#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "modules/rtp_rtcp/back_channel/messages.h"

namespace VoctaRTC {

// What the receiver said of a run of frames.
struct GoodBadInfo {
  static constexpr uint32_t kCapacity = 1024;

  // A status is 1 for a decoded frame, and 0 for one that was lost or failed.
  std::span<const uint8_t> statuses() const { return std::span(entries).first(count); }

  uint32_t start_frame_number = 0;  // of the first status
  uint32_t count = 0;
  std::array<uint8_t, kCapacity> entries = {};
};

// Joins picture reports into one run of frames, which the encoder consumes from its front.
class GoodBadStore {
 public:
  // Returns false when the report is so far behind that the numbering must have begun again.
  bool Add(const PictureReport& report, int64_t now_ms);
  void ConsumeUpTo(uint32_t frame_number);

  const GoodBadInfo& info() const { return info_; }
  uint32_t last_consumed() const { return start_frame_number_local_; }
  // Returns the latest frame that was reported, be it good or bad.
  uint32_t newest() const {
    return info_.count > 0 ? info_.start_frame_number + info_.count - 1 : start_frame_number_local_;
  }
  // Returns when the run last grew at its end.
  int64_t update_time_ms() const { return update_time_ms_; }

 private:
  bool ExtendUpTo(uint32_t frame_number, int64_t now_ms);
  void Append(const PictureReport& report, int64_t now_ms);
  void BcmFecDecode(const PictureReport& report);
  bool WidenFrontTo(uint32_t frame_number);

  GoodBadInfo info_;
  uint32_t start_frame_number_local_ = 0;
  int64_t update_time_ms_ = 0;
};

}  // namespace VoctaRTC
