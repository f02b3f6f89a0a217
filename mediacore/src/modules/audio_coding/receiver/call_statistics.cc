#include "modules/audio_coding/receiver/call_statistics.h"

namespace VoctaRTC::acm2 {

void CallStatistics::DecodedByNetEq(AudioFrame::SpeechType speech_type) {
  ++statistics_.calls_to_neteq;
  switch (speech_type) {
    case AudioFrame::kNormalSpeech:
      ++statistics_.decoded_normal;
      break;
    case AudioFrame::kConcealment:
      ++statistics_.decoded_plc;
      break;
    case AudioFrame::kComfortNoise:
      ++statistics_.decoded_cng;
      break;
    case AudioFrame::kConcealmentIntoComfortNoise:
      ++statistics_.decoded_plc_cng;
      break;
    case AudioFrame::kUndefined:
      break;
  }
}

}  // namespace VoctaRTC::acm2
