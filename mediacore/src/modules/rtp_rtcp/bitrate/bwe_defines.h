#pragma once

#include <cstdint>

// What the over-use detector and the rate controller tell each other.
namespace VoctaRTC {

// Among several streams, the highest counts.
enum BandwidthUsage : int32_t { kBwNormal = 0, kBwUnderusing = 1, kBwOverusing = 2 };

// Where the rate stands to what the path is known to carry.
enum RateControlRegion : int32_t { kRcNearMax = 0, kRcAboveMax = 1, kRcMaxUnknown = 2 };

struct RateControlInput {
  BandwidthUsage bandwidth_state = kBwNormal;
  uint32_t incoming_bitrate = 0;  // bit/s
  double noise_variance = 1;
};

}  // namespace VoctaRTC
