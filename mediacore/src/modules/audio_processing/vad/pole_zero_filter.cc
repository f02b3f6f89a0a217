#include "modules/audio_processing/vad/pole_zero_filter.h"

#include <algorithm>

namespace VoctaRTC {

std::unique_ptr<PoleZeroFilter> PoleZeroFilter::Create(const float* numerator, size_t numerator_order,
                                                       const float* denominator, size_t denominator_order) {
  const size_t order = std::max(numerator_order, denominator_order);
  if (order > kMaxOrder || numerator == nullptr || denominator == nullptr || denominator[0] == 0)
    return nullptr;
  std::unique_ptr<PoleZeroFilter> filter(new PoleZeroFilter);
  filter->order_ = order;
  for (size_t i = 0; i <= numerator_order; ++i) filter->numerator_[i] = numerator[i] / denominator[0];
  for (size_t i = 0; i <= denominator_order; ++i) filter->denominator_[i] = denominator[i] / denominator[0];
  return filter;
}

int PoleZeroFilter::Filter(const int16_t* in, size_t length, float* out) {
  constexpr size_t kPiece = 160;
  if (in == nullptr || out == nullptr) return -1;
  for (size_t at = 0; at < length; at += kPiece) {
    const size_t count = std::min(kPiece, length - at);
    float x[kMaxOrder + kPiece];
    float y[kMaxOrder + kPiece];
    std::copy_n(in + at, count, std::ranges::copy(past_input_, x).out);
    std::ranges::copy(past_output_, y);
    for (size_t n = kMaxOrder; n < kMaxOrder + count; ++n) {
      float sum = numerator_[0] * x[n];
      // The newest output comes last: all else can be done while it is awaited.
      for (size_t i = order_; i >= 1; --i) sum = sum + numerator_[i] * x[n - i] - denominator_[i] * y[n - i];
      y[n] = sum;
    }
    std::copy_n(y + kMaxOrder, count, out + at);
    std::copy_n(x + count, kMaxOrder, past_input_.begin());
    std::copy_n(y + count, kMaxOrder, past_output_.begin());
  }
  return 0;
}

}  // namespace VoctaRTC
