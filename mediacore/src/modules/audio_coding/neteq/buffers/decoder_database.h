#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>

#include "modules/audio_coding/codecs/audio_decoder.h"
#include "modules/audio_coding/neteq/buffers/packet.h"

namespace VoctaRTC {

// The decoders of a stream by payload type. They are created when first used.
class DecoderDatabase {
 public:
  enum Result : int {
    kOk = 0,
    kInvalidRtpPayloadType = -1,
    kCodecNotSupported = -2,
    kInvalidSampleRate = -3,
    kDecoderExists = -4,
    kDecoderNotFound = -5,
    kInvalidPointer = -6,
  };
  static constexpr uint8_t kNoPayloadType = 255;

  struct DecoderInfo {
    NetEqDecoder codec_type;
    int32_t sample_rate_hz;
    AudioDecoder* external = nullptr;          // the caller's own
    std::unique_ptr<AudioDecoder> owned = {};  // null until first used

    AudioDecoder* decoder() const { return external != nullptr ? external : owned.get(); }
  };

  bool Empty() const { return decoders_.empty(); }
  size_t Size() const { return decoders_.size(); }
  void Reset();

  Result RegisterPayload(uint8_t payload_type, NetEqDecoder codec_type);
  // The decoder is initialised and must outlive its registration.
  Result InsertExternal(uint8_t payload_type, NetEqDecoder codec_type, int32_t sample_rate_hz,
                        AudioDecoder* decoder);
  Result Remove(uint8_t payload_type);

  // Returns null for a type that isn't registered.
  const DecoderInfo* GetDecoderInfo(uint8_t payload_type) const;
  // Returns the lowest payload type registered for the codec, or kNoPayloadType.
  uint8_t GetRtpPayloadType(NetEqDecoder codec_type) const;
  // Returns null for types without a decoder.
  AudioDecoder* GetDecoder(uint8_t payload_type);

  bool IsType(uint8_t payload_type, NetEqDecoder codec_type) const;
  bool IsComfortNoise(uint8_t payload_type) const;
  // Whether the type is one of the system's own speech codecs.
  bool IsOQTA(uint8_t payload_type) const;
  bool IsDtmf(uint8_t payload_type) const { return IsType(payload_type, kNetEqAvt); }
  bool IsRed(uint8_t payload_type) const { return IsType(payload_type, kNetEqRed); }

  // Makes the payload type's decoder the active one, and drops the decoder that was active before.
  Result SetActiveDecoder(uint8_t payload_type, bool* new_decoder);
  Result SetActiveCngDecoder(uint8_t payload_type);
  // Both return null when none is active.
  AudioDecoder* GetActiveDecoder() { return GetDecoder(active_decoder_); }
  AudioDecoder* GetActiveCngDecoder() { return GetDecoder(active_cng_decoder_); }

  // Returns kDecoderNotFound if a packet's payload type isn't registered.
  Result CheckPayloadTypes(const PacketList& packets) const;

 private:
  static Result Check(uint8_t payload_type, NetEqDecoder codec_type);
  Result Insert(uint8_t payload_type, DecoderInfo info);
  Result Activate(uint8_t payload_type, uint8_t* active);

  std::map<uint8_t, DecoderInfo> decoders_;
  uint8_t active_decoder_ = kNoPayloadType;
  uint8_t active_cng_decoder_ = kNoPayloadType;
};

}  // namespace VoctaRTC
