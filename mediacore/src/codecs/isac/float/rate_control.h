// What a sender makes of its bottleneck. Rates are in bit/s.
#pragma once

#include <cstdint>
#include <optional>

namespace isac {

inline constexpr int kMaxSuperWidebandRate = 56000;

struct RateAllocation {
  int bandwidth_khz;
  double lower;
  double upper;
};

}  // namespace isac

// The far end can only measure the link when it is full, so now and then a few packets are made larger than
// the bottleneck allows.
struct IsacRateModel {
  bool prevExceed = false;
  int32_t exceedAgoMs = 0;
  int32_t burstCounter = 0;  // packets
  int32_t initCounter = 15;
  double stillBufferedMs = 1;  // on the link
};

inline void VrtcIsac_InitRateModel(IsacRateModel& model) { model = {}; }
// The size to which a packet of so many bytes should be filled, if it is smaller.
int VrtcIsac_GetMinBytes(IsacRateModel& model, int bytes, int frame_samples, double bottleneck,
                         double max_delay_ms, int bandwidth_khz);
// To be called for a packet that gets no filler.
void VrtcIsac_UpdateRateModel(IsacRateModel& model, int bytes, int frame_samples, double bottleneck);

int16_t VrtcIsac_GetNewFrameLength(double bottleneck, int16_t frame_samples);
// Returns the signal-to-noise ratio to code for, in dB.
double VrtcIsac_GetSnr(double bottleneck, int frame_samples);
// Returns nothing for a total above 56000.
std::optional<isac::RateAllocation> VrtcIsac_RateAllocation(int32_t total);
