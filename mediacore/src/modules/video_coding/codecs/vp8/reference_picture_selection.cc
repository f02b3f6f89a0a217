/*
 * Keeps a reference that the receiver has acknowledged, so that a loss can be repaired without a
 * key frame. Golden and alt-ref frame take turns: EncodeFlags renews one by predicting from the
 * other, and a matching ReceivedRPSI swaps their roles. ReceivedSLI grants a refresh only when
 * more than a round trip has passed since the last. After EncodedKeyFrame, renewal and refresh
 * wait for a new acknowledgement.
 */
#include "modules/video_coding/codecs/vp8/reference_picture_selection.h"

#include <vpx/vp8cx.h>

#include <algorithm>

namespace VoctaRTC {
namespace {

constexpr double kRttConfidence = 1.33;
constexpr double kMinUpdateTicks = 900;
constexpr int32_t kRpsiMask = 0x3FFF;

constexpr int kRenewGolden =
    VP8_EFLAG_NO_REF_LAST | VP8_EFLAG_FORCE_GF | VP8_EFLAG_NO_UPD_ARF | VP8_EFLAG_NO_REF_GF;
constexpr int kRenewAlt =
    VP8_EFLAG_NO_REF_LAST | VP8_EFLAG_FORCE_ARF | VP8_EFLAG_NO_UPD_GF | VP8_EFLAG_NO_REF_ARF;

}  // namespace

void ReferencePictureSelection::ReceivedRPSI(int32_t picture_id) {
  if ((picture_id & kRpsiMask) != (last_ref_picture_id_ & kRpsiMask)) return;
  ref_acknowledged_ = true;
  golden_established_ = golden_is_next_;
  golden_is_next_ = !golden_is_next_;
}

bool ReferencePictureSelection::ReceivedSLI(uint32_t now) {
  if (now - last_refresh_ts_ <= rtt_ticks_) return false;
  last_refresh_ts_ = now;
  return true;
}

int ReferencePictureSelection::EncodeFlags(int32_t picture_id, bool send_refresh, uint32_t now) {
  const int only_established = golden_established_ ? VP8_EFLAG_NO_REF_ARF : VP8_EFLAG_NO_REF_GF;
  const int refresh = send_refresh && ref_acknowledged_ ? VP8_EFLAG_NO_REF_LAST | only_established : 0;
  const double update_interval = std::max(kMinUpdateTicks, kRttConfidence * rtt_ticks_);
  if (!ref_acknowledged_ || now - last_ref_update_ts_ <= update_interval) {
    // Ordinary frames also avoid the reference that isn't established, since the receiver may lack
    // it.
    return refresh | only_established | VP8_EFLAG_NO_UPD_GF | VP8_EFLAG_NO_UPD_ARF;
  }
  last_ref_picture_id_ = picture_id;
  last_ref_update_ts_ = now;
  // Until the new id is acknowledged, golden_is_next_ stays as it is, so a further renewal
  // overwrites the same reference again.
  return refresh | (golden_is_next_ ? kRenewGolden : kRenewAlt);
}

void ReferencePictureSelection::EncodedKeyFrame(int32_t picture_id) {
  last_ref_picture_id_ = picture_id;
  ref_acknowledged_ = false;
}

}  // namespace VoctaRTC
