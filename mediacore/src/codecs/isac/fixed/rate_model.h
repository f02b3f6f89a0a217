// What a sender makes of its bottleneck (bit/s). Lengths of frames are in samples.
#pragma once

#include <cstdint>

namespace isacfix {

// The far end can only measure the link when it is full, so now and then a few packets are made larger than
// the bottleneck allows.
struct IsacFixRateModel {
  bool previous_exceeded = false;
  int exceed_age_ms = 0;
  int burst_counter = 0;  // packets
  int initial_counter = 15;
  int still_buffered_ms = 1;  // on the link
};

inline void VrtcIsacfix_InitRateModel(IsacFixRateModel& model) { model = {}; }
// The size to which a packet of so many bytes should be filled, if it is smaller.
int VrtcIsacfix_GetMinBytes(IsacFixRateModel& model, int bytes, int frame_length, int bottleneck,
                            int max_delay_ms);
// To be called for a packet that gets no filler.
void VrtcIsacfix_UpdateRateModel(IsacFixRateModel& model, int bytes, int frame_length, int bottleneck);

// Both give -1 for a length other than 480 and 960.
int16_t VrtcIsacfix_GetNewFrameLength(int bottleneck, int16_t frame_length);
// Returns the signal-to-noise ratio to code for, in dB (Q10).
int16_t VrtcIsacfix_GetSnr(int bottleneck, int frame_length);

}  // namespace isacfix
