#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "common_audio/audio_file/audio_file_pcm_buffer.h"
#include "modules/audio_coding/codecs/audio_decoder.h"
#include "modules/audio_coding/neteq/buffers/packet.h"

namespace VoctaRTC {

// AAC packets and the frames in them differ in length, so that every 16th packet carries no payload. Decoded
// sound passes through this buffer, which is five packets ahead.
class AacOutput {
 public:
  // Returns the samples of all channels in a packet of the payload type; 0 when it isn't AAC.
  static int PacketSamples(uint8_t payload_type);

  static bool IsAac(uint8_t payload_type) { return PacketSamples(payload_type) > 0; }

  AacOutput(int packet_samples);

  // Decodes into the buffer and writes one packet's worth from it. `decoded` must have room for it.
  void Decode(AudioDecoder& decoder, const Packet& packet, std::span<int16_t> decoded,
              AudioDecoder::SpeechType* type);

  // How much later than its packet's timestamp says a frame leaves here, in samples of all channels.
  int delay() const;

 private:
  void SkipPacket(AudioDecoder& decoder);

  const int packet_samples_;
  AudioFilePCMBuffer samples_;
  std::optional<uint32_t> next_timestamp_;
  int packets_since_empty_ = 0;
};

}  // namespace VoctaRTC
