#include "common_audio/resampler/simple_resampler.h"

#include "common_audio/audio_frame.h"
#include "common_audio/audio_frame_operations.h"
#include "common_audio/resampler/push_resampler.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {

int Simple_Resampler::ProcessResample(const int16_t* src, int src_samples_per_channel, int8_t src_channels,
                                      int src_hz, int16_t* dst, int dst_size, int8_t dst_channels, int dst_hz,
                                      PushResampler& resampler) {
  if (src_hz < 1) {
    Trace::Add(kTraceError, kTraceVoice, 0, "Resample() source sample rate %d < 0", src_hz);
    return -2;
  }
  if (dst_hz < 1) {
    Trace::Add(kTraceError, kTraceVoice, 0, "Resample() destination sample rate %d < 0", dst_hz);
    return -3;
  }

  // The resampling itself runs on as few channels as possible: mixed down before, doubled after.
  const bool mix_down = src_channels == 2 && dst_channels == 1;
  const bool double_up = src_channels == 1 && dst_channels == 2;
  const int channels = double_up ? 1 : dst_channels;
  if (resampler.InitializeIfNeeded(src_hz, dst_hz, channels) != 0) {
    Trace::Add(kTraceError, kTraceVoice, 0, "Resample() unable to resample, src splr %d dst splr %d chans %d",
               src_hz, dst_hz, channels);
    return -4;
  }

  constexpr int kMaxSamples = AudioFrame::kMaxSamples;
  int16_t mono[kMaxSamples];
  int written = -1;
  if (!mix_down) {
    written = resampler.Resample(src, channels * src_samples_per_channel, double_up ? mono : dst,
                                 double_up ? kMaxSamples / 2 : kMaxSamples);
  } else if (src_samples_per_channel <= kMaxSamples) {
    AudioFrameOperations::StereoToMono(src, src_samples_per_channel, mono);
    written = resampler.Resample(mono, src_samples_per_channel, dst, kMaxSamples);
  }
  if (written < 0) {
    Trace::Add(kTraceError, kTraceVoice, 0, "Resample() resampling failed");
    return -5;
  }

  if (!double_up) return written / channels;
  AudioFrameOperations::MonoToStereo(mono, written, dst);
  return 2 * written;
}

}  // namespace VoctaRTC
