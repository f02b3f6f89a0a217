#include "modules/audio_coding/neteq/control/timestamp_scaler.h"

#include "modules/audio_coding/neteq/buffers/decoder_database.h"
#include "system_wrappers/logging/log_message.h"

namespace VoctaRTC {
namespace {

// `from` lies `distance` * numerator / denominator before the result.
uint32_t Advance(uint32_t from, uint32_t distance, int32_t numerator, int32_t denominator) {
  return from + static_cast<uint32_t>(int64_t{static_cast<int32_t>(distance)} * numerator / denominator);
}

}  // namespace

void TimestampScaler::ToInternal(Packet& packet) {
  packet.timestamp = ToInternal(packet.timestamp, packet.payload_type);
}

void TimestampScaler::ToInternal(PacketList& packets) {
  for (Packet& packet : packets) ToInternal(packet);
}

uint32_t TimestampScaler::ToInternal(uint32_t external_timestamp, uint8_t payload_type) {
  const DecoderDatabase::DecoderInfo* info = decoders_.GetDecoderInfo(payload_type);
  if (info == nullptr) return external_timestamp;
  factor_ = FactorOf(info->codec_type);
  if (factor_ == kSame) return external_timestamp;

  if (!first_packet_received_) {
    external_reference_ = external_timestamp;
    internal_reference_ = external_timestamp;
    first_packet_received_ = true;
  }
  internal_reference_ = Advance(internal_reference_, external_timestamp - external_reference_,
                                factor_.numerator, factor_.denominator);
  external_reference_ = external_timestamp;
  VRTC_LOG(kLogVerbose) << "Converting timestamp: " << external_timestamp << " -> " << internal_reference_;
  return internal_reference_;
}

uint32_t TimestampScaler::ToExternal(uint32_t internal_timestamp) const {
  if (!first_packet_received_ || factor_ == kSame) return internal_timestamp;
  return Advance(external_reference_, internal_timestamp - internal_reference_, factor_.denominator,
                 factor_.numerator);
}

TimestampScaler::Factor TimestampScaler::FactorOf(NetEqDecoder codec_type) const {
  switch (codec_type) {
    case kNetEqG722:
    case kNetEqG722_2ch:
      return {2, 1};
    case kNetEqCngSwb48:
      return {2, 3};
    // These come between the packets of a codec and count as it does.
    case kNetEqAvt:
    case kNetEqCngNb:
    case kNetEqCngWb:
    case kNetEqCngSwb32:
      return factor_;
    default:
      return kSame;
  }
}

}  // namespace VoctaRTC
