#pragma once

#include <cmath>

namespace VoctaRTC {

// A Kalman filter for the line y = slope * x + offset.
struct LineEstimate {
  double At(double x) const { return slope * x + offset; }

  // `residual` is the measured y less At(x), and `noise` the variance of that measurement.
  void Update(double x, double residual, double noise) {
    const double column[2] = {covariance[0][0] * x + covariance[0][1],
                              covariance[1][0] * x + covariance[1][1]};
    const double row[2] = {x * covariance[0][0] + covariance[1][0], x * covariance[0][1] + covariance[1][1]};
    const double denominator = x * column[0] + column[1] + noise;
    if (std::abs(denominator) < 1e-9) return;

    const double gain[2] = {column[0] / denominator, column[1] / denominator};
    slope += gain[0] * residual;
    offset += gain[1] * residual;
    for (int i = 0; i < 2; ++i) {
      for (int j = 0; j < 2; ++j) covariance[i][j] -= gain[i] * row[j];
    }
  }

  double slope;
  double offset;
  double covariance[2][2];  // of slope and offset
};

}  // namespace VoctaRTC
