/*
 * Turns a bottleneck rate into packet sizes, a bandwidth, and a rate and signal-to-noise ratio to
 * code for. The filler functions share one IsacRateModel and expect one call for each packet:
 * VrtcIsac_GetMinBytes takes a minimum from the model and then enters the filled size into it,
 * while VrtcIsac_UpdateRateModel only enters the size. The other functions keep no state.
 */
#include "codecs/isac/float/rate_control.h"

#include <algorithm>
#include <span>

#include "codecs/isac/format/frame_clock.h"

using namespace isac;

namespace {

constexpr int kStartBurstPackets = 5;
constexpr int kBurstPackets = 3;
constexpr int kBurstIntervalMs = 500;
constexpr int kMaxExceedAgoMs = 1 << 30;

constexpr int kLowerBandBitRate12[] = {29000, 30000, 30000, 31000, 31000, 32000, 32000};
constexpr int kUpperBandBitRate12[] = {25000, 25000, 27000, 27000, 29000, 29000, 32000};
constexpr int kLowerBandBitRate16[] = {31000, 31000, 32000, 32000, 32000, 32000};
constexpr int kUpperBandBitRate16[] = {28000, 29000, 29000, 30000, 31000, 32000};

double Interpolate(std::span<const int> rates, double place) {
  // A total of 44000 gives the place 5.14, so the upper band gets 29000 plus 0.14 of 3000, or
  // 29428. Places past the last entry, as for totals from 45000 to 50000, give that entry.
  const auto i = static_cast<size_t>(place);
  if (i + 1 >= rates.size()) return rates.back();
  return rates[i] + static_cast<int>((place - static_cast<double>(i)) * (rates[i + 1] - rates[i]));
}

double MinimumRate(IsacRateModel& model, int frame_samples, double bottleneck, double max_delay_ms,
                   int bandwidth_khz) {
  // From 15, ten packets go without a minimum and the next five get a raised rate.
  if (model.initCounter > 0) {
    if (model.initCounter-- > kStartBurstPackets) return 0;
    return bandwidth_khz == 8 ? 20000 : kMaxSuperWidebandRate;
  }
  if (model.burstCounter == 0) return 0;
  --model.burstCounter;
  // Each packet adds a third of the allowed delay: for 60 ms and frames of 30 ms the factor is 1 +
  // 60 / 90.
  if (model.stillBufferedMs < (1 - 1.0 / kBurstPackets) * max_delay_ms) {
    return (1 + kSamplesPerMs * max_delay_ms / (kBurstPackets * frame_samples)) * bottleneck;
  }
  // Fills only what is left of the delay. The floor of 1.04 keeps the packet above the 1.01 that
  // counts as exceeding.
  return std::max(1.04, 1 + kSamplesPerMs * (max_delay_ms - model.stillBufferedMs) / frame_samples) *
         bottleneck;
}

void PlanBurst(IsacRateModel& model, bool exceeds, int frame_ms) {
  // The second and third packets of a burst take off 250 ms each, so the wait for the next burst
  // starts almost afresh.
  const int change = exceeds && model.prevExceed ? -kBurstIntervalMs / (kBurstPackets - 1) : frame_ms;
  model.exceedAgoMs = std::clamp(model.exceedAgoMs + change, 0, kMaxExceedAgoMs);
  model.prevExceed = exceeds;
  // A packet that exceeds by itself counts as the first of the burst, which leaves two.
  if (model.exceedAgoMs > kBurstIntervalMs && model.burstCounter == 0)
    model.burstCounter = kBurstPackets - exceeds;
}

void Buffer(IsacRateModel& model, int bytes, int frame_samples, double bottleneck) {
  model.stillBufferedMs =
      std::max(0.0, model.stillBufferedMs + bytes * 8000.0 / bottleneck - frame_samples / kSamplesPerMs);
}

}  // namespace

int VrtcIsac_GetMinBytes(IsacRateModel& model, int bytes, int frame_samples, double bottleneck,
                         double max_delay_ms, int bandwidth_khz) {
  // This uses the counters before PlanBurst sets them, so a planned burst begins with the next
  // packet.
  const double rate = MinimumRate(model, frame_samples, bottleneck, max_delay_ms, bandwidth_khz);
  const int min_bytes = static_cast<int>(rate * frame_samples / 128000);
  bytes = std::max(bytes, min_bytes);
  PlanBurst(model, bytes * 128000.0 / frame_samples > 1.01 * bottleneck, frame_samples / kSamplesPerMs);
  Buffer(model, bytes, frame_samples, bottleneck);
  return min_bytes;
}

void VrtcIsac_UpdateRateModel(IsacRateModel& model, int bytes, int frame_samples, double bottleneck) {
  // A packet without filler ends the start phase for good.
  model.initCounter = 0;
  Buffer(model, bytes, frame_samples, bottleneck);
}

int16_t VrtcIsac_GetNewFrameLength(double bottleneck, int16_t frame_samples) {
  return AdaptedFrameLength(bottleneck, frame_samples);
}

double VrtcIsac_GetSnr(double bottleneck, int frame_samples) {
  if (frame_samples != kFrameLength && frame_samples != kLongFrameLength) return 0;
  return -23 + (frame_samples == kFrameLength ? 0.48 : 0.53) * bottleneck / 1000;
}

std::optional<RateAllocation> VrtcIsac_RateAllocation(int32_t total) {
  if (total < 38000) return RateAllocation{8, static_cast<double>(std::min(total, kMaxRate)), 0};
  if (total < 50000) {
    const double place = (total - 38000) * 0.00085714286;
    return RateAllocation{12, Interpolate(kLowerBandBitRate12, place),
                          Interpolate(kUpperBandBitRate12, place)};
  }
  if (total > kMaxSuperWidebandRate) return std::nullopt;
  const double place = (total - 50000) * 0.00083333333;
  return RateAllocation{16, Interpolate(kLowerBandBitRate16, place), Interpolate(kUpperBandBitRate16, place)};
}
