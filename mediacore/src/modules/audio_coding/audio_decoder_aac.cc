/*
 * Turns AAC frames into packets of a fixed length. Each frame is decoded whole into frame_ and
 * queued in waiting_, and one packet is taken from the front of the queue. Once the surplus of
 * several frames adds up to a packet, the caller can fetch it through the two ExtraCacheData
 * methods. Low-complexity payloads that come bare get a header built here, then take the same
 * path.
 */
#include "modules/audio_coding/audio_decoder_aac.h"

#include <algorithm>
#include <array>

namespace VoctaRTC {
namespace {

constexpr size_t kMostRawBytes = 1017;

bool HasHeader(std::span<const uint8_t> payload) {
  return payload.size() >= 2 && payload[0] == 0xFF && payload[1] == 0xF1;
}

// The standard's number for a sample rate.
int RateIndex(int hz) {
  switch (hz) {
    case 48000:
      return 3;
    case 44100:
      return 4;
    case 22050:
      return 7;
    case 16000:
      return 8;
    default:
      return 5;  // 32 kHz
  }
}

// The header of a low-complexity frame in MPEG-2's form.
std::array<uint8_t, VoctaRtcFDKAAC_kHeaderBytes> Header(int hz, size_t channels, size_t payload_bytes) {
  constexpr int kProfile = 1;
  const size_t length = payload_bytes + VoctaRtcFDKAAC_kHeaderBytes;
  const auto byte = [](size_t value) { return static_cast<uint8_t>(value); };
  // The length counts the header too, and its 13 bits are spread over three bytes as 2, 8 and 3. A
  // stereo payload of 300 bytes at 48 kHz makes a length of 307 and the bytes FF F9 4C 80 26 7F
  // FC.
  return {0xFF,
          0xF9,
          byte(kProfile << 6 | RateIndex(hz) << 2 | channels >> 2),
          byte((channels << 6) + (length >> 11)),
          byte(length >> 3),
          byte((length & 7) << 5 | 0x1F),
          0xFC};
}

}  // namespace

// Two frames of room suffice if the caller fetches each extra packet as soon as it is available:
// less than a packet then remains when the next frame is pushed.
AudioDecoderAac::AudioDecoderAac(NetEqDecoder kind, size_t channels, int frame_samples, int packet_samples)
    : AudioDecoder(kind, channels),
      packet_(static_cast<int>(channels) * packet_samples),
      frame_(channels * static_cast<size_t>(frame_samples)),
      waiting_(static_cast<unsigned>(2 * frame_.size())) {
  VoctaRtcFDKAAC_CreateDecoder(Out(decoder_), true);
}

int AudioDecoderAac::Init() {
  waiting_.Reset();
  return decoder_ == nullptr ? -1
                             : VoctaRtcFDKAAC_DecoderInit(decoder_.get(), static_cast<int16_t>(channels()));
}

int AudioDecoderAac::Decode(std::span<const uint8_t> payload, std::span<int16_t> decoded, SpeechType* type) {
  *type = kSpeechTypeSpeech;
  if (decoder_ == nullptr || static_cast<int>(decoded.size()) < packet_) return -1;
  int16_t speech_type;
  const int count =
      VoctaRtcFDKAAC_Decode(decoder_.get(), payload.data(), static_cast<int32_t>(payload.size()),
                            static_cast<int32_t>(frame_.size()), frame_.data(), &speech_type);
  // Silence takes the place of what couldn't be decoded.
  std::fill(frame_.begin() + count * static_cast<int>(channels()), frame_.end(), int16_t{0});
  // The whole frame is queued even if part of it is silence, so the surplus grows at the same
  // pace. With frames of 1024 samples and packets of 960, 64 stay behind each time, and the
  // fifteenth frame completes an extra packet.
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

AudioDecoderFdkaac::AudioDecoderFdkaac(NetEqDecoder kind)
    : AudioDecoderAac(kind, kind == kNetEqHeaac2ch ? 2 : 1, 2 * VoctaRtcFDKAAC_kFrameSamples, 1920) {}

AudioDecoderHwaac::AudioDecoderHwaac(NetEqDecoder kind)
    : AudioDecoderAac(kind, kind == kNetEqAaclc2ch ? 2 : 1, VoctaRtcFDKAAC_kFrameSamples, 960) {}

int AudioDecoderHwaac::Decode(std::span<const uint8_t> payload, std::span<int16_t> decoded,
                              SpeechType* type) {
  if (HasHeader(payload)) return AudioDecoderAac::Decode(payload, decoded, type);
  // A bare payload too long for the buffer below is passed on as an empty one, so the base class
  // still decides what is put out.
  if (payload.size() > kMostRawBytes) return AudioDecoderAac::Decode({}, decoded, type);
  std::array<uint8_t, kMostRawBytes + VoctaRtcFDKAAC_kHeaderBytes> with_header;
  const auto header = Header(CodecSampleRateHz(codec_type()), channels(), payload.size());
  const auto end = std::ranges::copy(payload, std::ranges::copy(header, with_header.begin()).out).out;
  return AudioDecoderAac::Decode({with_header.begin(), end}, decoded, type);
}

}  // namespace VoctaRTC
