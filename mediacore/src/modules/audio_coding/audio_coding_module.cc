#include "modules/audio_coding/audio_coding_module.h"

#include "modules/audio_coding/codecs/acm_codec_database.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {

using acm2::ACMCodecDB;

int32_t AudioCodingModule::NumberOfCodecs() { return ACMCodecDB::kNumCodecs; }

int32_t AudioCodingModule::Codec(int32_t index, CodecInst* codec) { return ACMCodecDB::Codec(index, codec); }

int32_t AudioCodingModule::Codec(const char* name, CodecInst* codec, int32_t frequency, int32_t channels,
                                 int32_t rate) {
  if (ACMCodecDB::Codec(ACMCodecDB::CodecId(name, frequency, channels, rate), codec) != 0) {
    *codec = CodecInst{.channels = codec->channels};
    return -1;
  }
  codec->channels = channels;
  return 0;
}

int32_t AudioCodingModule::Codec(const char* name, int32_t frequency, int32_t channels, int32_t rate) {
  return ACMCodecDB::CodecId(name, frequency, channels, rate);
}

bool AudioCodingModule::IsCodecValid(const CodecInst& codec) {
  int32_t mirror_id;
  if (ACMCodecDB::CodecNumber(codec, &mirror_id) >= 0) return true;
  Trace::Add(kTraceError, kTraceAudioCoding, -1, "Invalid codec setting");
  return false;
}

}  // namespace VoctaRTC
