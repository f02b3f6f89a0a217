#pragma once

#include <algorithm>

namespace VoctaRTC {

// Whether losses grow with what is sent: a running linear regression of the losses on the rate. Those of a
// full line do, since it carries the same, however much comes. A lossy one loses the same share of little and
// of much.
class LossTrend {
 public:
  void Add(double sent_rate, double loss) {
    const double weight = std::max(1.0 / ++reports_, kLeastWeight);
    const double rate_change = sent_rate - rate_;
    const double loss_change = loss - loss_;
    rate_ += weight * rate_change;
    loss_ += weight * loss_change;
    variance_ = (1 - weight) * (variance_ + weight * rate_change * rate_change);
    covariance_ = (1 - weight) * (covariance_ + weight * rate_change * loss_change);
  }

  // A full line's losses grow by (1 - loss) / rate. A third of that is more than chance reaches in many
  // reports.
  bool FollowsRate() const {
    const double least_variance = kSteadyShare * rate_ * kSteadyShare * rate_;
    return reports_ >= kLeastReports &&
           covariance_ * rate_ > 0.35 * (1 - loss_) * (variance_ + least_variance);
  }

 private:
  static constexpr int kLeastReports = 8;
  static constexpr double kLeastWeight = 0.06;  // remembers some 16 reports
  static constexpr double kSteadyShare = 0.1;   // a rate that changes by less tells nothing

  int reports_ = 0;
  double rate_ = 0;
  double loss_ = 0;
  double variance_ = 0;
  double covariance_ = 0;
};

}  // namespace VoctaRTC
