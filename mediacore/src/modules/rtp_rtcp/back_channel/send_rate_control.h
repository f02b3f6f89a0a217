#pragma once

#include <cstdint>

#include "modules/rtp_rtcp/back_channel/loss_trend.h"
#include "modules/rtp_rtcp/back_channel/messages.h"
#include "modules/rtp_rtcp/back_channel/round_trip_delay.h"
#include "modules/rtp_rtcp/back_channel/uplink_freeze.h"

namespace VoctaRTC {

enum LossClass : int32_t {
  kLossHeavy = 0,  // above 3 %
  kLossLight = 1,
  kLossNone = 5,  // at most 0.1 %
};

struct BandwidthDecision {
  int32_t fec_level = 0;  // of the packet FEC
  LossClass loss_class = kLossNone;
  int32_t loss_percent = 0;
};

// Makes a send rate and a share of parity out of network reports and the round-trip delay. Rates are in
// kbit/s.
//
// The estimate follows the delay, by tables that act once pictures have waited for half a second. By then a
// narrow line has lost half of the voice, and so there are two more rules:
// - When the line is full (IsFull), video leaves room for the voice at once.
// - That empties a queue of our own, and while it does, more arrives than is sent. Where the queue stays and
//   no more arrives, others fill the line, or the way has become longer, and sending less helps nobody. Then
//   the delay counts as the way's own, and the estimate grows again (FollowOthers). Without this, somebody's
//   upload pushes our rate down to the least, and keeps it there. A delay that grows beyond that one may come
//   from a queue of ours again, which a weak mobile line has on top of its long way.
struct SendRateControl {
  // What outlasts a reset.
  struct Settings {
    int64_t max_bandwidth_send = 0;  // 0: by the picture's size
    int32_t fec_cfg_level = 0;       // 0: by the loss
    int32_t fec_mode = 0;
    int64_t saved_bandwidth = 0;
    int64_t saved_target_send_rate = 0;
  };

  // What the reports said.
  struct Network {
    int64_t bandwidth = 0;  // with the audio headroom
    double last_loss = 0;
    double previous_loss = 0;  // of the report before
    double smoothed_loss = 0;
    NetworkReport::Bursts burst_stats;
    int32_t rate_deviation = 0;
    int64_t delay_trend = 0;  // ms, positive when the one-way delay has grown
    int64_t min_delay_trend = 0;
  };

  void Reset(int64_t now_ms);
  void OnReport(const NetworkReport& report);
  // `with_low_stream` sets a share aside for the second stream.
  BandwidthDecision Decide(int32_t pixels, bool with_low_stream, int64_t now_ms);
  int32_t LossPercent() const { return static_cast<int32_t>(network.smoothed_loss * 100); }

  Settings settings = {};
  Network network = {};
  LossTrend loss_trend = {};
  RoundTripDelay round_trip = {};
  UplinkFreeze freeze;
  int32_t audio_bitrate_headroom = 0;  // bit/s
  int64_t estimate = 0;                // of the most that video could use
  int64_t target_send_rate = 0;
  int64_t target_bitrate = 0;  // the send rate without parity
  bool first_check = true;
  bool is_full = false;      // the line, at the last decision
  int useless_cuts = 0;      // reports in a row of a queue that stayed, though less was sent
  int64_t others_delay = 0;  // the round trip when others, or a longer way, were last found; else 0
  int64_t others_swing = 0;  // the furthest that the round trip has been below others_delay
  bool below_floor = false;  // of broadcasts
  bool restore_pending = false;

 private:
  int64_t Headroom() const { return audio_bitrate_headroom / 1000; }
  int64_t DelayExcess() const { return network.delay_trend - network.min_delay_trend; }
  bool HasQueue() const;
  // Whether the line carries less than is sent.
  bool IsFull() const;

  void RaiseLeastDelays();
  void StartEstimate();
  void FollowDelay();
  void BoundByReport(bool tovu_app);
  void FollowOthers();
  void ApplyCap(int32_t pixels, int64_t low_stream_share, bool tovu_app);
  void ApplyBroadcastFloor(int32_t pixels, int64_t low_stream_share, int64_t now_ms);
  void RestoreAndSave();
  BandwidthDecision ShareWithParity();
};

}  // namespace VoctaRTC
