#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "common_rtp/rtp_records.h"
#include "modules/audio_coding/codecs/neteq_decoder.h"

namespace VoctaRTC {

class DecoderDatabase;

// Plays the last seconds of speech again, as the jitter buffer uses it: it's given every packet, and may
// replace each block of 10 ms that is about to be played.
class IRecap {
 public:
  virtual ~IRecap() = default;

  virtual void SetSampleRateAndChannels(int sample_rate_hz, int channels) = 0;
  virtual void RegisterPayloadType(NetEqDecoder codec, uint8_t payload_type) = 0;
  virtual void RemovePayloadType(uint8_t payload_type) = 0;
  virtual void SetDecoderFrameLength(int samples) = 0;
  virtual void SetNetEqPlayTimeStamp(uint32_t timestamp) = 0;

  // The header has the jitter buffer's own timestamp.
  virtual int InsertPacket(const RTPHeader& header, std::span<const uint8_t> payload,
                           uint32_t receive_timestamp) = 0;
  // Writes a block only while a replay is in progress. Returns 0 or -1.
  virtual int GetAudio(std::span<int16_t> output, int* samples_per_channel, int* num_channels) = 0;

  virtual int StartRecap() = 0;
  virtual int StopRecap(bool flush) = 0;
  virtual int FullRecapArray(uint8_t* available) = 0;
};

// The decoders are those of the jitter buffer, whose payload types are to be taken over.
using RecapFactory = std::function<std::unique_ptr<IRecap>(
    int sample_rate_hz, int packet_capacity, int length_seconds, const DecoderDatabase& decoders)>;

}  // namespace VoctaRTC
