#include "modules/video_coding/media_optimization/media_optimization.h"

#include <algorithm>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC::media_optimization {
namespace {

constexpr int64_t kQmIntervalMs = 10000;

}  // namespace

MediaOptimization::MediaOptimization(int32_t id, Clock& clock)
    : id_(id), clock_(clock), loss_protection_(clock.TimeInMilliseconds()) {}

void MediaOptimization::SetEncodingData(const EncodingData& data) {
  std::scoped_lock hold(lock_);
  const float start_kbps = data.start_bps / 1000.0f;
  max_bps_ = data.max_bps;
  if (data.max_payload_size > 0) max_payload_size_ = data.max_payload_size;

  loss_protection_.UpdateBitRate(start_kbps);
  loss_protection_.UpdateFrameRate(data.frame_rate);
  loss_protection_.UpdateFrameSize(data.width, data.height);
  loss_protection_.UpdateNumLayers(data.temporal_layers);
  frame_dropper_.Reset();
  frame_dropper_.SetRates(start_kbps, data.frame_rate);

  qm_changed_ms_ = clock_.TimeInMilliseconds();
  content_.Reset();
  content_.UpdateFrameRate(data.frame_rate);
  qm_resolution_.Initialize(start_kbps, data.frame_rate, data.width, data.height, data.temporal_layers);
}

void MediaOptimization::Reset() {
  std::scoped_lock hold(lock_);
  incoming_ = {};
  sent_ = {};
  frame_count_ = {};
  frame_dropper_.Reset();
  frame_dropper_.SetRates(0, 0);
  loss_protection_.Reset(clock_.TimeInMilliseconds());
  content_.Reset();
  qm_resolution_.Reset();
  qm_changed_ms_ = 0;
}

uint32_t MediaOptimization::SetTargetRates(uint32_t target_bps, uint8_t fraction_lost, uint32_t rtt_ms) {
  std::scoped_lock hold(lock_);
  const int64_t now_ms = clock_.TimeInMilliseconds();
  if (max_bps_ > 0) target_bps = std::min(target_bps, max_bps_);

  loss_protection_.UpdateBitRate(target_bps / 1000.0f);
  loss_protection_.UpdateRtt(rtt_ms);
  loss_protection_.UpdateResidualPacketLoss(fraction_lost);
  loss_protection_.UpdateFrameRate(sent_.FrameRate(now_ms));
  loss_protection_.UpdateFilteredLossPr(loss_protection_.FilteredLoss(now_ms, kMaxFilter, fraction_lost));

  // Protection is expected to take the share that it took lately.
  const SentBps sent = UpdateProtection();
  const double protection_bps = static_cast<double>(sent.nack) + sent.fec;
  const double overhead_bps = target_bps * protection_bps / std::max(sent.video + protection_bps, 1.0);
  const uint32_t video_bps = target_bps - std::min(static_cast<uint32_t>(overhead_bps + 0.5), target_bps / 2);

  frame_dropper_.SetRates(video_bps / 1000.0f, incoming_.rate());
  if (qm_callback_) UpdateQualityMode(video_bps, sent.video, fraction_lost);
  UpdateMuting(video_bps);
  return video_bps;
}

MediaOptimization::SentBps MediaOptimization::UpdateProtection() {
  VCMProtectionMethod* const method = loss_protection_.SelectedMethod();
  if (!method) return {};
  method->UpdateContentMetrics(content_.ShortTermAvgData());
  loss_protection_.UpdateMethod();
  if (!protection_callback_) return {};

  const FecProtectionParams delta = {.protection_factor = method->RequiredProtectionFactorD(),
                                     .use_uep_protection = method->RequiredUepProtectionD(),
                                     .max_fec_frames = method->MaxFramesFec()};
  const FecProtectionParams key = {.protection_factor = method->RequiredProtectionFactorK(),
                                   .use_uep_protection = method->RequiredUepProtectionK(),
                                   .max_fec_frames = method->MaxFramesFec()};
  SentBps sent;
  protection_callback_->ProtectionRequest(&delta, &key, &sent.video, &sent.nack, &sent.fec);
  return sent;
}

void MediaOptimization::UpdateQualityMode(uint32_t video_bps, uint32_t sent_video_bps,
                                          uint8_t fraction_lost) {
  qm_resolution_.UpdateRates(video_bps / 1000.0f, sent_video_bps / 1000.0f, incoming_.rate(), fraction_lost);
  if (clock_.TimeInMilliseconds() - qm_changed_ms_ >= kQmIntervalMs) SelectQuality();
  content_.ResetShortTermAvgData();
}

void MediaOptimization::SelectQuality() {
  qm_resolution_.ResetQM();
  qm_resolution_.UpdateContent(content_.LongTermAvgData());
  VCMResolutionScale decision;
  if (qm_resolution_.SelectResolution(&decision) < 0) return;
  if (decision.spatial_change || decision.temporal_change) ApplyQuality(decision);

  qm_resolution_.ResetRates();
  qm_changed_ms_ = clock_.TimeInMilliseconds();
  content_.Reset();
}

