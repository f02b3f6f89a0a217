/*
 * Adapts the C interfaces of the single codecs to the hooks of ACMGenericCodec. A frame of
 * samples, interleaved if stereo, goes into InternalEncode, which writes the payload and returns
 * its length in bytes, or a negative number on failure. Apart from plain PCM, the classes pass
 * their encoder handle on unchecked, so the create or init hook must have filled it before the
 * first frame. SILK and OQTA also keep a status of the last encoded frame for their getters.
 */
#include "modules/audio_coding/codecs/acm_codecs.h"

#include <algorithm>

#include "codecs/pcm16b/pcm16b.h"
#include "modules/audio_coding/codecs/acm_codec_database.h"
#include "modules/audio_coding/codecs/audio_profile.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC::acm2 {
namespace {

// Counts the samples of all channels together. The C interfaces take 16 bits, so a frame must stay
// below 32768 samples.
int16_t Count(std::span<const int16_t> samples) { return static_cast<int16_t>(samples.size()); }

}  // namespace

int32_t ACMPCM16B::InternalEncode(std::span<const int16_t> frame, std::span<uint8_t> payload) {
  // Two bytes for each sample: 160 samples make a payload of 320 bytes.
  return VoctaRtcPcm16b_Encode(frame.data(), Count(frame), payload.data());
}

// --- G.722 ------------------------------------------------------------------------------------------

int32_t ACMG722::InternalInitEncoder(const VrtcACMCodecParams& params) {
  // Only as many encoders as there are channels are made, so the second handle stays empty for
  // mono. The array holds two, which is the most that channels may be.
  for (Encoder& encoder : std::span(encoders_).first(params.codec.channels)) {
    // An encoder left from an earlier init is reused, but it is still initialized again below.
    if (encoder == nullptr && VoctaRtcG722_CreateEncoder(Out(encoder)) < 0) return -1;
    VoctaRtcG722_EncoderInit(encoder.get());
  }
  return 0;
}

void ACMG722::InternalDestructEncoder() { encoders_ = {}; }

int32_t ACMG722::Add10MsDataSafe(uint32_t timestamp, std::span<const int16_t> samples) {
  // Samples come at 16 kHz, so halving turns their count into 8 kHz ticks: a block of 160 samples
  // advances the payload's time by 80.
  return ACMGenericCodec::Add10MsDataSafe(timestamp / 2, samples);
}

int32_t ACMG722::InternalEncode(std::span<const int16_t> frame, std::span<uint8_t> payload) {
  // Bounds the stack buffers below: a stereo frame may hold at most 1920 interleaved samples,
  // which is 60 ms at 16 kHz.
  constexpr size_t kMostSamples = 960;  // of each channel
  if (params_.codec.channels == 1) {
    return VoctaRtcG722_Encode(encoders_[0].get(), frame.data(), Count(frame), payload.data());
  }
  int length = 0;
  // G.722 makes one byte of two samples, hence half the size.
  uint8_t codes[2][kMostSamples / 2];
  for (size_t channel = 0; channel < 2; ++channel) {
    int16_t samples[kMostSamples];
    // Takes one channel out of the interleaved frame, since each encoder carries the state of its
    // own channel.
    for (size_t i = 0; i < frame.size() / 2; ++i) samples[i] = frame[2 * i + channel];
    length = VoctaRtcG722_Encode(encoders_[channel].get(), samples, static_cast<int16_t>(frame.size() / 2),
                                 codes[channel]);
  }
  // With left 0xAB and right 0xCD the two bytes become 0xAC and 0xBD: first both high halves, then
  // both low halves, left before right. The cast drops the high half that the shift pushes out of
  // the byte.
  for (int i = 0; i < length; ++i) {
    const uint8_t left = codes[0][i], right = codes[1][i];
    payload[2 * i] = static_cast<uint8_t>((left & 0xF0) | right >> 4);
    payload[2 * i + 1] = static_cast<uint8_t>(left << 4 | (right & 0x0F));
  }
  return 2 * length;
}

// --- Opus -------------------------------------------------------------------------------------------

int32_t ACMOpus::InternalInitEncoder(const VrtcACMCodecParams& params) {
  // Opus has no 32 kHz. Frames at that rate are coded as if they were at 16 kHz and twice as long, and
  // decoders undo it.
  const int32_t sample_rate = params.codec.frequency == 32000 ? 16000 : params.codec.frequency;
  // 640 samples, 20 ms at 32 kHz, thus count as 40 ms at 16 kHz.
  if (VoctaRtcOpus_EncoderCreate(Out(encoder_), sample_rate, params.codec.channels, kOpusVoice) < 0) {
    return Fail("Encoder creation failed for Opus");
  }
  if (VoctaRtcOpus_SetBitRate(encoder_.get(), params.codec.rate) < 0) {
    return Fail("Setting initial bitrate failed for Opus");
  }
  return 0;
}

