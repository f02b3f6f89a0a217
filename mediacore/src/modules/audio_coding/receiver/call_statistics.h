#pragma once

#include "common_audio/audio_frame.h"
#include "modules/audio_coding/audio_coding_module.h"

namespace VoctaRTC::acm2 {

class CallStatistics {
 public:
  void DecodedByNetEq(AudioFrame::SpeechType speech_type);
  void DecodedBySilenceGenerator() { ++statistics_.calls_to_silence_generator; }
  const AudioDecodingCallStats& GetDecodingStatistics() const { return statistics_; }

 private:
  AudioDecodingCallStats statistics_;
};

}  // namespace VoctaRTC::acm2