void MediaOptimization::ApplyQuality(const VCMResolutionScale& decision) {
  if (decision.temporal_change) incoming_.Restart(decision.frame_rate);
  Trace::Add(kTraceDebug, kTraceVideoCoding, id_, "Resolution change from QM select: W = %d, H = %d, FR = %f",
             decision.codec_width, decision.codec_height, decision.frame_rate);
  const auto frame_rate = static_cast<uint32_t>(decision.frame_rate);
  qm_callback_->SetVideoQMSettings(frame_rate, decision.codec_width, decision.codec_height);
  content_.UpdateFrameRate(frame_rate);
  qm_resolution_.UpdateCodecParameters(decision.frame_rate, decision.codec_width, decision.codec_height);
}

void MediaOptimization::UpdateMuting(uint32_t video_bps) {
  if (!auto_muting_) return;
  muted_ = muted_ ? video_bps <= auto_muting_->threshold_bps + auto_muting_->window_bps
                  : video_bps < auto_muting_->threshold_bps;
}

void MediaOptimization::UpdateIncomingFrameRate() {
  std::scoped_lock hold(lock_);
  incoming_.AddFrame(clock_.TimeInMilliseconds());
}

bool MediaOptimization::DropFrame() {
  std::scoped_lock hold(lock_);
  frame_dropper_.Leak(InputFrameRate());
  return muted_ || frame_dropper_.DropFrame();
}

void MediaOptimization::UpdateContentData(const VideoContentMetrics* metrics) {
  std::scoped_lock hold(lock_);
  if (metrics) {
    content_.UpdateContentData(*metrics);
  } else {
    qm_callback_ = nullptr;
    qm_resolution_.Reset();
  }
}

void MediaOptimization::UpdateWithEncodedData(uint32_t bytes, uint32_t timestamp, FrameType type) {
  std::scoped_lock hold(lock_);
  const int64_t now_ms = clock_.TimeInMilliseconds();
  sent_.AddPicture(bytes, timestamp, now_ms);
  if (bytes == 0) return;

  const bool delta_frame = type != kVideoFrameKey && type != kVideoFrameGolden;
  const float packets = static_cast<float>(bytes) / max_payload_size_;
  frame_dropper_.Fill(bytes, delta_frame);
  if (qm_callback_) qm_resolution_.UpdateEncodedSize(bytes, type);
  if (delta_frame) {
    loss_protection_.UpdatePacketsPerFrame(packets, now_ms);
    ++frame_count_.delta_frames;
  } else {
    loss_protection_.UpdatePacketsPerFrameKey(packets, now_ms);
    loss_protection_.UpdateKeyFrameSize(bytes);
    ++frame_count_.key_frames;
  }
}

void MediaOptimization::EnableProtectionMethod(bool enable, VCMProtectionMethodEnum method) {
  std::scoped_lock hold(lock_);
  if (!enable) {
    loss_protection_.RemoveMethod(method);
  } else if (loss_protection_.SetMethod(method)) {
    loss_protection_.UpdateMethod();
  }
}

bool MediaOptimization::IsProtectionMethodEnabled(VCMProtectionMethodEnum method) const {
  std::scoped_lock hold(lock_);
  return loss_protection_.SelectedType() == method;
}

void MediaOptimization::RegisterProtectionCallback(VCMProtectionCallback* callback) {
  std::scoped_lock hold(lock_);
  protection_callback_ = callback;
}

void MediaOptimization::RegisterVideoQMCallback(VCMQMSettingsCallback* callback) {
  std::scoped_lock hold(lock_);
  qm_callback_ = callback;
}

void MediaOptimization::EnableFrameDropper(bool enable) {
  std::scoped_lock hold(lock_);
  frame_dropper_.Enable(enable);
}

void MediaOptimization::EnableAutoMuting(uint32_t threshold_bps, uint32_t window_bps) {
  std::scoped_lock hold(lock_);
  auto_muting_ = AutoMuting{.threshold_bps = threshold_bps, .window_bps = window_bps};
}

void MediaOptimization::DisableAutoMuting() {
  std::scoped_lock hold(lock_);
  auto_muting_.reset();
  muted_ = false;
}

bool MediaOptimization::video_muted() const {
  std::scoped_lock hold(lock_);
  return muted_;
}

uint32_t MediaOptimization::InputFrameRate() {
  std::scoped_lock hold(lock_);
  return static_cast<uint32_t>(incoming_.Update(clock_.TimeInMilliseconds()) + 0.5f);
}

uint32_t MediaOptimization::SentFrameRate() {
  std::scoped_lock hold(lock_);
  return sent_.FrameRate(clock_.TimeInMilliseconds());
}

uint32_t MediaOptimization::SentBitRate() {
  std::scoped_lock hold(lock_);
  return sent_.BitrateBps(clock_.TimeInMilliseconds());
}

VCMFrameCount MediaOptimization::SentFrameCount() const {
  std::scoped_lock hold(lock_);
  return frame_count_;
}

}  // namespace VoctaRTC::media_optimization
