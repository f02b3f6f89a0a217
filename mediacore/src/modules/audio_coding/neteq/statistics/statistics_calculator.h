#pragma once

#include <array>
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "modules/audio_coding/neteq/neteq.h"

namespace VoctaRTC {

class DelayManager;

// Counts what the jitter buffer does between two reports.
class StatisticsCalculator {
 public:
  // These count samples of each channel.
  void ExpandedVoiceSamples(int samples) { expanded_voice_samples_ += samples; }
  void ExpandedNoiseSamples(int samples) { expanded_noise_samples_ += samples; }
  void PreemptiveExpandedSamples(int samples) { preemptive_samples_ += samples; }
  void AcceleratedSamples(int samples) { accelerate_samples_ += samples; }
  void AddZeros(int samples) { added_zero_samples_ += samples; }
  void LostSamples(int timestamps) { lost_timestamps_ += timestamps; }
  void PacketsDiscarded(int packets) { discarded_packets_ += packets; }
  void StoreWaitingTime(int waiting_time_ms);
  // Gives the waiting times since the last call, 100 at most.
  void WaitingTimes(std::vector<int>* waiting_times);

  // Begins the next output block of 10 ms. All that follows until the next call belongs to it.
  void IncreaseCounter(int samples, int sample_rate_hz);
  // The first tells what the block is to be made by, the second what it was made by in the end.
  void SetCurrOperation(Operations operation);
  void CorrectCurrOperation(Operations operation);
  // Notes a packet that is decoded while the sender leaves out silence. The headers tell later which
  // concealment covered no loss.
  void InsertStatHeader(uint16_t sequence_number, uint32_t timestamp);

  // To be called for each packet received. The sender isn't expected to add copies of a `flagged` one.
  void RecordSeqNumber(uint16_t sequence_number, bool flagged, bool comfort_noise);
  void PacketExpired(bool late);
  void IncDupPacketNumber(bool flagged) { packets_.duplicates += flagged ? 0 : 1; }
  void IncFrameNumber(bool late);
  void IncDecodedFrameNumber(bool output);

  void SetFrameSize(int samples);  // of an output block
  void SetPackSize(int samples);   // of a decoded packet
  // Sets the samples of a packet as it was sent, with all its frames. `interleave` of them repeat the
  // previous packet's.
  void SetOrigPackSize(int samples, int interleave);

  // Ends the report period.
  void GetNetworkStatistics(int sample_rate_hz, int samples_in_buffers, int packet_length_samples,
                            const DelayManager& delay_manager, NetEqNetworkStatistics* statistics);
  // Restarts what the loss rate is measured over.
  void ResetMcu();

 private:
  static constexpr int kMaxSteps = 200;
  static constexpr size_t kMaxHeaders = 202;
  static constexpr size_t kMaxWaitingTimes = 100;
  static constexpr int kNoStep = -1;

  struct Header {
    uint16_t sequence_number;
    uint32_t timestamp;
    int32_t step;
  };
  struct PacketCounters {
    uint32_t arrivals = 0;
    uint32_t distinct = 0;
    uint32_t distinct_unflagged = 0;
    uint32_t in_time = 0;
    uint32_t duplicates = 0;
    uint32_t inserted = 0;
    uint32_t inserted_late = 0;
    uint32_t decode_calls = 0;
    uint32_t decode_calls_with_output = 0;
  };
  using SequenceNumbers = std::bitset<512>;  // modulo 512

  void RestartMap();
  uint16_t RedundantFramesMissing() const;
  // Takes out of the map what wasn't lost.
  void CorrectMap();
  void CorrectMap(const Header& older, const Header& newer);
  void CorrectFlcState(int first, int last, int64_t expected_samples, int64_t excess_samples);
  void CountBursts(NetEqNetworkStatistics* statistics) const;
  // An age of 0 is the newest.
  const Header& HeaderAt(size_t age) const;

  uint32_t preemptive_samples_ = 0;
  uint32_t accelerate_samples_ = 0;
  uint32_t added_zero_samples_ = 0;
  uint32_t expanded_voice_samples_ = 0;
  uint32_t expanded_noise_samples_ = 0;
  uint32_t discarded_packets_ = 0;
  uint32_t lost_timestamps_ = 0;
  uint32_t period_timestamps_ = 0;

  std::array<int32_t, kMaxWaitingTimes> waiting_times_{};
  size_t num_waiting_times_ = 0;
  size_t next_waiting_time_ = 0;

  std::array<bool, kMaxSteps> concealed_{};
  int32_t step_ = kNoStep;
  std::array<Header, kMaxHeaders> headers_{};
  size_t num_headers_ = 0;
  size_t next_header_ = 0;

  int32_t frame_size_ = 0;
  int32_t pack_size_ = 640;
  int32_t transmitted_pack_size_ = 640;
  int32_t interleave_ = 0;

  PacketCounters packets_;
  SequenceNumbers received_;
  SequenceNumbers received_unflagged_;
};

}  // namespace VoctaRTC
