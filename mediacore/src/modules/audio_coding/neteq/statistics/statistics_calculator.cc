/*
 * Gathers counters and a map of output blocks, in which each 10 ms step is marked if it was
 * concealed, and turns them into a report. IncreaseCounter() moves to a step, and the operation
 * set after it marks that step. Headers of decoded packets remember the step they came at, so that
 * GetNetworkStatistics() can first unmark concealment that only filled the sender's silence and
 * then count the bursts. The report clears the counters and the map, but the frame and packet
 * sizes stay.
 */
#include "modules/audio_coding/neteq/statistics/statistics_calculator.h"

#include <algorithm>
#include <limits>

#include "modules/audio_coding/neteq/control/delay_manager.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr int kLossPeriodSeconds = 60;
constexpr int kLongBurstSteps = 20;
constexpr int kStepMs = 10;
// More copies than could be missing, so that none are reported until the period ends.
constexpr uint32_t kAllDuplicates = 10'000;

uint16_t Saturate(int64_t value) {
  return static_cast<uint16_t>(std::clamp<int64_t>(value, 0, std::numeric_limits<uint16_t>::max()));
}

// The two early returns also keep a `whole` of 0 out of the division. The shift needs 64 bits, as
// a `part` of 2^18 samples would already overflow 32.
uint16_t RatioQ14(uint32_t part, uint32_t whole) {
  if (part == 0) return 0;
  if (part >= whole) return 1 << 14;
  return static_cast<uint16_t>((uint64_t{part} << 14) / whole);
}

// Returns whether the number is new.
template <size_t N>
bool Enter(std::bitset<N>& numbers, uint16_t number) {
  // Numbers that differ by a multiple of N share a bit, so the second of them is taken for a copy
  // until the set is cleared.
  const size_t index = number % N;
  if (numbers[index]) return false;
  numbers.set(index);
  return true;
}

}  // namespace

void StatisticsCalculator::StoreWaitingTime(int waiting_time_ms) {
  waiting_times_[next_waiting_time_] = waiting_time_ms;
  next_waiting_time_ = (next_waiting_time_ + 1) % kMaxWaitingTimes;
  num_waiting_times_ = std::min(num_waiting_times_ + 1, kMaxWaitingTimes);
}

void StatisticsCalculator::WaitingTimes(std::vector<int>* waiting_times) {
  if (waiting_times == nullptr) return;
  // Both indices restart at 0 after each reading, so the valid entries are always the first ones.
  // Once the ring has wrapped, they aren't in order of time.
  waiting_times->assign(waiting_times_.begin(), waiting_times_.begin() + num_waiting_times_);
  num_waiting_times_ = next_waiting_time_ = 0;
}

void StatisticsCalculator::IncreaseCounter(int samples, int sample_rate_hz) {
  period_timestamps_ += samples;
  if (period_timestamps_ > static_cast<uint32_t>(sample_rate_hz * kLossPeriodSeconds)) ResetMcu();
  // The first block after a report gets step 0. After 200 blocks, or 2 s, the step stays at the
  // last entry, which later blocks overwrite.
  step_ = std::min(step_ + 1, kMaxSteps - 1);
}

void StatisticsCalculator::ResetMcu() { discarded_packets_ = lost_timestamps_ = period_timestamps_ = 0; }

void StatisticsCalculator::SetCurrOperation(Operations operation) {
  concealed_[std::max(step_, 0)] = operation == kOperationExpand;
}

void StatisticsCalculator::CorrectCurrOperation(Operations operation) {
  // Step 0 takes the final operation as it is. Later steps can only lose their mark, and only if
  // the block before wasn't concealed, so a block that follows concealment keeps what
  // SetCurrOperation() gave it.
  if (step_ <= 0)
    concealed_[0] = operation == kOperationExpand;
  else if (operation != kOperationExpand && !concealed_[step_ - 1])
    concealed_[step_] = false;
}

void StatisticsCalculator::InsertStatHeader(uint16_t sequence_number, uint32_t timestamp) {
  headers_[next_header_] = {sequence_number, timestamp, step_};
  next_header_ = (next_header_ + 1) % kMaxHeaders;
  num_headers_ = std::min(num_headers_ + 1, kMaxHeaders);
}

