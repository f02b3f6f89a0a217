// Whole signals through the module and its cores, and measures of what comes out.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "modules/audio_processing/audio_processing.h"

namespace VoctaRTC::streams {

using Signal = std::vector<int16_t>;

// A core that is freed at the end of its scope.
template <typename Core>
auto Own(int (*create)(Core**), int (*free)(Core*)) {
  Core* core = nullptr;
  create(&core);
  return std::unique_ptr<Core, int (*)(Core*)>(core, free);
}

// One of the two recordings, over and over, at 16 or 32 kHz.
Signal RecordedSpeech(int talker, int seconds, int rate = 16000);
Signal NoiseAt(double dbfs, size_t length, uint32_t seed = 1);
// A buzz of 125 Hz through a resonance at 500 Hz, at 16 kHz.
Signal Buzz(size_t length);
Signal Delayed(const Signal& signal, size_t samples, double gain = 1);
Signal Sum(Signal first, const Signal& second);

// Both measure the samples from `start` on.
double Dbfs(std::span<const int16_t> signal, size_t start = 0);
inline double GainDb(const Signal& in, const Signal& out, size_t start = 0) {
  return Dbfs(out, start) - Dbfs(in, start);
}

// Lets `process` change the signal piece by piece; it also gets the piece's place.
Signal InPieces(Signal signal, size_t length, const std::function<void(int16_t* piece, size_t at)>& process);

AudioFrame FrameOf(std::span<const int16_t> samples, int rate, int channels = 1);
// Captures one mono signal while the other is played, if there is one, on so many channels. The delay is
// reported as 0, and the microphone follows the proposed level without getting louder. Returns an empty
// signal after an error.
Signal Capture(AudioProcessing& apm, Signal captured, const Signal& played = {}, int played_channels = 1);
// The stages of a call without a device profile.
std::unique_ptr<AudioProcessing> AsInDefaultCall(int rate = 32000);

}  // namespace VoctaRTC::streams
