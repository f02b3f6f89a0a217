#include "modules/audio_processing/echo_canceller/aec_rdft.h"

#include "common_audio/fourier_plan.h"

namespace {

const VoctaRTC::FourierPlan& Plan() {
  static const VoctaRTC::FourierPlan& plan = VoctaRTC::FourierPlan::OfLength(128);
  return plan;
}

}  // namespace

void aec_rdft_init() { Plan(); }

void aec_rdft_forward_128(float* a) { Plan().Forward(a, a, 1); }

void aec_rdft_inverse_128(float* a) { Plan().Inverse(a, a[0], a[1], 1, 1, a); }
