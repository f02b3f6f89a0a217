#include "modules/audio_processing/absent_audio_processing.h"

namespace VoctaRTC {

std::unique_ptr<AudioProcessing> AudioProcessing::Create(int32_t id) {
  return std::make_unique<AbsentAudioProcessing>();
}

}  // namespace VoctaRTC
