/*
 * Builds the dense FIR filter on the sparse one, with coefficients one sample apart and no offset,
 * so that no tap is skipped.
 */
#include "common_audio/fir_filter.h"

#include "common_audio/sparse_fir_filter.h"

namespace VoctaRTC {
namespace {

class FIRFilterC : public FIRFilter {
 public:
  FIRFilterC(const float* coefficients, size_t length) : taps_(coefficients, length, 1, 0) {}

  void Filter(const float* in, size_t length, float* out) override { taps_.Filter(in, length, out); }

 private:
  SparseFIRFilter taps_;
};

}  // namespace

std::unique_ptr<FIRFilter> FIRFilter::Create(const float* coefficients, size_t coefficients_length,
                                             size_t max_input_length) {
  // `max_input_length` is only checked against 0; the filter is built without it, and each Filter
  // call brings its own length.
  if (coefficients == nullptr || coefficients_length == 0 || max_input_length == 0) return nullptr;
  return std::make_unique<FIRFilterC>(coefficients, coefficients_length);
}

}  // namespace VoctaRTC