const StatisticsCalculator::Header& StatisticsCalculator::HeaderAt(size_t age) const {
  // kMaxHeaders is added first so that the unsigned index can't fall below 0: with `next_header_`
  // at 0, age 0 gives entry 201.
  return headers_[(next_header_ + kMaxHeaders - 1 - age) % kMaxHeaders];
}

void StatisticsCalculator::RecordSeqNumber(uint16_t sequence_number, bool flagged, bool comfort_noise) {
  ++packets_.arrivals;
  if (Enter(received_, sequence_number)) ++packets_.distinct;
  if (!flagged && !comfort_noise && Enter(received_unflagged_, sequence_number))
    ++packets_.distinct_unflagged;
}

void StatisticsCalculator::PacketExpired(bool late) { packets_.in_time += late ? 0 : 1; }

void StatisticsCalculator::IncFrameNumber(bool late) {
  ++packets_.inserted;
  if (late) ++packets_.inserted_late;
}

void StatisticsCalculator::IncDecodedFrameNumber(bool output) {
  ++packets_.decode_calls;
  if (output) ++packets_.decode_calls_with_output;
}

void StatisticsCalculator::SetFrameSize(int samples) {
  if (samples <= 0 || samples == frame_size_) return;
  frame_size_ = samples;
  // Marks and headers gathered under the old size can't be converted with the new one.
  RestartMap();
}

void StatisticsCalculator::SetPackSize(int samples) {
  if (samples > 0) pack_size_ = samples;
}

void StatisticsCalculator::SetOrigPackSize(int samples, int interleave) {
  if (samples <= 0 || interleave < 0) return;
  if (samples == transmitted_pack_size_ && interleave == interleave_) return;
  transmitted_pack_size_ = samples;
  interleave_ = interleave;
  packets_.duplicates = kAllDuplicates;
  RestartMap();
}

void StatisticsCalculator::RestartMap() {
  num_headers_ = 0;
  concealed_.fill(false);
}

void StatisticsCalculator::GetNetworkStatistics(int sample_rate_hz, int samples_in_buffers,
                                                int packet_length_samples, const DelayManager& delay_manager,
                                                NetEqNetworkStatistics* statistics) {
  if (sample_rate_hz <= 0 || statistics == nullptr) return;
  // Has to run before CountBursts(), which would otherwise count the sender's silence as loss.
  CorrectMap();

  const int packet_length_ms = packet_length_samples / (sample_rate_hz / 1000);
  *statistics = {
      .current_buffer_size_ms = Saturate(int64_t{samples_in_buffers} * 1000 / sample_rate_hz),
      .preferred_buffer_size_ms = Saturate(packet_length_ms * (delay_manager.TargetLevel() >> 8)),
      .jitter_peaks_found = delay_manager.PeakFound(),
      .packet_loss_rate = RatioQ14(lost_timestamps_, period_timestamps_),
      .in_time_packet_share =
          static_cast<uint16_t>((uint64_t{RatioQ14(packets_.in_time, packets_.arrivals)} * 100) >> 14),
      .redundant_frames_missing = RedundantFramesMissing(),
      .preemptive_rate = RatioQ14(preemptive_samples_, period_timestamps_),
      .accelerate_rate = RatioQ14(accelerate_samples_, period_timestamps_),
      .clock_drift_ppm = delay_manager.AverageIAT(),
      .added_zero_samples = static_cast<int32_t>(added_zero_samples_),
      .distinct_packets_received = Saturate(packets_.distinct),
      .packets_inserted = Saturate(packets_.inserted),
      .late_packets_inserted = Saturate(packets_.inserted_late),
      .decode_calls = Saturate(packets_.decode_calls),
      .decode_calls_with_output = Saturate(packets_.decode_calls_with_output),
  };
  CountBursts(statistics);

  ResetMcu();
  preemptive_samples_ = accelerate_samples_ = added_zero_samples_ = 0;
  expanded_voice_samples_ = expanded_noise_samples_ = 0;
  packets_ = {};
  received_.reset();
  received_unflagged_.reset();
  concealed_.fill(false);
  step_ = kNoStep;
}

uint16_t StatisticsCalculator::RedundantFramesMissing() const {
  if (frame_size_ == 0) return 0;
  const int64_t missing = int64_t{interleave_} * packets_.distinct_unflagged - packets_.duplicates;
  // Missing copies are converted to output blocks and halved. With an interleave of 1, 10 distinct
  // packets, 8 copies and 320 samples per packet in blocks of 160, that is 2 * 2 / 2 = 2.
  return Saturate(std::max<int64_t>(0, missing * (pack_size_ / frame_size_)) / 2);
}

