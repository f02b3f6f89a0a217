// The decoder's frame layer: from payloads to sound. Results are 0, or 1 after a message in the trace.
// Frames of a variable rate, the mode of low delay, simulated loss and changes of speed or pitch are refused.
#pragma once

#include <cstdint>
#include <span>

#include "codecs/hvxc/dimensions.h"

namespace hvxc {

struct HvxcDecConfig {
  int sampling_rate = kSampleRate;
  float DPbitRate = 2000;  // at 2000 the enhancement of a stream is skipped
  int loss_percentage = 0;
  int DPdelayMode = 1;
};

struct HvxcDecoder;

// Returns null if there is no memory.
HvxcDecoder* DecHvxcOpen();
// Starts a new stream; `header` is that of EncHvxcInit.
int DecHvxcInit(const HvxcDecConfig& config, HvxcDecoder* decoder, uint8_t header);
// Decodes the frame that `payload` begins with into kFrameLength samples.
int DecHvxcFrame(HvxcDecoder* decoder, std::span<const uint8_t> payload, int16_t* samples, int* consumed_bits,
                 int* sample_count, float speed_factor, float pitch_factor);
int DecHvxcFree(HvxcDecoder* decoder);

}  // namespace hvxc
