#include "modules/audio_processing/debug_recording.h"

namespace VoctaRTC {

bool DebugRecording::Start(const std::string& directory) {
  constexpr const char* kNames[] = {"/far_in.pcm", "/near_in.pcm", "/near_out.pcm"};
  Stop();
  for (size_t i = 0; i < files_.size(); ++i) {
    files_[i].open(directory + kNames[i], std::ios::binary);
    if (!files_[i].is_open()) {
      Stop();
      return false;
    }
  }
  return true;
}

void DebugRecording::Stop() {
  for (std::ofstream& file : files_) file.close();
}

void DebugRecording::Append(Signal signal, std::span<const int16_t> samples) {
  if (!is_on()) return;
  files_[signal].write(reinterpret_cast<const char*>(samples.data()),
                       static_cast<std::streamsize>(samples.size_bytes()));
}

}  // namespace VoctaRTC
