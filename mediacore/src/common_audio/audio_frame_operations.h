#pragma once

#include <cstdint>

namespace VoctaRTC {

class AudioFrame;

// Changes to 10 ms of audio, in place. Results are 0, or -1 when the frame's channel count doesn't fit.
class AudioFrameOperations {
 public:
  static void MonoToStereo(const int16_t* src, int samples_per_channel, int16_t* dst);
  // Refuses a frame whose stereo form would fill the frame's whole room.
  static int MonoToStereo(AudioFrame* frame);

  // Averages the channels. `dst` may be `src`.
  static void StereoToMono(const int16_t* src, int samples_per_channel, int16_t* dst);
  static int StereoToMono(AudioFrame* frame);
  // Takes the left channel alone. `dst` may be `src`.
  static void StereoToMono2(const int16_t* src, int samples_per_channel, int16_t* dst);

  static void SwapStereoChannels(AudioFrame* frame);
  static void Mute(AudioFrame& frame);

  // Takes stereo alone. A product that leaves 16 bits wraps.
  static int Scale(float left, float right, AudioFrame& frame);
  // Takes any channel count, and saturates.
  static int ScaleWithSat(float scale, AudioFrame& frame);
};

}  // namespace VoctaRTC
