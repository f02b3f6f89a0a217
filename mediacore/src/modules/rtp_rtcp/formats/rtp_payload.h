#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "common_rtp/rtp_records.h"

namespace VoctaRTC {

// The settings of a payload type; Payload::audio says which part counts.
struct PayloadUnion {
  struct Audio {
    uint32_t frequency = 0;
    uint8_t channels = 0;
    uint32_t rate = 0;
  };
  struct Video {
    RtpVideoCodecTypes codec_type = kRtpVideoNone;
    uint32_t max_rate = 0;
  };

  Audio audio = {};
  Video video = {};
};

namespace RtpUtility {

struct Payload {
  static constexpr size_t kMaxNameLength = 31;

  static Payload Audio(std::string_view name, uint32_t frequency, uint8_t channels, uint32_t rate);
  // The codec is VP8 or H.264 by the beginning of the name, else generic.
  static Payload Video(std::string_view name, uint32_t max_rate);

  // Compares without regard to case.
  bool HasName(std::string_view other) const;
  // A rate of 0, on either side, goes with any rate.
  bool IsAudioOf(uint32_t frequency, uint32_t rate) const;

  std::string name = {};
  bool audio = false;
  PayloadUnion specifics = {};
};

}  // namespace RtpUtility
}  // namespace VoctaRTC
