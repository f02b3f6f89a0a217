#pragma once

#include <cstdint>
#include <span>

#include "codecs/oqta/decoder/decoder.h"

namespace oqta {

void OQTA_PLC_Reset(DecoderState& decoder);
// Remembers what a good frame sounds like; writes a lost one in its manner.
void OQTA_PLC(DecoderState& decoder, const DecoderControl& control, std::span<int16_t> signal, bool lost);
// Fades in the first good frame after a loss when it's louder than what replaced the lost ones.
void OQTA_PLC_glue_frames(DecoderState& decoder, std::span<int16_t> signal);

void OQTA_CNG_Reset(DecoderState& decoder);
// Learns the background noise from frames without speech, and adds it to concealed frames, which fade out.
void OQTA_CNG(DecoderState& decoder, const DecoderControl& control, std::span<int16_t> signal);

}  // namespace oqta
