#pragma once

#include <cstdint>

namespace VoctaRTC {

// Where the played sound comes out, from the least echo to the most.
enum RoutingMode : int32_t {
  kRoutingHeadset = 0,  // or a quiet earpiece; on a computer, all but its own speakers
  kRoutingEarpiece = 1,
  kRoutingLoudEarpiece = 2,
  kRoutingSpeakerphone = 3,  // also a laptop's own speakers
  kRoutingLoudSpeakerphone = 4,
};

}  // namespace VoctaRTC
