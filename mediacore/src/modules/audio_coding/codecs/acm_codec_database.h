#pragma once

#include <cstdint>
#include <memory>

#include "common_audio/codec_inst.h"
#include "modules/audio_coding/codecs/neteq_decoder.h"

namespace VoctaRTC::acm2 {

class ACMGenericCodec;

// Every audio codec that can be sent and received. A codec's id is its index in the table.
class ACMCodecDB {
 public:
  static constexpr int32_t kNumCodecs = 23;

  enum Error : int32_t {
    kNoSuchCodec = -10,
    kPayloadTypeOutOfRange = -30,
    kPacketSizeNotAllowed = -40,
    kRateNotAllowed = -50,
  };

  struct CodecSettings {
    int32_t packet_size_count = 0;
    int32_t packet_sizes[6] = {};  // samples of each channel
    int32_t basic_block = 0;       // samples that are coded at once; 0: a whole packet
    int32_t max_channels = 0;      // that the encoder accepts
    bool owns_decoder = false;
  };

  // Returns 0, or -1 for an id without a codec.
  static int32_t Codec(int32_t codec_id, CodecInst* codec);
  static const CodecSettings& Settings(int32_t codec_id);

  // Returns the id of a codec whose payload type, packet size and rate are all acceptable, or an Error.
  // Codecs with the same mirror id share one encoder.
  static int32_t CodecNumber(const CodecInst& codec, int32_t* mirror_id);
  // Returns the first codec that matches, or -1. A frequency or rate of -1 matches any.
  static int32_t CodecId(const CodecInst& codec);
  static int32_t CodecId(const char* name, int32_t frequency, int32_t channels, int32_t rate);
  static int32_t ReceiverCodecNumber(const CodecInst& codec, int32_t* mirror_id);

  static bool ValidPayloadType(int32_t payload_type);
  static bool IsRateValid(int32_t codec_id, int32_t rate);
  // Both return -1 for an id without a codec.
  static int32_t CodecFreq(int32_t codec_id);
  static int32_t BasicCodingBlock(int32_t codec_id);
  static int32_t MirrorID(int32_t codec_id);
  static bool OwnsDecoder(int32_t codec_id);
  // Returns an array with one entry for each id.
  static const NetEqDecoder* NetEQDecoders();

  // The bit rates that a family of codecs accepts, also of those that the table doesn't have.
  static bool IsISACRateValid(int32_t rate);
  static bool IsILBCRateValid(int32_t rate, int32_t frame_samples);
  static bool IsAMRRateValid(int32_t rate);
  static bool IsAMRwbRateValid(int32_t rate);
  static bool IsG7291RateValid(int32_t rate);
  static bool IsOpusRateValid(int32_t rate);
  static bool IsSpeexRateValid(int32_t rate);
  static bool IsCeltRateValid(int32_t rate);
  static bool IsHVXCRateValid(int32_t rate);
  static bool IsHEAACRateValid(int32_t rate);

  // Makes the encoder of a codec that CodecNumber accepted. Returns null when there is none.
  static std::unique_ptr<ACMGenericCodec> CreateCodecInstance(const CodecInst& codec);
};

}  // namespace VoctaRTC::acm2
