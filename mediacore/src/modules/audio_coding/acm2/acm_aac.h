#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "codecs/aac/aac_interface.h"
#include "codecs/codec_handle.h"
#include "common_audio/audio_file/audio_file_pcm_buffer.h"
#include "modules/audio_coding/acm2/acm_generic_codec.h"

namespace VoctaRTC::acm2 {

struct AacVariant {
  VoctaRtcFDKAAC_ObjectType object_type;
  int32_t frame_samples;  // of each channel
  const char* create_error;
  const char* encode_error;
};

// AAC's frames are a little longer than the packets of the codec table, so samples gather until they fill
// one: about every sixteenth packet gives no payload.
class ACMAAC : public ACMGenericCodec {
 protected:
  ACMAAC(int32_t codec_id, const AacVariant& variant);

  int32_t InternalCreateEncoder() override;
  int32_t InternalInitEncoder(const VrtcACMCodecParams& params) override;
  void InternalDestructEncoder() override { encoder_.reset(); }
  int32_t InternalEncode(std::span<const int16_t> frame, std::span<uint8_t> payload) override;

  virtual int32_t BitRate() const;

 private:
  const AacVariant& variant_;
  CodecHandle<AacEncInst, VoctaRtcFDKAAC_FreeEncoder> encoder_;
  AudioFilePCMBuffer waiting_;
  std::vector<int16_t> aac_frame_;
};

// High-efficiency AAC: "HEAAC" and "HEAAC_2ch".
class ACMFDKAAC : public ACMAAC {
 public:
  explicit ACMFDKAAC(int32_t codec_id);
};

// Low-complexity AAC: "AACLC", "AACLC_2ch", and "HWAAC", whose payloads have no header.
class ACMHWAAC : public ACMAAC {
 public:
  explicit ACMHWAAC(int32_t codec_id);

 protected:
  int32_t InternalEncode(std::span<const int16_t> frame, std::span<uint8_t> payload) override;
  int32_t BitRate() const override;

 private:
  const bool raw_ = std::string_view(codec_.name) == "HWAAC";
};

}  // namespace VoctaRTC::acm2
