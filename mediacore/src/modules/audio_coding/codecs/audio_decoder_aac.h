#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "codecs/aac/aac_interface.h"
#include "codecs/codec_handle.h"
#include "common_audio/audio_file/audio_file_pcm_buffer.h"
#include "common_audio/resampler/push_resampler.h"
#include "modules/audio_coding/codecs/audio_decoder.h"
#include "modules/audio_coding/codecs/hw_aac.h"

namespace VoctaRTC {

// AAC's frames are a little longer than packets. What a frame holds beyond a packet's duration gathers, and
// fills in for the packets that the sender therefore leaves out. Streams from elsewhere name another sample
// rate in their frames' headers, and are converted: then frames may be several packets long.
class AudioDecoderAac : public AudioDecoder {
 public:
  int Decode(std::span<const uint8_t> payload, std::span<int16_t> decoded, SpeechType* type) override;
  int Init() override;
  bool ExtraCacheDataAvailable() override;
  int GetExtraCacheDataPointer(std::span<int16_t> samples) override;
  void FillExtraCache() override;
  int CodingDelayMs() const override;

 protected:
  AudioDecoderAac(NetEqDecoder kind, size_t channels, int frame_samples, int packet_samples);

  // Returns 0 or -1.
  virtual int StartDecoder();
  // Returns the samples of each channel, 0 for a payload that can't be decoded, or -1 without a decoder.
  virtual int DecodeAacFrame(std::span<const uint8_t> payload, std::span<int16_t> frame);

 private:
  void Convert(std::span<const int16_t> samples, int sample_rate);

  CodecHandle<AacDecInst, VoctaRtcFDKAAC_FreeDecoder> decoder_;
  // Both count the samples of all channels.
  const int packet_;
  const int frame_length_;
  std::vector<int16_t> frame_;
  AudioFilePCMBuffer waiting_;
  AudioFilePCMBuffer unconverted_;
  PushResampler resampler_;
  int library_delay_ms_ = 0;  // the encoder's and the decoder's
};

// High-efficiency AAC.
class AudioDecoderFdkaac : public AudioDecoderAac {
 public:
  explicit AudioDecoderFdkaac(NetEqDecoder kind);
};

// Low-complexity AAC. The platform decodes it in mono, until a payload with a header tells that the sender's
// encoder was the library: then the library decodes all that follows.
class AudioDecoderHwaac : public AudioDecoderAac {
 public:
  explicit AudioDecoderHwaac(NetEqDecoder kind);

 protected:
  int StartDecoder() override;
  int DecodeAacFrame(std::span<const uint8_t> payload, std::span<int16_t> frame) override;

 private:
  std::unique_ptr<ACMHwAACDecoder> platform_decoder_;  // null when the library decodes
};

}  // namespace VoctaRTC
