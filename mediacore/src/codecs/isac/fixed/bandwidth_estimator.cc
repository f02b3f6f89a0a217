/*
 * Estimates, from the arrival times of packets, the rate and the delay of the link that brings
 * them, and averages what the far end reports about the opposite link. For a packet, the report is
 * taken in first. Then, if the link was busy, the gap since the packet before is averaged into an
 * inverse rate that includes headers, and from this follows the bottleneck without them. Getting
 * the index to send back also changes state, since it tracks the averages that the far end will
 * form from it.
 */
#include "codecs/isac/fixed/bandwidth_estimator.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

namespace isacfix {
namespace {

using Estimator = IsacFixBandwidthEstimator;

// Indices into this table go over the link, so both ends need the same one. Each rate is about
// 1.11 times the one before.
constexpr int kQRateTable[] = {10000, 11115, 12355, 13733, 15265, 16967,
                               18860, 20963, 23301, 25900, 28789, 32000};
constexpr int kJitterOffset = std::size(kQRateTable);
// A tenth of each rate, in Q16.
constexpr auto KQRate01 = [] {
  std::array<int64_t, kJitterOffset> tenths;
  for (int i = 0; i < kJitterOffset; ++i) tenths[i] = (int64_t{kQRateTable[i]} * 65536 + 5) / 10;
  return tenths;
}();

constexpr int kHeaderBytes = 35;
constexpr int kMinDelay = 5;
constexpr int kMaxDelay = 25;
constexpr int kHighSpeed = 28000;
constexpr int kHighSpeedPackets = 66;
constexpr uint32_t kDecayAfter = 48000;  // without an update
constexpr uint32_t kWaitTime = 24000;
constexpr int32_t kOneQ30 = 1 << 30;

// A factor in Q10 for the estimate, when the link has plainly become slower.
using Correction = std::optional<int>;

// Returns 0.9 of `average` and 0.1 of `value`, 9 bits to the left.
int64_t Blend(int64_t average, int64_t value) { return 461 * average + 51 * value; }

int16_t LimitedRate(int64_t rate) {
  return static_cast<int16_t>(std::clamp<int64_t>(rate, kMinRate, kMaxRate));
}
int16_t LimitedDelay(int32_t delay) { return static_cast<int16_t>(std::clamp(delay, kMinDelay, kMaxDelay)); }

int32_t LimitedInverse(const Estimator& e, int64_t inverse) {
  return static_cast<int32_t>(
      std::clamp<int64_t>(inverse, e.frame_size.inverse_of_max, e.frame_size.inverse_of_min));
}

// `last_reduction` is put 3 s ahead, so that the first reduction counts just the time after those.
void RestartDecay(Estimator& e, uint32_t now) {
  e.last_update = now;
  e.last_reduction = now + kDecayAfter;
  e.packets_since_update = 0;
}

// Returns the packet's rate with its headers.
int32_t FollowFrameSize(Estimator& e, int frame_ms, int64_t bytes) {
  const Estimator::FrameSize& size = frame_ms == 60 ? Estimator::k60Ms : Estimator::k30Ms;
  if (frame_ms != e.previous_frame_ms && e.update_count > 0) e.update_count = 10;
  // This must happen among the first packets too, or a stream of 30 ms would keep the limits of 60 ms for
  // good.
  if (frame_ms != e.frame_size.ms) {
    e.frame_size = size;
    // The bottleneck leaves headers out and the inverse has them in, so a new header rate changes
    // the inverse even though the link is the same.
    e.inverse_q30 = kOneQ30 / (e.bottleneck + size.header_rate);
  }
  return static_cast<int32_t>(frame_ms == 60 ? bytes * 8738000 >> 16 : bytes * 4369000 >> 14) +
         size.header_rate;
}

// An estimate that nothing confirms sinks slowly, unless packets were lost or the sender paused.
void Decay(Estimator& e, uint32_t now, int32_t send_gap, int frame) {
  if (send_gap > 2 * frame) return RestartDecay(e, now);
  if (now - e.last_update <= kDecayAfter) return;
  // 922 / 1024 is 0.9: when no more than this share of the packets due since the update has come,
  // some were lost.
  if (int64_t{e.packets_since_update} << 10 <= int64_t{922} * ((now - e.last_update) / frame))
    return RestartDecay(e, now);
  // 76 x 208000 stays below 2^24, so the factor lies between 1 and 2 and raises the inverse. For
  // 480 samples since the last reduction it is 8209 / 8192, which lowers the rate by 0.2 %.
  const uint32_t exponent = 76 * std::min(now - e.last_reduction, 208000u);
  const int64_t factor_q13 = ((0x01000000 | (exponent & 0xFFFFFF)) >> (exponent >> 24)) >> 11;
  e.inverse_q30 = factor_q13 != 0 ? static_cast<int32_t>(e.inverse_q30 * factor_q13 >> 13) : 43533;
  e.last_reduction = now;
}

// Frames of 480 samples that are sent 480 apart but arrive 8000 apart are late by 8000 - 480 - 960
// = 6560. That is over 5120 (320 ms) and gives 819, or 0.8; over 8000 (500 ms) the factor is 0.7.
// Measuring then stops for kWaitTime, as the gaps that follow say little about the rate.
Correction NoticeSuddenDelay(Estimator& e, uint32_t now, int64_t gap, int32_t send_gap, int frame) {
  if ((e.sending.reached && e.receiving.reached) || gap <= frame) return std::nullopt;
  const int64_t late = send_gap > 0 ? gap - send_gap - 2 * frame : gap - frame;
  if (late <= 5120) return std::nullopt;
  e.waiting = true;
  e.wait_start = now;
  return late > 8000 ? 717 : 819;
}

// Compares the gap with the time that the packet would take at the average rate, both in ms. The
// short averages give the newest value a weight of 0.05: 408 / 8 + 973 = 1024, where the 8 is the
// step from Q10 to Q13.
void MeasureJitter(Estimator& e, int64_t gap, int64_t bytes, int64_t weight_q10) {
  const int64_t inverse_average_q26 = (0x80000000 + e.average_q5 / 2) / e.average_q5;
  const int64_t noise_q10 = (gap << 6) - (bytes * (8000 * inverse_average_q26 >> 4) >> 12);
  const int64_t jitter = (weight_q10 * (std::abs(noise_q10) << 5) + (1024 - weight_q10) * e.jitter_q15) >> 10;
  e.jitter_q15 = static_cast<int32_t>(std::min<int64_t>(jitter, 327680));
  e.short_absolute_jitter_q13 =
      static_cast<int32_t>((408 * std::abs(noise_q10) + int64_t{973} * e.short_absolute_jitter_q13) >> 10);
  e.short_jitter_q13 = static_cast<int32_t>((1640 * noise_q10 + int64_t{3891} * e.short_jitter_q13) / 4096);
}

// Two packets in a row above the estimate: the gap between them is what the link needed for the second.
void Measure(Estimator& e, const Arrival& packet, int64_t gap, int frame) {
  int64_t weight_q13 = 82;
  if (e.update_count <= 99) {
    ++e.update_count;
    // The weights go 1/2, 1/3 and so on, so early measurements count equally; from the hundredth
    // on, 82 / 8192 keeps the weight at 1/100.
    weight_q13 = (8192 + e.update_count / 2) / e.update_count;
  }
  gap = std::clamp<int64_t>(gap, frame - 160, frame + 400);
  const int64_t bytes = packet.bytes + kHeaderBytes;
  const int64_t inverse_bytes_q19 = (524288 + bytes / 2) / bytes;
  // 8389 is 2^30 / (16000 x 8). A gap of 480 for 100 bytes gives 40268, the inverse of 26665
  // bit/s; exactly, 800 bits in 30 ms are 26667.
  const int64_t inverse = LimitedInverse(e, gap * 8389 * inverse_bytes_q19 >> 19);
  e.inverse_q30 = static_cast<int32_t>((weight_q13 * inverse + (8192 - weight_q13) * e.inverse_q30) >> 13);
  RestartDecay(e, packet.arrival_time);
  MeasureJitter(e, gap, bytes, weight_q13 >> 3);
}

Correction Follow(Estimator& e, const Arrival& packet, int frame, int32_t rate) {
  const uint32_t now = packet.arrival_time;
  if (now - e.wait_start > kWaitTime) e.waiting = false;
  const auto send_gap = static_cast<int32_t>(packet.send_time - e.previous_send_time);
  Decay(e, now, send_gap, frame);
  if (packet.sequence_number != e.previous_sequence_number + 1) return std::nullopt;
  const int64_t gap = now - e.previous_arrival_time;
  const Correction correction = NoticeSuddenDelay(e, now, gap, send_gap, frame);
  // Below the average rate the link has idle time, and the gap would tell of the sender rather
  // than of the link.
  if (std::min(e.previous_rate, rate) > e.average_q5 >> 5 && !e.waiting) Measure(e, packet, gap, frame);
  return correction;
}

void Correct(Estimator& e, int factor_q10) {
  e.bottleneck = std::max(kMinRate, (factor_q10 * e.bottleneck) >> 10);
  e.average_q5 = (e.bottleneck + e.frame_size.header_rate) << 5;
  e.reported_average_q7 = e.bottleneck << 7;
  e.short_jitter_q13 = 0;
  e.inverse_q30 = kOneQ30 / (e.bottleneck + e.frame_size.header_rate);
}

void Remember(Estimator& e, const Arrival& packet, int frame_ms, int32_t rate) {
  e.previous_arrival_time = packet.arrival_time;
  e.previous_frame_ms = frame_ms;
  e.previous_rate = rate;
  e.previous_sequence_number = packet.sequence_number;
}

// Chooses, of the two entries around the rate, the one that brings the far end's average nearer to it.
int ReportRate(Estimator& e, int rate) {
  // The search leaves out the first and last entries, so the index is 1 to 11 and has a neighbour
  // below. With rate and average both at 20000, 2000 is missing: 2096 (entry 7) is nearer than
  // 1886 and moves the average to 20096, after which entry 6 is the nearer.
  int index =
      static_cast<int>(std::lower_bound(kQRateTable + 1, std::end(kQRateTable) - 1, rate) - kQRateTable);
  const int64_t kept_q16 = int64_t{461} * e.reported_average_q7 - ((e.reported_average_q7 * 25) >> 7);
  const int64_t missing_q16 = (int64_t{rate} << 16) - kept_q16;
  if (KQRate01[index] - missing_q16 > missing_q16 - KQRate01[index - 1]) --index;
  e.reported_average_q7 = static_cast<int32_t>((kept_q16 + KQRate01[index]) >> 9);
  e.receiving.Count(e.reported_average_q7 > kHighSpeed << 7);
  return index;
}

bool ReportJitter(Estimator& e) {
  const int64_t delay_q18 = VrtcIsacfix_GetDownlinkMaxDelay(e) << 18;
  const int64_t with = Blend(e.reported_delay_q9, kMaxDelay << 9),
                without = Blend(e.reported_delay_q9, kMinDelay << 9);
  const bool jitter = with - delay_q18 <= delay_q18 - without;
  e.reported_delay_q9 = static_cast<int32_t>((jitter ? with : without) >> 9);
  return jitter;
}

}  // namespace

void Estimator::HighSpeed::Count(bool fast) {
  // 66 fast values in a row set this for good; a slow one before that starts the count again.
  if (reached) return;
  count = fast ? count + 1 : 0;
  reached = count >= kHighSpeedPackets;
}

int VrtcIsacfix_EstimateBandwidth(Estimator& e, IsacBitStream& packet, const Arrival& arrival) {
  Header header;
  if (const int status = ReadHeader(packet, header); status < 0) return status;
  return VrtcIsacfix_UpdateUplinkBwImpl(e, arrival, header.frame_samples / kSamplesPerMs,
                                        header.bandwidth_index);
}

int VrtcIsacfix_UpdateUplinkBwImpl(Estimator& e, const Arrival& packet, int frame_ms, int index) {
  // Comes first, so that an index out of range leaves the estimate untouched.
  if (const int status = VrtcIsacfix_UpdateUplinkBwRec(e, index); status < 0) return status;
  const int32_t rate = FollowFrameSize(e, frame_ms, packet.bytes);
  if (packet.arrival_time < e.previous_arrival_time) {  // the clock has wrapped
    RestartDecay(e, packet.arrival_time);
    Remember(e, packet, frame_ms, rate);
    return 0;
  }

  ++e.packets_since_update;
  Correction correction;
  if (e.update_count > 0) {
    correction = Follow(e, packet, kSamplesPerMs * frame_ms, rate);
  } else {
    RestartDecay(e, packet.arrival_time);
    ++e.update_count;
  }
  e.inverse_q30 = LimitedInverse(e, e.inverse_q30);
  if (e.previous_arrival_time != 0xFFFFFFFF) e.max_delay_q15 = 3 * e.jitter_q15;
  Remember(e, packet, frame_ms, rate);
  e.previous_send_time = packet.send_time;
  e.bottleneck = kOneQ30 / e.inverse_q30 - e.frame_size.header_rate;
  // Has to follow the line above, which would otherwise overwrite the lowered bottleneck.
  if (correction) Correct(e, *correction);
  return 0;
}

int VrtcIsacfix_UpdateUplinkBwRec(Estimator& e, int index) {
  if (index < 0 || index >= kBandwidthIndices) return -kBandwidthIndexOutOfRange;
  // From 12 on, an index means the long delay and the rate 12 entries lower: 14 stands for 25 ms
  // and 12355 bit/s.
  e.send_delay_q9 =
      static_cast<int32_t>(Blend(e.send_delay_q9, (index < kJitterOffset ? kMinDelay : kMaxDelay) << 9) >> 9);
  e.send_average_q7 =
      static_cast<int32_t>(Blend(e.send_average_q7, kQRateTable[index % kJitterOffset] << 7) >> 9);
  e.sending.Count(e.send_average_q7 >> 7 > kHighSpeed);
  return 0;
}

// Call it once for each index that is sent: the reported averages it moves mirror those that the
// far end forms in VrtcIsacfix_UpdateUplinkBwRec.
int16_t VrtcIsacfix_GetDownlinkBwIndexImpl(Estimator& e) {
  const int rate = VrtcIsacfix_GetDownlinkBandwidth(e);
  e.average_q5 =
      static_cast<int32_t>((int64_t{922} * e.average_q5 + 3264 * (rate + e.frame_size.header_rate)) >> 10);
  const int index = ReportRate(e, rate);
  return static_cast<int16_t>(ReportJitter(e) ? index + kJitterOffset : index);
}

// Packets that keep coming later than expected lower the result, and earlier ones raise it.
int16_t VrtcIsacfix_GetDownlinkBandwidth(const Estimator& e) {
  if (e.short_absolute_jitter_q13 == 0) return LimitedRate(e.bottleneck);
  const int64_t trend_q8 =
      (int64_t{0x80000000} / e.short_absolute_jitter_q13 * (std::abs(e.short_jitter_q13) >> 4)) >> 19;
  // A trend of 1, with the deviations all in one direction, gives 19558 / 65536 or 30 %; a trend
  // of a half gives 9 %, so mild ones count for little.
  const int64_t change_q16 = (trend_q8 * (9830 + ((38 * trend_q8 * trend_q8) >> 8))) >> 8;
  const int64_t factor_q14 = (65536 + (e.short_jitter_q13 < 0 ? change_q16 : -change_q16)) >> 2;
  return LimitedRate(e.bottleneck * factor_q14 >> 14);
}

int16_t VrtcIsacfix_GetDownlinkMaxDelay(const Estimator& e) { return LimitedDelay(e.max_delay_q15 >> 15); }
int16_t VrtcIsacfix_GetUplinkBandwidth(const Estimator& e) { return LimitedRate(e.send_average_q7 >> 7); }
int16_t VrtcIsacfix_GetUplinkMaxDelay(const Estimator& e) { return LimitedDelay(e.send_delay_q9 >> 9); }

}  // namespace isacfix
