#include "common_audio/audio_file/pcm_source.h"

namespace VoctaRTC {

std::unique_ptr<PcmSource> PcmSource::Open(const char* path) {
  std::unique_ptr<PcmSource> source = OpenWav(path);
  return source != nullptr ? std::move(source) : OpenWithDecoder(path);
}

}  // namespace VoctaRTC
