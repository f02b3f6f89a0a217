#pragma once

#include <cstdint>
#include <span>

#include "codecs/oqta/encoder/encoder.h"

// Noise-shaping quantisers: they choose a frame's pulses so that what the decoder makes of them differs from
// the input by noise of the wanted spectrum. All rebuild the decoder's output as they go.
namespace oqta {

// Follows 2 or 4 ways of coding the last samples at once and decides 32 samples late. Takes the
// prefiltered frame. Sets the frame's seed to that of the way it chose.
void OQTA_NSQ_del_dec(const EncoderState& encoder, FrameControl& control, QuantiserState& state,
                      const int16_t* input, std::span<int8_t> pulses);

// Decides at once. Takes the prefiltered frame.
void OQTA_NSQ(const EncoderState& encoder, const FrameControl& control, QuantiserState& state,
              const int16_t* input, std::span<int8_t> pulses);

// Decides at once, and shapes the error instead of the output: takes the frame as it is.
void OQTA_NSQ_Mode0(const EncoderState& encoder, const FrameControl& control, QuantiserState& state,
                    const int16_t* input, std::span<int8_t> pulses);

}  // namespace oqta
