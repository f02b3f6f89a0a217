#include "modules/audio_coding/neteq/control/delay_manager.h"

#include <algorithm>
#include <cstdlib>

#include "system_wrappers/logging/log_message.h"

namespace VoctaRTC {
namespace {

constexpr int32_t kOne = 1 << 30;
// What share of the packets may come later than the level covers.
constexpr int32_t kLateShare = 53687091;         // 5 %
constexpr int32_t kLateShareStreaming = 536871;  // 0.05 %

constexpr int kStartLevel = 4;
constexpr int kLimitWindowMs = 20;
constexpr int kCumulativeSumDrift = 2;      // Q8
constexpr int kMaxCumulativeSum = 1 << 23;  // Q8; a sender's numbers may jump back again and again
constexpr int kMaxKeptMs = 600'000;
constexpr int kStandstillMs = 2000;

constexpr bool IsNewer(uint32_t a, uint32_t b) { return static_cast<int32_t>(a - b) > 0; }
constexpr int16_t Distance(uint16_t from, uint16_t to) { return static_cast<int16_t>(to - from); }

}  // namespace

DelayManager::DelayManager(int max_packets_in_buffer, Clock& clock)
    : max_packets_in_buffer_(max_packets_in_buffer), long_period_predictor_(clock) {
  Reset();
}

void DelayManager::Reset() {
  streaming_mode_ = false;
  peak_detector_.Reset();
  ResetHistogram();
  iat_factor_ = 0;
  first_packet_received_ = false;
  packet_iat_ms_ = 0;
  iat_cumulative_sum_ = 0;
  max_iat_cumulative_sum_ = 0;
  max_timer_ms_ = 0;
  last_packet_kind_ = kNoiseOrEvent;
}

void DelayManager::ResetHistogram() {
  uint32_t probability = 0x4002;  // halved for each index, so that the sum is 1
  for (int32_t& entry : iat_vector_) {
    probability >>= 1;
    entry = static_cast<int32_t>(probability << 16);
  }
  base_target_level_ = kStartLevel;
  target_level_ = kStartLevel << 8;
}

int DelayManager::Update(uint16_t sequence_number, uint32_t timestamp, int sample_rate_hz, bool late) {
  if (sample_rate_hz <= 0) return -1;
  // No buffer should be as long as a sender's standstill.
  if (first_packet_received_ && packet_iat_ms_ < kStandstillMs) {
    const int length_ms = PacketLength(sequence_number, timestamp, sample_rate_hz);
    if (length_ms > 0) {
      if (streaming_mode_) UpdateCumulativeSums(sequence_number, length_ms);
      const int inter_arrival_time = InterArrivalTime(sequence_number, length_ms);
      UpdateHistogram(inter_arrival_time);
      target_level_ = CalculateTargetLevel(inter_arrival_time, late);
      if (streaming_mode_) target_level_ = std::max(target_level_, max_iat_cumulative_sum_);
      LimitTargetLevel();
    }
  }
  first_packet_received_ = true;
  packet_iat_ms_ = 0;
  last_sequence_number_ = sequence_number;
  last_timestamp_ = timestamp;
  return 0;
}

int DelayManager::PacketLength(uint16_t sequence_number, uint32_t timestamp, int sample_rate_hz) const {
  const int packets = Distance(last_sequence_number_, sequence_number);
  if (packets <= 0 || !IsNewer(timestamp, last_timestamp_)) return packet_length_ms_;
  const uint32_t samples = (timestamp - last_timestamp_) / static_cast<uint32_t>(packets);
  return static_cast<int>(uint64_t{samples} * 1000 / static_cast<uint32_t>(sample_rate_hz));
}

// Returns a number of packets. Lost packets aren't late, and a reordered one is as late as it's out of order.
int DelayManager::InterArrivalTime(uint16_t sequence_number, int packet_length_ms) const {
  const int elapsed = packet_iat_ms_ / packet_length_ms;
  const int lost = Distance(last_sequence_number_, sequence_number) - 1;
  return std::clamp(elapsed - lost, 0, kMaxIat);
}

void DelayManager::UpdateHistogram(int inter_arrival_time) {
  int32_t sum = 0;
  for (int32_t& entry : iat_vector_) {
    entry = static_cast<int32_t>((int64_t{entry} * iat_factor_) >> 15);
    sum += entry;
  }
  const int32_t weight = (32768 - iat_factor_) << 15;
  iat_vector_[inter_arrival_time] += weight;

  // Rounding must not add up.
  int32_t excess = sum + weight - kOne;
  for (int32_t& entry : iat_vector_) {
    if (excess == 0) break;
    const int32_t correction = std::min(std::abs(excess), entry >> 4);
    const int32_t signed_correction = excess > 0 ? correction : -correction;
    entry -= signed_correction;
    excess -= signed_correction;
  }
  iat_factor_ += (32748 - iat_factor_) >> 2;
}

void DelayManager::UpdateCumulativeSums(uint16_t sequence_number, int packet_length_ms) {
  const int inter_arrival_time = (packet_iat_ms_ << 8) / packet_length_ms;
  const int expected = Distance(last_sequence_number_, sequence_number) * 256;
  iat_cumulative_sum_ = std::clamp(iat_cumulative_sum_ + inter_arrival_time - expected - kCumulativeSumDrift,
                                   0, kMaxCumulativeSum);
  if (iat_cumulative_sum_ > max_iat_cumulative_sum_) {
    max_iat_cumulative_sum_ = iat_cumulative_sum_;
    max_timer_ms_ = 0;
  }
  if (max_timer_ms_ > kMaxKeptMs) max_iat_cumulative_sum_ -= kCumulativeSumDrift;
}

int DelayManager::CalculateTargetLevel(int inter_arrival_time, bool late) {
  const int32_t late_share = streaming_mode_ ? kLateShareStreaming : kLateShare;
  int level = 1;
  int32_t later = kOne - iat_vector_[0] - iat_vector_[1];
  while (later > late_share && level < kMaxIat) later -= iat_vector_[++level];
  base_target_level_ = level;

  if (!late) {
    const bool peaks_recur = peak_detector_.Update(inter_arrival_time, level);
    long_period_predictor_.Update(inter_arrival_time, level);
    const int predicted = long_period_predictor_.GetMinimumDelay();
    level = std::max(level, peaks_recur ? peak_detector_.MaxPeakHeight() : predicted);
  }
  return std::max(level, 1) << 8;
}

void DelayManager::LimitTargetLevel() {
  least_required_delay_ms_ = static_cast<int32_t>((int64_t{target_level_} * packet_length_ms_) >> 8);
  if (packet_length_ms_ > 0) {
    const int minimum_ms =
        std::max({minimum_delay_ms_, derived_minimum_delay_ms_, multi_frame_minimum_delay_ms_});
    target_level_ = std::max(target_level_, (minimum_ms << 8) / packet_length_ms_);
    if (maximum_delay_ms_ > 0)
      target_level_ = std::min(target_level_, (maximum_delay_ms_ << 8) / packet_length_ms_);
  }
  target_level_ = std::min(target_level_, (3 * (max_packets_in_buffer_ << 8)) >> 2);
  target_level_ = std::max(target_level_, 1 << 8);
}

int DelayManager::SetPacketAudioLength(int length_ms) {
  if (length_ms <= 0) {
    VRTC_LOG(kLogError) << "SetPacketAudioLength: length_ms = " << length_ms;
    return -1;
  }
  packet_length_ms_ = length_ms;
  first_packet_received_ = false;  // the numbers count frames, which may be longer now
  peak_detector_.SetPacketAudioLength(length_ms);
  long_period_predictor_.SetPacketAudioLength(length_ms);
  packet_iat_ms_ = 0;
  last_packet_kind_ = kNoiseOrEvent;
  return 0;
}

void DelayManager::UpdateCounters(int elapsed_ms) {
  packet_iat_ms_ = std::min(packet_iat_ms_ + elapsed_ms, kMaxKeptMs);
  peak_detector_.IncrementCounter(elapsed_ms);
  max_timer_ms_ += elapsed_ms;
}

void DelayManager::LastDecoderType(NetEqDecoder decoder_type) {
  if (decoder_type == kNetEqAvt || (decoder_type >= kNetEqCngNb && decoder_type <= kNetEqCngSwb48))
    last_packet_kind_ = kNoiseOrEvent;
  else if (last_packet_kind_ != kSpeech)
    last_packet_kind_ = kFirstSpeechPacket;
}

DelayManager::Limits DelayManager::BufferLimits() const {
  const int window = packet_length_ms_ > 0 ? (kLimitWindowMs << 8) / packet_length_ms_ : 0x7FFF;
  return {target_level_, target_level_ + window};
}

int DelayManager::AverageIAT() const {
  int64_t mean = 0;  // Q24
  for (size_t i = 0; i < iat_vector_.size(); ++i) mean += int64_t{iat_vector_[i] >> 6} * static_cast<int>(i);
  // 15625 / 2^18 is a million in Q24.
  return static_cast<int>((((mean - (1 << 24)) >> 7) * 15625) >> 11);
}

bool DelayManager::CanKeepMinimum(int delay_ms) const {
  const bool above_maximum = maximum_delay_ms_ > 0 && delay_ms > maximum_delay_ms_;
  const bool above_capacity =
      packet_length_ms_ > 0 && delay_ms > 3 * max_packets_in_buffer_ * packet_length_ms_ / 4;
  return !above_maximum && !above_capacity;
}

bool DelayManager::SetMinimumDelay(int delay_ms) {
  if (!CanKeepMinimum(delay_ms)) return false;
  minimum_delay_ms_ = delay_ms;
  return true;
}

bool DelayManager::SetDerivedMinimumDelay(int delay_ms) {
  if (!CanKeepMinimum(delay_ms)) return false;
  derived_minimum_delay_ms_ = delay_ms;
  return true;
}

bool DelayManager::SetMaximumDelay(int delay_ms) {
  if (delay_ms != 0 &&
      delay_ms < std::max({minimum_delay_ms_, packet_length_ms_, multi_frame_minimum_delay_ms_}))
    return false;
  maximum_delay_ms_ = delay_ms;
  return true;
}

}  // namespace VoctaRTC
