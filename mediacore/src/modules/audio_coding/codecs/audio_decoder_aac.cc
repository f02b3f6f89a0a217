#include "modules/audio_coding/codecs/audio_decoder_aac.h"

#include <algorithm>

#include "codecs/aac/adts_frame.h"

namespace VoctaRTC {

AudioDecoderAac::AudioDecoderAac(NetEqDecoder kind, size_t channels, int frame_samples, int packet_samples)
    : AudioDecoder(kind, channels),
      packet_(static_cast<int>(channels) * packet_samples),
      frame_(channels * static_cast<size_t>(frame_samples)),
      waiting_(static_cast<unsigned>(2 * frame_.size())) {}

int AudioDecoderAac::Init() {
  waiting_.Reset();
  return StartDecoder();
}

int AudioDecoderAac::StartDecoder() {
  if (VoctaRtcFDKAAC_CreateDecoder(Out(decoder_), true) < 0) return -1;
  return VoctaRtcFDKAAC_DecoderInit(decoder_.get(), static_cast<int16_t>(channels()));
}

int AudioDecoderAac::DecodeAacFrame(std::span<const uint8_t> payload, std::span<int16_t> frame) {
  if (decoder_ == nullptr) return -1;
  int16_t speech_type;
  return VoctaRtcFDKAAC_Decode(decoder_.get(), payload.data(), static_cast<int32_t>(payload.size()),
                               static_cast<int32_t>(frame.size()), frame.data(), &speech_type);
}

int AudioDecoderAac::Decode(std::span<const uint8_t> payload, std::span<int16_t> decoded, SpeechType* type) {
  *type = kSpeechTypeSpeech;
  if (static_cast<int>(decoded.size()) < packet_) return -1;
  const int count = DecodeAacFrame(payload, frame_);
  if (count < 0) return -1;
  // Silence takes the place of what couldn't be decoded.
  std::fill(frame_.begin() + count * static_cast<int>(channels()), frame_.end(), int16_t{0});
  waiting_.Push(frame_.data(), static_cast<int>(frame_.size()));
  waiting_.Pop(decoded.data(), packet_);
  return packet_;
}

bool AudioDecoderAac::ExtraCacheDataAvailable() { return waiting_.dataAvailable(packet_); }

int AudioDecoderAac::GetExtraCacheDataPointer(std::span<int16_t> samples) {
  if (static_cast<int>(samples.size()) < packet_ || !waiting_.dataAvailable(packet_)) return 0;
  waiting_.Pop(samples.data(), packet_);
  return packet_;
}

// The end of the last frame once more, and softer each time: it is short, and the sound breaks there anyway.
void AudioDecoderAac::FillExtraCache() {
  const std::span<int16_t> end = std::span(frame_).subspan(packet_);
  for (int16_t& sample : end) sample /= 2;
  waiting_.Push(end.data(), static_cast<int>(end.size()));
}

AudioDecoderFdkaac::AudioDecoderFdkaac(NetEqDecoder kind)
    : AudioDecoderAac(kind, kind == kNetEqHeaac2ch ? 2 : 1, 2 * VoctaRtcFDKAAC_kFrameSamples, 1920) {}

AudioDecoderHwaac::AudioDecoderHwaac(NetEqDecoder kind)
    : AudioDecoderAac(kind, kind == kNetEqAaclc2ch ? 2 : 1, VoctaRtcFDKAAC_kFrameSamples, 960),
      platform_decoder_(channels() == 1 ? ACMHwAACDecoder::Create() : nullptr) {
  if (platform_decoder_) platform_decoder_->HwAACCreateDecoder(CodecSampleRateHz(kind));
}

int AudioDecoderHwaac::StartDecoder() {
  return platform_decoder_ ? platform_decoder_->HwAACDecoderInit() : AudioDecoderAac::StartDecoder();
}

int AudioDecoderHwaac::DecodeAacFrame(std::span<const uint8_t> payload, std::span<int16_t> frame) {
  const bool has_header = AdtsFrame::HasHeader(payload);
  if (platform_decoder_ && has_header) {
    platform_decoder_.reset();
    StartDecoder();
  }
  if (platform_decoder_) return platform_decoder_->HwAACDecode(payload, frame);
  if (has_header) return AudioDecoderAac::DecodeAacFrame(payload, frame);
  const AdtsFrame with_header(payload, CodecSampleRateHz(codec_type()), channels());
  return AudioDecoderAac::DecodeAacFrame(with_header.bytes(), frame);
}

}  // namespace VoctaRTC
