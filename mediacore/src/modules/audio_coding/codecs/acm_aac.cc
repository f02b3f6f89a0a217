#include "modules/audio_coding/codecs/acm_aac.h"

#include "modules/audio_coding/codecs/acm_codec_database.h"
#include "modules/audio_coding/codecs/audio_profile.h"

namespace VoctaRTC::acm2 {
namespace {

constexpr AacVariant kHighEfficiency = {kAacHighEfficiency, 2 * VoctaRtcFDKAAC_kFrameSamples,
                                        "InternalCreateEncoder: cannot create instance for FDKAAC encoder",
                                        "InternalEncode: error in encode for FDKAAC"};
constexpr AacVariant kLowComplexity = {kAacLowComplexity, VoctaRtcFDKAAC_kFrameSamples,
                                       "InternalCreateEncoder: cannot create instance for FDKAAC_HW encoder",
                                       "InternalEncode: error in encode for HWAAC"};
// What the platform's encoder makes.
constexpr AacVariant kRaw = [] {
  AacVariant variant = kLowComplexity;
  variant.bit_rate = 44000;
  variant.adts = false;
  return variant;
}();

bool IsRaw(int32_t codec_id) { return ACMCodecDB::NetEQDecoders()[codec_id] == kNetEqHwaac; }

// Some devices have an encoder that is of no use.
bool HasPlatformEncoder() {
  const int32_t device = AudioProfile::Current().GetInt("magicId", 0);
  return device != 1002 && device != 1003;
}

}  // namespace

ACMAAC::ACMAAC(int32_t codec_id, const AacVariant& variant)
    : ACMGenericCodec(codec_id),
      variant_(variant),
      waiting_(static_cast<unsigned>(codec_.channels * (variant.frame_samples + codec_.packet_size))),
      aac_frame_(static_cast<size_t>(codec_.channels * variant.frame_samples)) {}

int32_t ACMAAC::BitRate() const {
  return variant_.bit_rate > 0 ? variant_.bit_rate
                               : AudioProfile::Current().GetInt("audioCodecBitrate", 52000);
}

int32_t ACMAAC::InternalCreateEncoder() {
  return VoctaRtcFDKAAC_CreateEncoder(Out(encoder_), BitRate()) < 0 ? Fail(variant_.create_error) : 0;
}

int32_t ACMAAC::InternalInitEncoder(const VrtcACMCodecParams& params) {
  return VoctaRtcFDKAAC_EncoderInit(encoder_.get(), variant_.object_type, codec_.frequency,
                                    static_cast<int16_t>(codec_.channels), variant_.adts);
}

int32_t ACMAAC::InternalEncode(std::span<const int16_t> frame, std::span<uint8_t> payload) {
  const auto needed = static_cast<int>(aac_frame_.size());
  waiting_.Push(frame.data(), static_cast<int>(frame.size()));
  if (!waiting_.dataAvailable(needed)) return 0;
  waiting_.Pop(aac_frame_.data(), needed);
  const int32_t length = EncodeAacFrame(aac_frame_, payload.first(kMaxPayloadBytes));
  return length < 0 ? Fail(variant_.encode_error) : length;
}

int32_t ACMAAC::EncodeAacFrame(std::span<const int16_t> frame, std::span<uint8_t> payload) {
  return VoctaRtcFDKAAC_Encode(encoder_.get(), frame.data(), static_cast<int16_t>(frame.size()),
                               static_cast<int16_t>(payload.size()), payload.data());
}

ACMFDKAAC::ACMFDKAAC(int32_t codec_id) : ACMAAC(codec_id, kHighEfficiency) {}

ACMHWAAC::ACMHWAAC(int32_t codec_id)
    : ACMAAC(codec_id, IsRaw(codec_id) ? kRaw : kLowComplexity),
      platform_encoder_(IsRaw(codec_id) && HasPlatformEncoder() ? ACMHwAACEncoder::Create() : nullptr) {}

int32_t ACMHWAAC::InternalCreateEncoder() {
  if (!platform_encoder_) return ACMAAC::InternalCreateEncoder();
  return platform_encoder_->HwAACCreateEncoder(codec_.frequency, BitRate()) < 0 ? Fail(variant_.create_error)
                                                                                : 0;
}

int32_t ACMHWAAC::InternalInitEncoder(const VrtcACMCodecParams& params) {
  return platform_encoder_ ? platform_encoder_->HwAACInitEncoder() : ACMAAC::InternalInitEncoder(params);
}

void ACMHWAAC::InternalDestructEncoder() {
  if (platform_encoder_) platform_encoder_->HwAACDestructEncoder();
  ACMAAC::InternalDestructEncoder();
}

int32_t ACMHWAAC::EncodeAacFrame(std::span<const int16_t> frame, std::span<uint8_t> payload) {
  return platform_encoder_ ? platform_encoder_->HwAACEncode(frame, payload)
                           : ACMAAC::EncodeAacFrame(frame, payload);
}

}  // namespace VoctaRTC::acm2
