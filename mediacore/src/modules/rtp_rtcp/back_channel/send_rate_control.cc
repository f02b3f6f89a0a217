#include "modules/rtp_rtcp/back_channel/send_rate_control.h"

#include <algorithm>
#include <limits>
#include <span>
#include <utility>

#include "common_video/video_mode.h"
#include "profile/device_profile.h"

namespace VoctaRTC {
namespace {

namespace profile = vocta::profile;

constexpr int64_t kDefaultSendRate = 200;
constexpr int64_t kLowStreamShare = 50;
constexpr int64_t kMinProtectedVideoBps = 65000;
constexpr double kHeavyLoss = 0.2;
constexpr double kOverflowLoss = 0.03;
constexpr double kOverloadLoss = 0.25;
constexpr int64_t kQueueMs = 100;
constexpr int64_t kNarrowEstimate = 300;
constexpr int32_t kFillingPercent = 15;
constexpr int64_t kVoiceRate = 45;
constexpr int kMostUselessCuts = 3;
constexpr int32_t kVgaPixels = 640 * 480;
// The part of the estimate that is sent. Single precision on purpose: 300 has to give 270.
constexpr float kUsedShare = 0.9f;

int64_t UsedPartOf(int64_t estimate) {
  return static_cast<int64_t>(static_cast<float>(estimate) * kUsedShare);
}
int64_t LeastEstimate(bool tovu_app) { return tovu_app ? 35 : 49; }
int64_t EstimateFor(int64_t rate) { return static_cast<int64_t>(static_cast<float>(rate) / kUsedShare); }

// In both tables the first row that fits counts. The excess is that of the delay trend over its minimum.
struct Increase {
  int64_t max_excess_ms;
  int64_t divisor;
  int64_t step;
};
constexpr Increase kIncreases[] = {{19, 64, 15}, {29, 128, 9}, {49, 128, 6}};

struct Decrease {
  int64_t above_excess_ms;
  int64_t divisor;
  bool drops_to_reported;
};
constexpr Decrease kLongQueueDecreases[] = {{200, 16, true}, {150, 32, false}, {100, 64, false}};
constexpr Decrease kGrowingQueueDecreases[] = {{250, 32, true}, {200, 64, false}, {100, 128, false}};

int64_t Increased(int64_t estimate, int64_t excess_ms) {
  for (const Increase& row : kIncreases) {
    if (excess_ms <= row.max_excess_ms) return estimate + estimate / row.divisor + row.step;
  }
  return estimate;
}

int64_t Decreased(int64_t estimate, int64_t reported, int64_t excess_ms, std::span<const Decrease> rows) {
  for (const Decrease& row : rows) {
    if (excess_ms <= row.above_excess_ms) continue;
    return row.drops_to_reported && estimate > reported ? reported : estimate - estimate / row.divisor;
  }
  return estimate;
}

bool HasLongQueue(const RoundTripDelay& delay) {
  const int64_t average = delay.average();
  return (average > 400 && average > delay.minimum() + 280) ||
         (average > 250 && average > 3 * delay.minimum() + 240);
}

bool HasGrowingQueue(const RoundTripDelay& delay) {
  const int64_t average = delay.average();
  const bool queued = (average > 200 && average > delay.minimum() + 180) ||
                      (average > 150 && average > 2 * delay.minimum() + 160);
  return queued && average > delay.long_term();
}

struct BroadcastFloor {
  int32_t max_pixels;
  int64_t rate;
};
constexpr BroadcastFloor kBroadcastFloors[] = {
    {225279, 100}, {407039, 200}, {921599, 300}, {std::numeric_limits<int32_t>::max(), 400}};

// Where not even the floor fits. With a target of 0 the encoder would take its maximum.
constexpr int64_t kLeastBroadcastRate = 40;

struct Protection {
  double max_loss;
  int32_t fec_level;
  LossClass loss_class;
};
constexpr Protection kProtections[] = {{0.001, 0, kLossNone},
                                       {0.03, 0, kLossLight},
                                       {0.15, 3, kLossHeavy},
                                       {0.25, 2, kLossHeavy},
                                       {std::numeric_limits<double>::infinity(), 1, kLossHeavy}};

}  // namespace

void SendRateControl::Reset(int64_t now_ms) {
  const bool has_saved_rate = settings.saved_target_send_rate > 0;
  *this = {.settings = settings,
           .freeze = UplinkFreeze(now_ms),
           .target_send_rate = has_saved_rate ? settings.saved_target_send_rate : kDefaultSendRate,
           .restore_pending = restore_pending || has_saved_rate};
}

void SendRateControl::OnReport(const NetworkReport& report) {
  RaiseLeastDelays();
  // The first one measures little more than a key frame.
  if (!first_check && report.loss < 1) {
    loss_trend.Add(report.bandwidth_kbps / (1 - report.loss), report.loss);
  }
  network.bandwidth = Headroom() + report.bandwidth_kbps;
  network.previous_loss = std::exchange(network.last_loss, report.loss);
  network.smoothed_loss = SmoothLoss(network.smoothed_loss, report.loss);
  network.burst_stats = report.bursts;
  network.rate_deviation = report.rate_deviation_percent;
  network.delay_trend = -int64_t{report.delay_trend_ms};
  network.min_delay_trend = std::min(network.min_delay_trend, network.delay_trend);
  // Encoders don't keep low rates exactly, and a queue of ours brings more than twice this on top.
  const bool brings_more = report.bandwidth_kbps > target_send_rate + kVoiceRate / 2;
  useless_cuts = HasQueue() && !brings_more ? useless_cuts + is_full : 0;
}

// A delay that lasts is the way's own, or comes from clocks that drift. With a few losses such a line would
// pass for full from then on. A queue of ours is emptied long before it counts as normal.
void SendRateControl::RaiseLeastDelays() {
  network.min_delay_trend = RaisedTo(network.delay_trend, network.min_delay_trend);
  round_trip.RaiseMinimum();
}

BandwidthDecision SendRateControl::Decide(int32_t pixels, bool with_low_stream, int64_t now_ms) {
  const bool tovu_app = get(profile::kTovuApp);
  const int64_t low_stream_share = with_low_stream ? kLowStreamShare : 0;
  // A jump shows before the report that tells whose queue it is.
  if (!round_trip.IsSpike()) FollowOthers();
  is_full = IsFull();
  if (std::exchange(first_check, false) && !is_full) {
    StartEstimate();
  } else {
    FollowDelay();
    BoundByReport(tovu_app);
  }
  ApplyCap(pixels, low_stream_share, tovu_app);
  if (IsLiveBroadcasting()) ApplyBroadcastFloor(pixels, low_stream_share, now_ms);
  target_send_rate = std::max<int64_t>(UsedPartOf(estimate) - Headroom() - low_stream_share, 0);
  RestoreAndSave();
  return ShareWithParity();
}

// The first report measures little more than a key frame, so it is believed only within bounds, unless that
// has filled the line.
void SendRateControl::StartEstimate() {
  const int64_t lowest = gLocalNetworkType == kNetwork2G ? 80 : 300;
  network.bandwidth = std::clamp<int64_t>(network.bandwidth, lowest, 600);
  estimate = network.bandwidth < 200 ? network.bandwidth : network.bandwidth - 100;
}

bool SendRateControl::HasQueue() const { return DelayExcess() > kQueueMs; }

// The line is full when one of these holds:
// - Confirmations are late, and packets wait on a narrow line, or arrive more slowly than they were sent. The
//   latter shows a line that has just narrowed in the first report. Either alone may be jitter, or a queue on
//   the way back.
// - Losses grow with what is sent, where the queue is too short to show in the delay.
// - A broadcast's losses are very heavy in two reports in a row. What is lost is sent again, so they stay,
//   and no picture comes. One report may be chance: while few pictures are sent it counts a dozen packets.
bool SendRateControl::IsFull() const {
  const bool is_late = round_trip.latest() > round_trip.minimum() + kQueueMs;
  const bool fills = (HasQueue() && estimate < kNarrowEstimate) || network.rate_deviation < -kFillingPercent;
  return (is_late && fills) || (network.last_loss > kOverflowLoss && loss_trend.FollowsRate()) ||
         (std::min(network.last_loss, network.previous_loss) > kOverloadLoss && IsLiveBroadcasting());
}

void SendRateControl::FollowOthers() {
  const int64_t delay = round_trip.latest();
  if (useless_cuts >= kMostUselessCuts || round_trip.StaysLateAfterPauses()) others_delay = delay;
  if (delay < others_delay / 2) others_delay = others_swing = 0;
  if (others_delay == 0) return;
  // TCP's queue rises as far as it falls, and a long way does neither. What comes on top may be a queue of
  // ours, unless it stays when less is sent. Where pictures arrive no later than before, only their
  // confirmations wait.
  others_swing = std::max(others_swing, others_delay - delay);
  const bool may_be_ours = delay > others_delay + others_swing + kQueueMs && DelayExcess() > 0;
  if (may_be_ours) return;
  network.min_delay_trend = network.delay_trend;
  round_trip.Rebase();
}

void SendRateControl::FollowDelay() {
  const int64_t excess_ms = DelayExcess();
  if (round_trip.latest() < round_trip.minimum() + 110) {
    estimate = Increased(estimate, excess_ms);
  } else if (HasLongQueue(round_trip)) {
    estimate = Decreased(estimate, network.bandwidth, excess_ms, kLongQueueDecreases);
  } else if (HasGrowingQueue(round_trip)) {
    estimate = Decreased(estimate, network.bandwidth, excess_ms, kGrowingQueueDecreases);
  }
}

void SendRateControl::BoundByReport(bool tovu_app) {
  estimate = std::max(estimate, network.bandwidth);
  if (network.smoothed_loss > kHeavyLoss && network.bandwidth > 150) {
    estimate = std::min(estimate, 2 * network.bandwidth);
  }
  // What a full line has to give goes to the voice first.
  if (is_full) estimate = std::min(estimate, network.bandwidth - kVoiceRate);
  estimate = std::max(estimate, LeastEstimate(tovu_app));
}

void SendRateControl::ApplyCap(int32_t pixels, int64_t low_stream_share, bool tovu_app) {
  int64_t cap = !tovu_app && pixels < 320 * 240 ? 400 : 600;
  if (pixels > kVgaPixels) cap = 1000;
  if (settings.max_bandwidth_send != 0) cap = settings.max_bandwidth_send;
  estimate = std::min(estimate, EstimateFor(cap + low_stream_share + Headroom()));
}

void SendRateControl::ApplyBroadcastFloor(int32_t pixels, int64_t low_stream_share, int64_t now_ms) {
  const auto row = std::ranges::lower_bound(kBroadcastFloors, pixels, {}, &BroadcastFloor::max_pixels);
  const int64_t floor = EstimateFor(row->rate + Headroom());
  const bool starved = estimate < floor;
  freeze.Update(starved || network.last_loss >= kHeavyLoss, now_ms);
  // A line that can't bear the floor lets the estimate climb back by itself.
  below_floor = starved && (below_floor || is_full);
  const int64_t least = EstimateFor(kLeastBroadcastRate + low_stream_share + Headroom());
  estimate = std::max(estimate, below_floor ? least : floor);
}

void SendRateControl::RestoreAndSave() {
  if (restore_pending && settings.saved_target_send_rate > 0 && settings.saved_bandwidth > 0 && !g_tv_fec) {
    estimate = settings.saved_bandwidth;
    target_send_rate = settings.saved_target_send_rate;
    restore_pending = false;
  }
  settings.saved_target_send_rate = target_send_rate;
  settings.saved_bandwidth = estimate;
}

BandwidthDecision SendRateControl::ShareWithParity() {
  const auto protection =
      std::ranges::lower_bound(kProtections, network.smoothed_loss, {}, &Protection::max_loss);
  int32_t level = settings.fec_cfg_level != 0 ? settings.fec_cfg_level : protection->fec_level;
  // In this mode the encoder chooses the frames that get parity.
  if (settings.fec_mode == 1) level = 0;

  target_bitrate = target_send_rate;
  if (level > 0) {
    const int64_t total_bps = target_send_rate * 1000;
    const int64_t parity_bps = (total_bps + level) / (int64_t{level} + 1);
    if (total_bps - parity_bps >= kMinProtectedVideoBps) {
      target_bitrate = (total_bps - parity_bps) / 1000;
    } else {
      level = 0;
    }
  }
  return {.fec_level = level, .loss_class = protection->loss_class, .loss_percent = LossPercent()};
}

}  // namespace VoctaRTC