int32_t ACMOpus::InternalEncode(std::span<const int16_t> frame, std::span<uint8_t> payload) {
  // Opus wants the samples of one channel, so the packet size is passed here; Count(frame) would
  // be double for stereo.
  const int length =
      VoctaRtcOpus_Encode(encoder_.get(), frame.data(), static_cast<int16_t>(params_.codec.packet_size),
                          kMaxPayloadBytes, payload.data());
  return length < 0 ? Fail("InternalEncode: Encode error for Opus") : length;
}

int32_t ACMOpus::SetBitRateSafe(int32_t bit_rate) {
  if (!ACMCodecDB::IsOpusRateValid(bit_rate)) return Fail("SetBitRateSafe: Invalid rate Opus");
  if (VoctaRtcOpus_SetBitRate(encoder_.get(), bit_rate) < 0) return -1;
  // Stored only once the encoder has accepted it, so that EncoderParams reports the rate in use.
  params_.codec.rate = bit_rate;
  return 0;
}

// --- SILK -------------------------------------------------------------------------------------------

int32_t ACMSILK::InternalCreateEncoder() {
  if (VoctaRtcSilk_CreateEncoder(Out(encoder_), codec_.frequency, codec_.rate) < 0) {
    return Fail("InternalCreateEncoder: cannot create instance for SILK encoder");
  }
  return 0;
}

int32_t ACMSILK::InternalEncode(std::span<const int16_t> frame, std::span<uint8_t> payload) {
  int16_t primary_length;
  const int length = VoctaRtcSilk_Encode(encoder_.get(), frame.data(), Count(frame), kMaxPayloadBytes,
                                         &primary_length, payload.data());
  if (length < 0) return Fail("InternalEncode: error in encode for SILK");
  // The bytes of the payload beyond its primary part: 60 bytes with a primary length of 45 leave
  // 15. It never goes below 0, and a failed frame leaves the last value.
  lbr_length_ = std::max(length - primary_length, 0);
  return length;
}

// --- Oqta -------------------------------------------------------------------------------------------

int32_t ACMOQTA::InternalCreateEncoder() {
  // Read only at creation; a changed profile counts from the next encoder on.
  const auto low_power = static_cast<int16_t>(AudioProfile::Current().GetInt("cpuPower", 0) != 0);
  if (VoctaRtcOqta_CreateEncoder(Out(encoder_), static_cast<int16_t>(codec_.frequency), bit_rate_,
                                 low_power) < 0) {
    return Fail("InternalCreateEncoder: cannot create instance for OQTA encoder");
  }
  Trace::Add(kTraceDebugInfo, kTraceAudioCoding, trace_id_, "RYXA encoder is created with bitrate = %d bps",
             bit_rate_);
  return 0;
}

int32_t ACMOQTA::InternalEncode(std::span<const int16_t> frame, std::span<uint8_t> payload) {
  // Runs before every frame, so a change of dtx_on_ or sends_all_ takes effect with the next one.
  VoctaRtcOqta_EncoderInit(encoder_.get(), dtx_on_ && !sends_all_);
  int16_t refresh;
  const int length = VoctaRtcOqta_Encode(encoder_.get(), frame.data(), Count(frame), kMaxPayloadBytes,
                                         payload.data(), &refresh);
  if (length < 0) return Fail("InternalEncode: error in encode for OQTA");
  // A refresh is tested first and so wins over an empty payload. While sends_all_ is set, a
  // refresh is not reported as one.
  dtx_package_status_ = refresh != 0 && !sends_all_ ? kRefresh : length == 0 ? kEmpty : kNormal;
  return length;
}

int32_t ACMOQTA::SetBitRateSafe(int32_t bit_rate) {
  // Both limits are allowed themselves.
  if (bit_rate < 8000 || bit_rate > 40000) return Fail("Unsupported encoding rate for OQTA/RYXA");
  bit_rate_ = bit_rate;
  return 0;
}

int32_t ACMOQTA::EnableDTX() {
  // Needs a created encoder, whereas DisableDTX works at any time.
  if (encoder_ == nullptr) return -1;
  dtx_on_ = true;
  return 0;
}

int32_t ACMOQTA::DisableDTX() {
  dtx_on_ = false;
  return 0;
}

// --- HVXC -------------------------------------------------------------------------------------------

int32_t ACMHVXC::InternalCreateEncoder() {
  if (VoctaRtcHvxc_CreateEncoder(Out(encoder_)) < 0) {
    return Fail("InternalCreateEncoder: cannot create instance for HVXC encoder");
  }
  return 0;
}

int32_t ACMHVXC::InternalInitEncoder(const VrtcACMCodecParams& params) {
  // The rate is given here and not at creation, so InternalCreateEncoder has to come first and a
  // new rate needs only another init.
  return VoctaRtcHvxc_EncoderInit(encoder_.get(), params.codec.rate);
}

int32_t ACMHVXC::InternalEncode(std::span<const int16_t> frame, std::span<uint8_t> payload) {
  const int length =
      VoctaRtcHvxc_Encode(encoder_.get(), frame.data(), Count(frame), kMaxPayloadBytes, payload.data());
  return length < 0 ? Fail("InternalEncode: error in encode for HVXC") : length;
}

}  // namespace VoctaRTC::acm2
