/*
 * Checks the arguments of a music detector and hands out a constant result. VrtcMd_Init stores the
 * frame length that VrtcMd_Process needs, so processing fails until then. ProcessAudio passes the
 * mono sound on and publishes the result for musicProbability.
 */
#include "modules/audio_processing/detectors/music_detection_impl.h"

struct MdInstance {
  int frame_length = 0;  // until it is initialised
};

int VrtcMd_Create(MdInstance** md) { return md == nullptr ? -1 : VoctaRTC::NewHandle(md); }

int VrtcMd_Free(MdInstance* md) { return md == nullptr ? -1 : VoctaRTC::DeleteHandle(md); }

int VrtcMd_Init(MdInstance* md, int sample_rate_hz) {
  if (md == nullptr || (sample_rate_hz != 16000 && sample_rate_hz != 32000 && sample_rate_hz != 48000))
    return -1;
  md->frame_length = sample_rate_hz / 100;
  return 0;
}

int VrtcMd_Process(MdInstance* md, const int16_t* samples, int count, float* probability) {
  if (md == nullptr || md->frame_length == 0 || samples == nullptr || probability == nullptr) return -1;
  // At 16 kHz a frame is 160 samples, so 320 samples pass and 200 fail. Zero samples pass too.
  if (count < 0 || count % md->frame_length != 0) return -1;
  *probability = 0;
  return 0;
}

namespace VoctaRTC {

int MusicDetectionImpl::ProcessAudio(AudioBuffer& audio) {
  if (!is_enabled()) return 0;
  float probability = 0;
  if (VrtcMd_Process(handle(0), audio.MonoData().data(), audio.samples_per_channel(), &probability) != 0) {
    return kApmFailed;
  }
  probability_ = probability;
  return 0;
}

}  // namespace VoctaRTC
