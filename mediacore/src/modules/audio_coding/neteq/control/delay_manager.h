#pragma once

#include <array>
#include <cstdint>

#include "modules/audio_coding/codecs/neteq_decoder.h"
#include "modules/audio_coding/neteq/control/delay_peak_detector.h"
#include "modules/audio_coding/neteq/operations/long_period_predictor.h"
#include "system_wrappers/clock.h"

namespace VoctaRTC {

// Decides how much sound the jitter buffer should hold: enough for the delays that nearly all packets had,
// for peaks of delay that recur, and for the limits set from outside. Levels are in packets, Q8 where stated.
class DelayManager {
 public:
  static constexpr int kMaxIat = 64;
  // Probabilities (Q30) of the inter-arrival times 0 to 64 packets.
  using Histogram = std::array<int32_t, kMaxIat + 1>;

  // What arrived last.
  enum PacketKind : int {
    kFirstSpeechPacket = -1,  // after comfort noise or a telephone event
    kSpeech = 0,
    kNoiseOrEvent = 1,
  };

  DelayManager(int max_packets_in_buffer, Clock& clock);

  // Forgets the arrivals, but neither limits nor long-period predictions.
  void Reset();

  // Takes in the arrival of a packet; `late` when it's behind what is played. Returns 0, or -1 for a rate
  // that isn't positive.
  int Update(uint16_t sequence_number, uint32_t timestamp, int sample_rate_hz, bool late);
  // Returns 0, or -1 for a length that isn't positive.
  int SetPacketAudioLength(int length_ms);
  // To be called every 10 ms.
  void UpdateCounters(int elapsed_ms);
  void ResetPacketIatCount() { packet_iat_ms_ = 0; }
  void LastDecoderType(NetEqDecoder decoder_type);
  void set_streaming_mode(bool streaming) { streaming_mode_ = streaming; }

  int TargetLevel() const { return target_level_; }  // Q8
  int base_target_level() const { return base_target_level_; }
  // What the level is kept between, in Q8.
  struct Limits {
    int lower;
    int higher;
  };
  Limits BufferLimits() const;
  // The delay that the network alone asks for.
  int least_required_delay_ms() const { return least_required_delay_ms_; }
  bool PeakFound() const { return peak_detector_.peak_found(); }
  // How much longer than sent packets arrive on average, in parts per million.
  int AverageIAT() const;
  const Histogram& iat_vector() const { return iat_vector_; }
  PacketKind last_pack_cng_or_dtmf() const { return last_packet_kind_; }
  void set_last_pack_cng_or_dtmf(PacketKind kind) { last_packet_kind_ = kind; }

  // Limits are in ms, and 0 is none. All return false for one that can't be kept.
  bool SetMinimumDelay(int delay_ms);
  bool SetDerivedMinimumDelay(int delay_ms);  // from the jitter measured elsewhere
  bool SetMaximumDelay(int delay_ms);
  // Packets of several frames need their length in the buffer.
  void AdjustMinDelayForMultiFrame(int delay_ms) { multi_frame_minimum_delay_ms_ = delay_ms; }
  int GetMinimumDelay() const { return minimum_delay_ms_; }
  int GetDerivedMinimumDelay() const { return derived_minimum_delay_ms_; }

 private:
  void ResetHistogram();
  int PacketLength(uint16_t sequence_number, uint32_t timestamp, int sample_rate_hz) const;
  int InterArrivalTime(uint16_t sequence_number, int packet_length_ms) const;
  void UpdateHistogram(int inter_arrival_time);
  void UpdateCumulativeSums(uint16_t sequence_number, int packet_length_ms);
  int CalculateTargetLevel(int inter_arrival_time, bool late);
  void LimitTargetLevel();
  bool CanKeepMinimum(int delay_ms) const;

  const int max_packets_in_buffer_;
  DelayPeakDetector peak_detector_;
  LongPeriodPredictor long_period_predictor_;

  bool first_packet_received_ = false;
  uint16_t last_sequence_number_ = 0;
  uint32_t last_timestamp_ = 0;
  PacketKind last_packet_kind_ = kNoiseOrEvent;
  int32_t packet_iat_ms_ = 0;  // since the last packet
  int32_t packet_length_ms_ = 0;

  Histogram iat_vector_;
  int32_t iat_factor_ = 0;  // Q15, how slowly the histogram forgets
  int32_t base_target_level_ = 0;
  int32_t target_level_ = 0;  // Q8

  // While streaming, the most that arrivals fell behind in recent minutes.
  bool streaming_mode_ = false;
  int32_t iat_cumulative_sum_ = 0;  // how far they are behind now, in Q8 packets
  int32_t max_iat_cumulative_sum_ = 0;
  int32_t max_timer_ms_ = 0;

  int32_t minimum_delay_ms_ = 0;
  int32_t derived_minimum_delay_ms_ = 0;
  int32_t multi_frame_minimum_delay_ms_ = 0;
  int32_t maximum_delay_ms_ = 1024;
  int32_t least_required_delay_ms_ = 1024;
};

}  // namespace VoctaRTC
