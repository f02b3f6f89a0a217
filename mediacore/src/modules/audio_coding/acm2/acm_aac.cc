#include "modules/audio_coding/acm2/acm_aac.h"

#include <algorithm>

#include "modules/audio_coding/audio_profile.h"

namespace VoctaRTC::acm2 {
namespace {

constexpr AacVariant kHighEfficiency = {kAacHighEfficiency, 2 * VoctaRtcFDKAAC_kFrameSamples,
                                        "InternalCreateEncoder: cannot create instance for FDKAAC encoder",
                                        "InternalEncode: error in encode for FDKAAC"};
constexpr AacVariant kLowComplexity = {kAacLowComplexity, VoctaRtcFDKAAC_kFrameSamples,
                                       "InternalCreateEncoder: cannot create instance for FDKAAC_HW encoder",
                                       "InternalEncode: error in encode for HWAAC"};

}  // namespace

ACMAAC::ACMAAC(int32_t codec_id, const AacVariant& variant)
    : ACMGenericCodec(codec_id),
      variant_(variant),
      waiting_(static_cast<unsigned>(codec_.channels * (variant.frame_samples + codec_.packet_size))),
      aac_frame_(static_cast<size_t>(codec_.channels * variant.frame_samples)) {}

int32_t ACMAAC::BitRate() const { return AudioProfile::Current().GetInt("audioCodecBitrate", 52000); }

int32_t ACMAAC::InternalCreateEncoder() {
  return VoctaRtcFDKAAC_CreateEncoder(Out(encoder_), BitRate()) < 0 ? Fail(variant_.create_error) : 0;
}

int32_t ACMAAC::InternalInitEncoder(const VrtcACMCodecParams& params) {
  return VoctaRtcFDKAAC_EncoderInit(encoder_.get(), variant_.object_type, codec_.frequency,
                                    static_cast<int16_t>(codec_.channels));
}

int32_t ACMAAC::InternalEncode(std::span<const int16_t> frame, std::span<uint8_t> payload) {
  const auto needed = static_cast<int>(aac_frame_.size());
  waiting_.Push(frame.data(), static_cast<int>(frame.size()));
  if (!waiting_.dataAvailable(needed)) return 0;
  waiting_.Pop(aac_frame_.data(), needed);
  const int length = VoctaRtcFDKAAC_Encode(encoder_.get(), aac_frame_.data(), static_cast<int16_t>(needed),
                                           kMaxPayloadBytes, payload.data());
  return length < 0 ? Fail(variant_.encode_error) : length;
}

ACMFDKAAC::ACMFDKAAC(int32_t codec_id) : ACMAAC(codec_id, kHighEfficiency) {}

ACMHWAAC::ACMHWAAC(int32_t codec_id) : ACMAAC(codec_id, kLowComplexity) {}

int32_t ACMHWAAC::BitRate() const { return raw_ ? 44000 : ACMAAC::BitRate(); }

int32_t ACMHWAAC::InternalEncode(std::span<const int16_t> frame, std::span<uint8_t> payload) {
  const int length = ACMAAC::InternalEncode(frame, payload);
  if (!raw_ || length <= VoctaRtcFDKAAC_kHeaderBytes) return length;
  std::shift_left(payload.begin(), payload.begin() + length, VoctaRtcFDKAAC_kHeaderBytes);
  return length - VoctaRtcFDKAAC_kHeaderBytes;
}

}  // namespace VoctaRTC::acm2
