/*
 * Merges the back-channel reports of several receivers into single answers for an encoder. Before
 * a picture, the picture reports are taken first: they update the counts of bad pictures that
 * TakeIntraRequest compares with its limit, and store for each receiver the delay spike that lets
 * TakeBandwidth decide anew. Receivers set aside have no say in the combined reports and rates,
 * but resets and settings reach them too.
 */
#include "modules/video_coding/codecs/receiver_feedback.h"

#include <algorithm>
#include <array>

namespace VoctaRTC {
namespace {

constexpr size_t kMaxGoodFramesOfAReport = 32;
// The limits by the stream that the receiver has asked for: the high one, the low one.
constexpr int64_t kSilenceLimitMs[] = {8000, 4000};
constexpr int64_t kUnconnectedSilenceLimitMs = 1000;
constexpr int32_t kWeakestFecLevel = 3;
constexpr int32_t kFecModeIntervals = 1;

// What is left for video when one frame of each interval is sent twice.
float FecRateFactor(int32_t interval_ms) {
  // The shorter the interval, the more is sent twice. The bounds belong to the lower factor: 1000
  // ms gives 0.90 and 200 ms gives 0.78.
  if (interval_ms > 1000) return 0.95f;
  if (interval_ms > 500) return 0.90f;
  return interval_ms > 200 ? 0.87f : 0.78f;
}

}  // namespace

void ReceiverFeedback::Register(uint32_t uid, BcManager* manager) {
  // Without this, emplace would keep the old entry of a known uid, with its old manager and
  // decision. A null manager just removes the receiver.
  DeRegister(uid);
  if (manager) receivers_.emplace(uid, Receiver{manager});
}

int32_t ReceiverFeedback::CheckBcmActiveStatus(int64_t now_ms, bool connected) {
  int32_t reporting = 0;
  for (auto& [uid, receiver] : receivers_) {
    const BcManager& manager = *receiver.manager;
    // The comparison picks the index: stream 0 gets 8000 ms, any other 4000 ms. Silence of exactly
    // the limit still counts as active.
    const int64_t limit_ms =
        connected ? kSilenceLimitMs[manager.GetRequestedStreamType() != 0] : kUnconnectedSilenceLimitMs;
    receiver.active =
        manager.HasReportedPictures() && now_ms - manager.GetLastGoodBadInfoMsgTime() <= limit_ms;
    reporting += receiver.active;
  }
  if (reporting == 0) {
    // With nobody active, the combined answers would rest on no receiver at all. The result stays
    // 0, so the caller can still tell.
    for (auto& [uid, receiver] : receivers_) receiver.active = true;
  }
  return reporting;
}

ReceiverFeedback::PictureReports ReceiverFeedback::TakePictureReports() {
  PictureReports result;
  if (!CopyPendingReports()) return result;

  // Intersects the ranges: a report of 6 frames from 10 and one of 8 from 12 share frames 12 to
  // 15. In 64 bits the end can't wrap near the highest frame number.
  int64_t start = 0;
  int64_t end = INT64_MAX;
  for (const GoodBadInfo& report : reports_) {
    start = std::max<int64_t>(start, report.start_frame_number);
    end = std::min(end, int64_t{report.start_frame_number} + report.count);
  }
  // Returning here leaves the reports pending. With consumes_empty_reports the loop below does
  // nothing, but the reports are still reset.
  if (start >= end && !rules_.consumes_empty_reports) return result;
  result.first_frame = start;

  std::array<uint32_t, kMaxGoodFramesOfAReport> listed;
  for (int64_t frame = start; frame < end; ++frame) {
    ++result.frames;
    const auto decoded = [&](const GoodBadInfo& report) {
      return report.entries[frame - report.start_frame_number] == 1;
    };
    if (std::all_of(reports_.begin(), reports_.end(), decoded)) {
      // The newest always has a place: the round trip is measured with it.
      listed[std::min<size_t>(result.good_frames++, listed.size() - 1)] = frame;
      // One good frame ends the run of bad ones for every receiver, while a bad frame counts only
      // for the active.
      ForEach([](BcManager& manager) { manager.ResetBadPictureCountSend(); });
    } else {
      ForEachActive([](BcManager& manager) { manager.InreaseBadPictureCountSend(); });
    }
  }

  const auto good = std::span(listed).first(std::min<size_t>(result.good_frames, listed.size()));
  if (!good.empty()) MeasureRoundTrip(good, &result);
  ForEach([&](BcManager& manager) {
    // Moves past the last shared frame only, so that what one receiver reported beyond it can wait
    // for the others. The condition keeps -1 from being passed.
    if (end > 0) manager.ResetPositionInGoodBadInfoSend(end - 1);
    manager.ResetGetGoodBadInfSend();
  });
  AppendGoodFrames(good);
  return result;
}

// All or nothing: if one active receiver has no report pending, this returns false and resets none
// of them, so nothing is lost by asking too early. It is also false without receivers.
bool ReceiverFeedback::CopyPendingReports() {
  reports_.clear();
  bool all_pending = true;
  ForEachActive([&](BcManager& manager) {
    all_pending = all_pending && manager.GetGoodBadInfSend();
    if (all_pending) reports_.push_back(manager.GoodBadInfoSend());
  });
  return all_pending && !reports_.empty();
}

void ReceiverFeedback::MeasureRoundTrip(std::span<const uint32_t> good, PictureReports* result) {
  for (auto& [uid, receiver] : receivers_) {
    // Cleared for inactive receivers too, so that an old spike can't make them decide anew later.
    receiver.delay_spike = false;
    if (!receiver.active) continue;
    // Stays negative when there is no measurement, which then doesn't count towards the minimum.
    int32_t delay_ms = -1;
    receiver.manager->UpdateRoundTripDelay(good, &receiver.delay_spike, &delay_ms);
    result->delay_spike |= receiver.delay_spike;
    if (delay_ms >= 0) result->round_trip_ms = std::min(result->round_trip_ms.value_or(delay_ms), delay_ms);
  }
}

bool ReceiverFeedback::AreFar() const {
  bool far = true;
  ForEachActive([&](const BcManager& manager) { far &= manager.IsFar(); });
  return far;
}

bool ReceiverFeedback::HoldsPictureBack() const {
  int32_t active = 0;
  int32_t busy = 0;
  ForEachActive([&](const BcManager& manager) {
    ++active;
    busy += manager.HoldsPictureBack();
  });
  return active == 1 && busy == 1;
}

// New numbers take the place of the latest old ones.
void ReceiverFeedback::AppendGoodFrames(std::span<const uint32_t> good) {
  // Trimming the new numbers first keeps the subtraction below from going under zero. With a
  // capacity of 16, 10 old and 8 new numbers, the first 8 old ones stay and the 8 new follow.
  good = good.last(std::min(good.size(), rules_.good_frame_capacity));
  good_frames_.resize(std::min(good_frames_.size(), rules_.good_frame_capacity - good.size()));
  good_frames_.insert(good_frames_.end(), good.begin(), good.end());
}

bool ReceiverFeedback::ConfirmsConnection(int32_t first_key_frame, int32_t last_key_frame,
                                          int32_t last_frame) const {
  return std::any_of(good_frames_.begin(), good_frames_.end(), [&](int32_t frame) {
    // With a first key frame of 5 and a last frame of 9, any of 5 to 9 will do; an earlier number
    // counts only if it is the last key frame.
    return frame == last_frame || frame == last_key_frame ||
           (first_key_frame != -1 && first_key_frame <= frame && frame < last_frame);
  });
}

int32_t ReceiverFeedback::TakeIntraRequest(double frame_rate) {
  // At 15 pictures a second the 31st bad one triggers this. The count then starts again, so a
  // further request takes as many more.
  if (Largest(&BcManager::GetBadPictureCountSend) > 2 * frame_rate) {
    ForEach([](BcManager& manager) {
      manager.SetIntraRequestSend(kIntraRequestByTimeout);
      manager.ResetBadPictureCountSend();
    });
  }

  int32_t request = kNoIntraRequest;
  ForEach([&](BcManager& manager) {
    const int32_t own = manager.GetIntraRequestSend();
    // A timeout wins whatever the order of the uids; otherwise the highest uid with a request
    // decides.
    if (own > 0 && request != kIntraRequestByTimeout) request = own;
  });
  if (request != kNoIntraRequest)
    ForEach([](BcManager& manager) { manager.SetIntraRequestSend(kNoIntraRequest); });
  return request;
}

std::optional<ReceiverFeedback::Bandwidth> ReceiverFeedback::TakeBandwidth(int32_t pixels, bool delay_spike) {
  bool news = delay_spike;
  bool all_initial = true;
  ForEachActive([&](BcManager& manager) {
    news |= manager.GetBandwidthSendFlag();
    all_initial &= manager.GetInitialBandwidthSendFlag();
  });
  if (!news) return std::nullopt;

  Bandwidth bandwidth = CheckBandwidth(pixels, delay_spike);
  if (fec_mode_ == kFecModeIntervals) bandwidth.video_rate *= fec_rate_factor_;
  // Only now, as CheckBandwidth reads the flags to see who has a new report. The initial flags
  // wait until all active receivers have theirs.
  ForEach([&](BcManager& manager) {
    manager.ResetBandwidthSendFlag();
    if (all_initial) manager.ResetInitialBandwidthSendFlag();
  });
  return bandwidth;
}

// Combines the rate of the best receiver with the protection that the worst needs.
ReceiverFeedback::Bandwidth ReceiverFeedback::CheckBandwidth(int32_t pixels, bool delay_spike) {
  Bandwidth result;
  for (auto& [uid, receiver] : receivers_) {
    if (!receiver.active) continue;
    if (receiver.manager->GetBandwidthSendFlag() || (delay_spike && receiver.delay_spike)) {
      receiver.decision = receiver.manager->check_bandwidth(pixels);
    }
    const BandwidthDecision& own = receiver.decision;
    // Level 0 is no protection, and above it a lower level is stronger: 0 and 3 give 3, 3 and 2
    // give 2. Receivers that didn't decide anew take part with their last decision.
    if (own.fec_level != 0 && (result.fec_level == 0 || own.fec_level < result.fec_level)) {
      result.fec_level = own.fec_level;
    }
    result.loss_class = std::min<int32_t>(result.loss_class, own.loss_class);
    result.loss_percent = std::max(result.loss_percent, own.loss_percent);
  }
  result.send_rate = Largest(&BcManager::GetTargetSendRate);

  // Counts the registered receivers, including those set aside.
  if (receivers_.size() == 1) {
    result.video_rate = Largest(&BcManager::GetTargetBitrate);
  } else {
    // One part in level + 1 goes to parity: a send rate of 600 leaves 400 at level 2 and 450 at
    // level 3. Level 0 stays 0 and leaves the whole rate.
    const int32_t level = result.fec_level = std::min(result.fec_level, kWeakestFecLevel);
    result.video_rate = level > 0 ? result.send_rate * level / (level + 1) : result.send_rate;
  }
  return result;
}

uint32_t ReceiverFeedback::Largest(uint32_t (BcManager::*value)() const) const {
  uint32_t largest = 0;
  ForEachActive([&](BcManager& manager) { largest = std::max(largest, (manager.*value)()); });
  return largest;
}

void ReceiverFeedback::SetFecCfgLevel(int32_t level) {
  BcManager::Instance()->SetFecCfgLevel(level);
  ForEach([&](BcManager& manager) { manager.SetFecCfgLevel(level); });
}

void ReceiverFeedback::SetFecMode(int32_t mode, int32_t interval_ms) {
  BcManager::Instance()->SetFecMode(mode);
  ForEach([&](BcManager& manager) { manager.SetFecMode(mode); });
  fec_mode_ = mode;
  fec_interval_ms_ = interval_ms;
  // Kept up to date in every mode, but TakeBandwidth applies it only in kFecModeIntervals.
  fec_rate_factor_ = FecRateFactor(interval_ms);
}

void ReceiverFeedback::UpdateInfoAfterEncodeAFrame(uint32_t frame_number) {
  BcManager::Instance()->UpdateInfoAfterEncodeAFrame(frame_number);
  ForEach([&](BcManager& manager) { manager.UpdateInfoAfterEncodeAFrame(frame_number); });
}

void ReceiverFeedback::SetMaxBandwidthSend(uint32_t rate) {
  ForEach([&](BcManager& manager) { manager.SetMaxBandwidthSend(rate); });
}

}  // namespace VoctaRTC
