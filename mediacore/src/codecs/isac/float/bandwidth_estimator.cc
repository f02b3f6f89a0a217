#include "codecs/isac/float/bandwidth_estimator.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>
#include <utility>

#include "codecs/isac/float/rate_control.h"

using namespace isac;

namespace {

using Estimator = IsacBandwidthEstimator;

constexpr float kQRateTableWb[] = {10000,   11115.3, 12355.1, 13733.1, 15264.8, 16967.3,
                                   18859.8, 20963.3, 23301.4, 25900.3, 28789,   32000};
constexpr float kQRateTableSwb[] = {10000,   11115.3, 12355.1, 13733.1, 15264.8, 16967.3, 18859.8, 20963.3,
                                    23153.1, 25342.9, 27532.7, 29722.5, 31912.3, 34102.1, 36291.9, 38481.7,
                                    40671.4, 42861.2, 45051,   47240.8, 49430.6, 51620.4, 53810.2, 56000};
constexpr int kJitterOffset = std::size(kQRateTableWb);

constexpr int kHeaderBytes = 35;
constexpr int kMinDelayMs = 5;
constexpr int kMaxDelayMs = 25;
constexpr uint32_t kDecayAfter = 3000 * kSamplesPerMs;  // without an update
constexpr int kMaxLatePackets = 50;

// A factor for the estimate, when the link has plainly become slower.
using Correction = std::optional<float>;

float HeaderRate(int frame_ms) { return kHeaderBytes * 8000.0f / frame_ms; }
float Averaged(float average, float value) { return 0.9f * average + 0.1f * value; }
float DelayOf(bool jitter_bit) { return jitter_bit ? kMaxDelayMs : kMinDelayMs; }
int32_t LimitedDelay(float ms) {
  return static_cast<int32_t>(std::clamp<float>(ms, kMinDelayMs, kMaxDelayMs));
}
int32_t LimitedRate(float rate) {
  return static_cast<int32_t>(std::clamp<float>(rate, kMinRate, kMaxSuperWidebandRate));
}
bool IsIndex(int index) { return index >= 0 && index < kBandwidthIndices; }

std::span<const float> RateTable(int khz) {
  if (khz == 16) return kQRateTableWb;
  return kQRateTableSwb;
}

void RestartDecay(Estimator& e, uint32_t now) {
  e.lastUpdateTs = now;
  e.lastReductionTs = now + kDecayAfter;
  e.packetsSinceUpdate = 0;
}

// An estimate that nothing confirms sinks slowly, unless packets were lost or the sender paused.
void Decay(Estimator& e, const Arrival& packet, int frame_ms) {
  const uint32_t now = packet.arrival_time;
  if (packet.send_time - e.prevSendTs > 2u * kSamplesPerMs * frame_ms) return RestartDecay(e, now);
  if (now - e.lastUpdateTs <= kDecayAfter) return;
  const uint32_t expected = (now - e.lastUpdateTs) / (kSamplesPerMs * frame_ms);
  if (static_cast<float>(e.packetsSinceUpdate) / expected <= 0.9f) return RestartDecay(e, now);
  const float factor = std::pow(0.99995f, static_cast<float>(now - e.lastReductionTs) / kSamplesPerMs);
  e.recBwInv = factor != 0 ? e.recBwInv / factor : Estimator().recBwInv;
  e.lastReductionTs = now;
}

Correction CountLateness(Estimator& e, float lateness, int frame_ms) {
  if (lateness <= 0 || e.lateWait != 0) {
    e.lateCount = 0;
    e.lateSum = 0;
    return std::nullopt;
  }
  e.lateSum += lateness;
  if (++e.lateCount <= kMaxLatePackets) return std::nullopt;
  const float latency_ms = e.lateSum / kSamplesPerMs;
  e.lateWait = static_cast<int16_t>(std::min<float>(latency_ms / 30, INT16_MAX));
  return frame_ms / (latency_ms / e.lateCount + frame_ms);
}

Correction NoticeSuddenDelay(Estimator& e, float lateness) {
  if (lateness <= 320 * kSamplesPerMs) return std::nullopt;
  const bool grave = lateness > 500 * kSamplesPerMs;
  e.waitPackets = grave ? 55 : 44;
  return grave ? 0.7f : 0.8f;
}

// Two packets in a row above the estimate: the gap between them is what the link needed for the second.
void Measure(Estimator& e, const Arrival& packet, float gap, int frame_ms) {
  const float weight = e.updateCount < 100 ? 1.0f / ++e.updateCount : 0.01f;
  gap = std::clamp<float>(gap, kSamplesPerMs * frame_ms - 160, kSamplesPerMs * frame_ms + 400);
  const float bits = (static_cast<float>(packet.bytes) + kHeaderBytes) * 8;
  const float inverse = std::max(gap / (bits * 16000), 1 / (kMaxSuperWidebandRate + e.recHeaderRate));
  e.recBwInv = weight * inverse + (1 - weight) * e.recBwInv;
  RestartDecay(e, packet.arrival_time);

  const float noise_ms = gap / kSamplesPerMs - bits * 1000 / e.recBwAvg;
  e.recJitter = std::min(10.0f, weight * std::abs(noise_ms) + (1 - weight) * e.recJitter);
  e.recJitterShortAbs = 0.05f * std::abs(noise_ms) + 0.95f * e.recJitterShortAbs;
  e.recJitterShort = 0.05f * noise_ms + 0.95f * e.recJitterShort;
}

Correction Follow(Estimator& e, const Arrival& packet, int frame_ms, float rate) {
  if (e.waitPackets > 0) --e.waitPackets;
  if (e.lateWait > 0) --e.lateWait;
  Decay(e, packet, frame_ms);
  if (frame_ms != e.prevFrameMs) {
    e.updateCount = 10;
    e.recBwInv = 1 / (e.recBw + e.recHeaderRate);
  }

  const auto frame = static_cast<float>(kSamplesPerMs * frame_ms);
  const auto gap = static_cast<float>(packet.arrival_time - e.prevArrivalTs);
  const auto send_gap = static_cast<float>(packet.send_time - e.prevSendTs);
  const float lateness = gap - (send_gap > 0 ? send_gap : frame);
  Correction correction = CountLateness(e, lateness, frame_ms);
  if (packet.sequence_number != e.prevSeqNumber + 1 || e.waitPackets != 0) return correction;
  if (const Correction sudden = gap > frame ? NoticeSuddenDelay(e, lateness) : std::nullopt) return sudden;
  if (e.prevRecRate > e.recBwAvg && rate > e.recBwAvg) Measure(e, packet, gap, frame_ms);
  return correction;
}

void Correct(Estimator& e, float factor) {
  e.recBw = std::max(kMinRate, static_cast<int32_t>(factor * e.recBw));
  e.recBwAvg = e.recBw + e.recHeaderRate;
  e.recBwAvgQ = e.recBw;
  e.recJitterShort = 0;
  e.recBwInv = 1 / e.recBwAvg;
  e.updateCount = 1;
  e.lateSum = 0;
  e.lateCount = 0;
}

void Remember(Estimator& e, const Arrival& packet, int frame_ms, float rate) {
  e.prevArrivalTs = packet.arrival_time;
  e.prevFrameMs = frame_ms;
  e.prevRecRate = rate;
  e.prevSeqNumber = packet.sequence_number;
}

// Chooses, of the two entries around the rate, the one that brings the far end's average nearer to it.
int NearestIndex(std::span<const float> table, float average, float rate) {
  const auto above = std::lower_bound(table.begin() + 1, table.end() - 1, rate);
  const auto error = [&](float entry) { return std::abs(0.1f * entry + (0.9f * average - rate)); };
  return static_cast<int>(above - table.begin()) - (error(above[-1]) < error(*above));
}

}  // namespace

