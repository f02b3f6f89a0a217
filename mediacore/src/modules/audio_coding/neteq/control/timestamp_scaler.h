#pragma once

#include <cstdint>

#include "modules/audio_coding/codecs/neteq_decoder.h"
#include "modules/audio_coding/neteq/buffers/packet.h"

namespace VoctaRTC {

class DecoderDatabase;

// Converts between RTP timestamps and the jitter buffer's own, which count output samples. Both are the same
// for most codecs.
class TimestampScaler {
 public:
  explicit TimestampScaler(const DecoderDatabase& decoders) : decoders_(decoders) {}

  // The next timestamp starts a new stream.
  void Reset() { first_packet_received_ = false; }

  void ToInternal(Packet& packet);
  void ToInternal(PacketList& packets);
  uint32_t ToInternal(uint32_t external_timestamp, uint8_t payload_type);
  uint32_t ToExternal(uint32_t internal_timestamp) const;

 private:
  // Internal timestamps for each external one.
  struct Factor {
    int32_t numerator;
    int32_t denominator;
    bool operator==(const Factor&) const = default;
  };
  static constexpr Factor kSame = {1, 1};

  Factor FactorOf(NetEqDecoder codec_type) const;

  const DecoderDatabase& decoders_;
  bool first_packet_received_ = false;
  Factor factor_ = kSame;
  uint32_t external_reference_ = 0;
  uint32_t internal_reference_ = 0;
};

}  // namespace VoctaRTC
