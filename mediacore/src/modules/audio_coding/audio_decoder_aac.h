#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "codecs/aac/aac_interface.h"
#include "codecs/codec_handle.h"
#include "common_audio/audio_file/audio_file_pcm_buffer.h"
#include "modules/audio_coding/audio_decoder.h"

namespace VoctaRTC {

// AAC's frames are a little longer than packets. What a frame holds beyond a packet's duration gathers, and
// fills in for the packets that the sender therefore leaves out.
class AudioDecoderAac : public AudioDecoder {
 public:
  int Decode(std::span<const uint8_t> payload, std::span<int16_t> decoded, SpeechType* type) override;
  int Init() override;
  bool ExtraCacheDataAvailable() override;
  int GetExtraCacheDataPointer(std::span<int16_t> samples) override;

 protected:
  AudioDecoderAac(NetEqDecoder kind, size_t channels, int frame_samples, int packet_samples);

 private:
  CodecHandle<AacDecInst, VoctaRtcFDKAAC_FreeDecoder> decoder_;
  const int packet_;  // samples of all channels
  std::vector<int16_t> frame_;
  AudioFilePCMBuffer waiting_;
};

// High-efficiency AAC.
class AudioDecoderFdkaac : public AudioDecoderAac {
 public:
  explicit AudioDecoderFdkaac(NetEqDecoder kind);
};

// Low-complexity AAC, whose payloads may lack their header.
class AudioDecoderHwaac : public AudioDecoderAac {
 public:
  explicit AudioDecoderHwaac(NetEqDecoder kind);
  int Decode(std::span<const uint8_t> payload, std::span<int16_t> decoded, SpeechType* type) override;
};

}  // namespace VoctaRTC