void StatisticsCalculator::CorrectMap() {
  if (num_headers_ == 0) return;
  const Header newest = HeaderAt(0);
  // No later packet tells whether concealment after the newest header covered a loss, so it isn't
  // counted. A step of -1 clears the whole map, and one of 199 clears nothing.
  std::fill(concealed_.begin() + newest.step + 1, concealed_.end(), false);
  for (size_t age = 1; age < num_headers_; ++age) CorrectMap(HeaderAt(age), HeaderAt(age - 1));

  num_headers_ = next_header_ = 0;
  // The newest header is kept for comparison with the first packet of the next period. Its step is
  // in the map that is about to be cleared, so it becomes kNoStep.
  headers_[next_header_++] = {newest.sequence_number, newest.timestamp, kNoStep};
  num_headers_ = 1;
}

void StatisticsCalculator::CorrectMap(const Header& older, const Header& newer) {
  const int packets = static_cast<int16_t>(newer.sequence_number - older.sequence_number);
  const int first = std::max(older.step, 0);
  if (packets < 0) {
    Trace::Add(kTraceWarning, kTraceAudioCoding, -1, "statistics calculator seqn error prev %d curr %d",
               older.sequence_number, newer.sequence_number);
  } else if (packets == 0) {  // one packet, decoded twice
    const int last = std::max(newer.step - 1, 0);
    if (first <= last) std::fill(concealed_.begin() + first, concealed_.begin() + last + 1, false);
  } else {
    // The timestamps should advance by the older packet's own samples and the new samples of each
    // lost one. What goes beyond that was never sent. From packet 10 to 12 with 320 samples each
    // and a gap of 3520, 320 are expected and 2880 are excess.
    const int new_samples = std::max(0, transmitted_pack_size_ - interleave_ * pack_size_);
    const int64_t expected = int64_t{new_samples} * (packets - 1);
    const int64_t excess =
        int64_t{static_cast<int32_t>(newer.timestamp - older.timestamp)} - expected - pack_size_;
    if (excess > 0) CorrectFlcState(first, std::max(newer.step, 0), expected, excess);
  }
}

// The first steps concealed between two packets covered those expected but lost. The sender skipped the rest.
void StatisticsCalculator::CorrectFlcState(int first, int last, int64_t expected_samples,
                                           int64_t excess_samples) {
  if (frame_size_ == 0) return;
  int step = first;
  int64_t lost = expected_samples / frame_size_;
  // Runs at least once, so the mark of the first step is kept even if no packet was lost. Steps
  // that weren't concealed are passed over without using up any of the loss.
  do {
    lost -= concealed_[step++] ? 1 : 0;
  } while (lost > 0 && step <= last);

  int64_t skipped = excess_samples / frame_size_;
  while (step <= last) {
    skipped -= concealed_[step] ? 1 : 0;
    concealed_[step++] = false;
    if (skipped <= 0) break;
  }
}

void StatisticsCalculator::CountBursts(NetEqNetworkStatistics* statistics) const {
  int total = 0;
  int longest = 0;
  int long_bursts = 0;
  int long_burst_steps = 0;
  int burst = 0;
  const auto end_burst = [&] {
    longest = std::max(longest, burst);
    if (burst >= kLongBurstSteps) {
      ++long_bursts;
      long_burst_steps += burst;
    }
    burst = 0;
  };
  for (const bool concealed : concealed_) {
    if (concealed) {
      ++total;
      ++burst;
    } else {
      end_burst();
    }
  }
  // A burst may last until the end of the map, where no unmarked step closes it.
  end_burst();
  // Two steps of 10 ms make one frame, and an odd step counts as a whole one.
  statistics->lost_frames = static_cast<uint16_t>((total + 1) / 2);
  statistics->longest_loss_burst = static_cast<uint16_t>((longest + 1) / 2);
  statistics->long_bursts = static_cast<uint16_t>(long_bursts);
  statistics->long_burst_time_ms = static_cast<uint16_t>(long_burst_steps * kStepMs);
}

}  // namespace VoctaRTC
