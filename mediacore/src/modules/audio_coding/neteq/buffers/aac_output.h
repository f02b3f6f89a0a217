#pragma once

#include <cstdint>
#include <span>

#include "common_audio/audio_file/audio_file_pcm_buffer.h"
#include "modules/audio_coding/codecs/audio_decoder.h"

namespace VoctaRTC {

// AAC packets and the frames in them differ in length, so that some packets carry no payload. Decoded sound
// passes through this buffer, which is five packets ahead.
class AacOutput {
 public:
  // Samples of all channels in a packet of the payload type; 0 when it isn't AAC.
  static int PacketSamples(uint8_t payload_type);

  AacOutput(int packet_samples);

  // Decodes into the buffer and writes one packet's worth from it. `decoded` must have room for it.
  void Decode(AudioDecoder& decoder, std::span<const uint8_t> payload, std::span<int16_t> decoded,
              AudioDecoder::SpeechType* type);

 private:
  AudioFilePCMBuffer samples_;
};

}  // namespace VoctaRTC
