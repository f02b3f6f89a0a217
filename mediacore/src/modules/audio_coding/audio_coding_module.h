#pragma once

#include <cstdint>

#include "modules/audio_coding/codec_inst.h"

namespace VoctaRTC {

// The one way from captured sound to payloads, and from received payloads to sound.
class AudioCodingModule {
 public:
  // The codecs that can be sent and received, by index or by what distinguishes them. A frequency or rate of
  // -1 matches any; the first match counts.
  static int32_t NumberOfCodecs();
  // Returns 0, or -1 when there is no such codec.
  static int32_t Codec(int32_t index, CodecInst* codec);
  static int32_t Codec(const char* name, CodecInst* codec, int32_t frequency, int32_t channels, int32_t rate);
  // Returns the codec's index or -1.
  static int32_t Codec(const char* name, int32_t frequency, int32_t channels, int32_t rate);
  static bool IsCodecValid(const CodecInst& codec);
};

}  // namespace VoctaRTC
