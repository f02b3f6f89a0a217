#include "modules/audio_coding/neteq/control/buffer_level_filter.h"

#include <algorithm>
#include <cstdint>

namespace VoctaRTC {

void BufferLevelFilter::Update(int buffer_size_packets, int time_stretched_samples,
                               int packet_length_samples) {
  // The sizes may be counted by the timestamps of their sender, which may jump.
  constexpr int64_t kMaxLevel = 1 << 22;
  int64_t level = ((int64_t{level_factor_} * filtered_current_level_) >> 8) +
                  int64_t{256 - level_factor_} * buffer_size_packets;
  if (time_stretched_samples != 0 && packet_length_samples > 0)
    level = std::max<int64_t>(0, level - int64_t{time_stretched_samples} * 256 / packet_length_samples);
  filtered_current_level_ = static_cast<int32_t>(std::min(level, kMaxLevel));
}

void BufferLevelFilter::SetTargetBufferLevel(int packets) {
  level_factor_ = packets <= 1 ? 251 : packets <= 3 ? 252 : packets <= 7 ? 253 : 254;
}

}  // namespace VoctaRTC
