/*
 * Opens, fills and closes the sample files as one set: a failure to open one closes the others, so
 * the first alone can tell whether recording is on.
 */
#include "modules/audio_processing/debug_recording.h"

namespace VoctaRTC {

bool DebugRecording::Start(const std::string& directory) {
  // The order is that of Signal, whose values index files_.
  constexpr const char* kNames[] = {"/far_in.pcm", "/near_in.pcm", "/near_out.pcm"};
  Stop();
  for (size_t i = 0; i < files_.size(); ++i) {
    files_[i].reset(std::fopen((directory + kNames[i]).c_str(), "wbe"));
    if (!files_[i]) {
      Stop();
      return false;
    }
  }
  return true;
}

void DebugRecording::Stop() {
  for (auto& file : files_) file.reset();
}

void DebugRecording::Append(Signal signal, std::span<const int16_t> samples) {
  if (!is_on()) return;
  std::fwrite(samples.data(), sizeof(int16_t), samples.size(), files_[signal].get());
}

}  // namespace VoctaRTC
