// The encoder's frame layer: from sound to payloads. Results are 0, or 1 after a message in the trace.
#pragma once

#include <cstdint>

#include "codecs/hvxc/dimensions.h"

namespace hvxc {

struct HvxcEncConfig {
  int sampling_rate = kSampleRate;  // no other is taken
  int bit_rate = 2000;              // from 3700 on with the enhancement, from 4000 on with all of it
  int scalable = 0;                 // the enhancement is a layer of its own, which follows the base layer
  int extension = 0;                // only goes into the header
  int delay_mode = 0;               // not 0: looks a frame ahead
  int EPvrMode = 0;                 // 1: frames of 40, 28 or 2 bits
};

struct HvxcEncoder;

// Returns null if there is no memory.
HvxcEncoder* EncHvxcOpen();
// Sets the bits of the stream's header in `header`. May be repeated: the analysis keeps its history.
int EncHvxcInit(const HvxcEncConfig& config, HvxcEncoder* encoder, uint8_t* header);
// Takes kFrameLength samples, and writes at most 10 bytes.
int EncHvxcFrame(HvxcEncoder* encoder, const int16_t* samples, uint8_t* payload, int* byte_count);
int EncHvxcFree(HvxcEncoder* encoder);

}  // namespace hvxc