void VrtcIsac_InitBandwidthEstimator(Estimator& e, int encoder_khz, int decoder_khz) {
  e = {};
  if (encoder_khz == 32) e.sendBwAvg = kMaxSuperWidebandRate;
  if (decoder_khz != 32) return;
  e.prevFrameMs = 30;
  e.recHeaderRate = HeaderRate(e.prevFrameMs);
  e.recBw = kMaxSuperWidebandRate;
  e.recBwAvgQ = kMaxSuperWidebandRate;
  e.recBwAvg = kMaxSuperWidebandRate + e.recHeaderRate;
  e.recBwInv = 1 / e.recBwAvg;
}

int VrtcIsac_EstimateBandwidth(Estimator& e, IsacBitStream& packet, Arrival arrival, int encoder_khz,
                               int decoder_khz) {
  Header header;
  int status = ReadHeader(packet, header);
  if (status >= 0) status = VrtcIsac_UpdateUplinkBwImpl(e, header.bandwidth_index, encoder_khz);
  if (status < 0) return status;

  const int shift = decoder_khz == 32 ? 1 : 0;
  const uint32_t send_gap = arrival.send_time - std::exchange(e.senderTs, arrival.send_time);
  const uint32_t arrival_gap = arrival.arrival_time - std::exchange(e.receiverTs, arrival.arrival_time);
  arrival.send_time = e.prevSendTs + (send_gap >> shift);
  arrival.arrival_time = e.prevArrivalTs + (arrival_gap >> shift);
  return VrtcIsac_UpdateBandwidthEstimator(e, arrival, header.frame_samples / kSamplesPerMs);
}

