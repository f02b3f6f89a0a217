#include "video_engine/receive/wrapping_bitrate_estimator.h"

#include <mutex>
#include <utility>

namespace VoctaRTC {

WrappingBitrateEstimator::WrappingBitrateEstimator(RemoteBitrateObserver& observer, Clock& clock,
                                                   uint32_t min_bitrate_bps, RateControlType control_type)
    : observer_(observer), clock_(clock), min_bitrate_bps_(min_bitrate_bps), control_type_(control_type) {
  Replace(RemoteBitrateEstimatorFactory());
}

void WrappingBitrateEstimator::Replace(const RemoteBitrateEstimatorFactory& factory) {
  estimator_ = factory.Create(&observer_, &clock_, control_type_, min_bitrate_bps_);
}

void WrappingBitrateEstimator::ChooseEstimator(const RTPHeader& header) {
  constexpr int kPacketsUntilSwitchBack = 30;
  if (header.extension.absolute_send_time != 0) {
    if (!std::exchange(uses_absolute_send_time_, true))
      Replace(AbsoluteSendTimeRemoteBitrateEstimatorFactory());
    packets_without_ = 0;
  } else if (uses_absolute_send_time_ && ++packets_without_ >= kPacketsUntilSwitchBack) {
    uses_absolute_send_time_ = false;
    Replace(RemoteBitrateEstimatorFactory());
  }
}

void WrappingBitrateEstimator::IncomingPacket(int64_t arrival_time_ms, int32_t payload_size,
                                              const RTPHeader& header) {
  std::scoped_lock hold(lock_);
  ChooseEstimator(header);
  estimator_->IncomingPacket(arrival_time_ms, payload_size, header);
}

void WrappingBitrateEstimator::OnRttUpdate(uint32_t rtt_ms) {
  std::scoped_lock hold(lock_);
  estimator_->OnRttUpdate(rtt_ms);
}

void WrappingBitrateEstimator::RemoveStream(uint32_t ssrc) {
  std::scoped_lock hold(lock_);
  estimator_->RemoveStream(ssrc);
}

bool WrappingBitrateEstimator::LatestEstimate(std::vector<uint32_t>* ssrcs, uint32_t* bitrate_bps) const {
  std::scoped_lock hold(lock_);
  return estimator_->LatestEstimate(ssrcs, bitrate_bps);
}

bool WrappingBitrateEstimator::GetStats(ReceiveBandwidthEstimatorStats* stats) const {
  std::scoped_lock hold(lock_);
  return estimator_->GetStats(stats);
}

int32_t WrappingBitrateEstimator::Process() {
  std::scoped_lock hold(lock_);
  return estimator_->Process();
}

int32_t WrappingBitrateEstimator::TimeUntilNextProcess() {
  std::scoped_lock hold(lock_);
  return estimator_->TimeUntilNextProcess();
}

}  // namespace VoctaRTC
