/*
 * Gathers the names in the engine's codec table in a set, where repeated names count once, without
 * "CN" and "red".
 */
#include "testing/instruments/speech_codecs.h"

#include "modules/audio_coding/codecs/acm_codec_database.h"

std::set<std::string> speechCodecs() {
  using VoctaRTC::acm2::ACMCodecDB;
  std::set<std::string> names;
  for (int id = 0; id < ACMCodecDB::kNumCodecs; ++id) {
    VoctaRTC::CodecInst codec;
    ACMCodecDB::Codec(id, &codec);
    names.insert(codec.name);
  }
  names.erase("CN");
  names.erase("red");
  return names;
}
