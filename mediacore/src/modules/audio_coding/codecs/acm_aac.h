#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "codecs/aac/aac_interface.h"
#include "codecs/codec_handle.h"
#include "common_audio/audio_file/audio_file_pcm_buffer.h"
#include "modules/audio_coding/codecs/acm_generic_codec.h"
#include "modules/audio_coding/codecs/hw_aac.h"

namespace VoctaRTC::acm2 {

struct AacVariant {
  VoctaRtcFDKAAC_ObjectType object_type;
  int32_t frame_samples;  // of each channel
  const char* create_error;
  const char* encode_error;
  int32_t bit_rate = 0;  // 0: as the device's profile says
  bool adts = true;      // payloads have a header
};

// AAC's frames are a little longer than the packets of the codec table, so samples gather until they fill
// one: about every sixteenth packet gives no payload.
class ACMAAC : public ACMGenericCodec {
 protected:
  void InternalDestructEncoderInst(void* instance) override {
    VoctaRtcFDKAAC_FreeEncoder(static_cast<AacEncInst*>(instance));
  }
  ACMAAC(int32_t codec_id, const AacVariant& variant);

  int32_t InternalCreateEncoder() override;
  int32_t InternalInitEncoder(const VrtcACMCodecParams& params) override;
  void InternalDestructEncoder() override { encoder_.reset(); }
  int32_t InternalEncode(std::span<const int16_t> frame, std::span<uint8_t> payload) final;

  int32_t BitRate() const;
  // Takes one frame of AAC's own length. Returns the payload's length, which may be 0, or -1.
  virtual int32_t EncodeAacFrame(std::span<const int16_t> frame, std::span<uint8_t> payload);

  const AacVariant& variant_;

 private:
  CodecHandle<AacEncInst, VoctaRtcFDKAAC_FreeEncoder> encoder_;
  AudioFilePCMBuffer waiting_;
  std::vector<int16_t> aac_frame_;
};

// High-efficiency AAC: "HEAAC" and "HEAAC_2ch".
class ACMFDKAAC : public ACMAAC {
 public:
  explicit ACMFDKAAC(int32_t codec_id);
};

// Low-complexity AAC: "AACLC", "AACLC_2ch", and "HWAAC", which the platform's own encoder makes.
class ACMHWAAC : public ACMAAC {
 public:
  explicit ACMHWAAC(int32_t codec_id);

 protected:
  int32_t InternalCreateEncoder() override;
  int32_t InternalInitEncoder(const VrtcACMCodecParams& params) override;
  void InternalDestructEncoder() override;
  void InternalDestructEncoderInst(void* instance) override {
    if (!platform_encoder_) ACMAAC::InternalDestructEncoderInst(instance);
  }
  int32_t EncodeAacFrame(std::span<const int16_t> frame, std::span<uint8_t> payload) override;

 private:
  const std::unique_ptr<ACMHwAACEncoder> platform_encoder_;  // null when the library encodes
};

}  // namespace VoctaRTC::acm2
