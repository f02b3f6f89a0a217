// Where there are no real devices: a camera, a loudspeaker, and a microphone in which somebody talks. They
// are plugged in before `main`. On macOS this file isn't linked.
#include "platform/simulated_audio.h"
#include "platform/simulated_camera.h"
#include "testing/sounds/sounds.h"

[[gnu::constructor]] static void plugInDevices() {
  constexpr int kRate = 48000;
  const auto talk = [speech = sounds::Speech(kRate, 3), at = size_t{0}](std::span<float> samples,
                                                                        uint64_t) mutable {
    for (float& sample : samples) sample = speech[at++ % speech.size()] / 32768.0f;
  };
  simulated_audio::plugIn({.sampleRate = kRate, .inputChannels = 1, .outputChannels = 2, .microphone = talk});
  simulated_camera::plugIn({.paint = simulated_camera::flat(150, 90, 170), .maxFrameRates = {5}});
}
