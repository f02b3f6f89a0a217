#pragma once

#include <cstdint>

namespace VoctaRTC {

// An audio codec with its settings, as every interface of the audio path names it.
struct CodecInst {
  int32_t payload_type = -1;  // 0 to 127; -1 is none
  char name[32] = "";         // compared without regard to case
  int32_t frequency = 0;      // Hz
  int32_t packet_size = 0;    // samples in a packet, of each channel
  int32_t channels = 0;
  int32_t rate = 0;  // bit/s
};

}  // namespace VoctaRTC
