/*
 * Runs both directions on the shared plan for n with exponent sign +1; `isgn` 0 counts as forward.
 */
#include "common_audio/real_dft.h"

#include "common_audio/fourier_plan.h"

void Vrtc_rdft(size_t n, int isgn, float* a, size_t* ip, float* w) {
  const VoctaRTC::FourierPlan& plan = VoctaRTC::FourierPlan::OfLength(n);
  if (isgn < 0) {
    plan.Inverse(a, a[0], a[1], 1, 1, a);
  } else {
    plan.Forward(a, a, 1);
  }
}