int VrtcIsac_UpdateBandwidthEstimator(Estimator& e, const Arrival& packet, int frame_ms) {
  e.recHeaderRate = HeaderRate(frame_ms);
  const float rate = packet.bytes * 8000.0f / frame_ms + e.recHeaderRate;
  if (packet.arrival_time < e.prevArrivalTs) {  // the clock has wrapped
    RestartDecay(e, packet.arrival_time);
    Remember(e, packet, frame_ms, rate);
    return 0;
  }

  ++e.packetsSinceUpdate;
  Correction correction;
  if (e.updateCount > 0) {
    correction = Follow(e, packet, frame_ms, rate);
  } else {
    RestartDecay(e, packet.arrival_time);
    ++e.updateCount;
  }
  e.recBwInv =
      std::clamp(e.recBwInv, 1 / (kMaxSuperWidebandRate + e.recHeaderRate), 1 / (kMinRate + e.recHeaderRate));
  Remember(e, packet, frame_ms, rate);
  e.prevSendTs = packet.send_time;
  e.recMaxDelay = 3 * e.recJitter;
  e.recBw = static_cast<int32_t>(1 / e.recBwInv - e.recHeaderRate);
  if (correction) Correct(e, *correction);
  return 0;
}

int VrtcIsac_UpdateUplinkBwImpl(Estimator& e, int index, int encoder_khz) {
  if (!IsIndex(index)) return -kBandwidthIndexOutOfRange;
  if (encoder_khz == 16) {
    VrtcIsac_UpdateUplinkJitter(e, index / kJitterOffset);
    index %= kJitterOffset;
  }
  e.sendBwAvg = Averaged(e.sendBwAvg, RateTable(encoder_khz)[index]);
  return 0;
}

int VrtcIsac_UpdateUplinkJitter(Estimator& e, int jitter_index) {
  if (!IsIndex(jitter_index)) return -kBandwidthIndexOutOfRange;
  e.sendMaxDelayAvg = Averaged(e.sendMaxDelayAvg, DelayOf(jitter_index > 0));
  return 0;
}

DownlinkReport VrtcIsac_GetDownlinkBwJitIndexImpl(Estimator& e, int decoder_khz) {
  const auto delay = static_cast<float>(VrtcIsac_GetDownlinkMaxDelay(e));
  const bool jitter =
      Averaged(e.recMaxDelayAvgQ, kMaxDelayMs) - delay <= delay - Averaged(e.recMaxDelayAvgQ, kMinDelayMs);
  e.recMaxDelayAvgQ = Averaged(e.recMaxDelayAvgQ, DelayOf(jitter));

  const auto rate = static_cast<float>(VrtcIsac_GetDownlinkBandwidth(e));
  const int index = NearestIndex(RateTable(decoder_khz), e.recBwAvgQ, rate);
  e.recBwAvgQ = Averaged(e.recBwAvgQ, RateTable(decoder_khz)[index]);
  e.recBwAvg = Averaged(e.recBwAvg, rate + e.recHeaderRate);
  return {static_cast<int16_t>(decoder_khz == 16 && jitter ? index + kJitterOffset : index), jitter};
}

// Packets that keep coming later than expected lower the result, and earlier ones raise it.
int32_t VrtcIsac_GetDownlinkBandwidth(const Estimator& e) {
  const float trend = e.recJitterShortAbs != 0 ? e.recJitterShort / e.recJitterShortAbs : 0;
  return LimitedRate(e.recBw * (1 - trend * (0.15f + 0.15f * trend * trend)));
}

int32_t VrtcIsac_GetDownlinkMaxDelay(const Estimator& e) { return LimitedDelay(e.recMaxDelay); }
int32_t VrtcIsac_GetUplinkBandwidth(const Estimator& e) { return LimitedRate(e.sendBwAvg); }
int32_t VrtcIsac_GetUplinkMaxDelay(const Estimator& e) { return LimitedDelay(e.sendMaxDelayAvg); }
