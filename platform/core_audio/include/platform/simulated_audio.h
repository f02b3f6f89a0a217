// The audio hardware of a machine that has none, for tests and examples: devices are plugged in and out here,
// and change like real ones.
#pragma once

#include <CoreAudio/CoreAudio.h>

#include <cstdint>
#include <functional>
#include <span>
#include <string>

namespace simulated_audio {

// Both see interleaved samples from -1 to 1 and the host time at which the first one sounds. They run on the
// device's thread.
using Microphone = std::function<void(std::span<float> samples, uint64_t hostTime)>;
using Loudspeaker = std::function<void(std::span<const float> samples, uint64_t hostTime)>;

struct Device {
  std::string name = "Simulated device";
  std::string manufacturer = "Nobody";
  double sampleRate = 48000;
  uint32_t inputChannels = 0;
  uint32_t outputChannels = 0;
  uint32_t latencyFrames = 0;
  bool isDrivenByHand = false;  // moves sound only in `runCycle`
  Microphone microphone = {};
  Loudspeaker loudspeaker = {};
};

// It becomes the default device where there is none yet.
AudioDeviceID plugIn(Device device);
// Another device becomes the default one.
void unplug(AudioDeviceID device);

// Moves one buffer of a device that is driven by hand, on the caller's thread.
void runCycle(AudioDeviceID device);

// Changes a property from the hardware's side, or adds it, and notifies the listeners before it returns.
void change(AudioObjectID object, const AudioObjectPropertyAddress& address,
            std::span<const std::byte> value);
template <typename T>
void change(AudioObjectID object, const AudioObjectPropertyAddress& address, const T& value) {
  change(object, address, std::as_bytes(std::span(&value, 1)));
}
void remove(AudioObjectID object, const AudioObjectPropertyAddress& address);
void changeFormat(AudioDeviceID device, double sampleRate, uint32_t inputChannels, uint32_t outputChannels);

}  // namespace simulated_audio
