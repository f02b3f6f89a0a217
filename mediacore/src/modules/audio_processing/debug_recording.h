#pragma once

#include <array>
#include <cstdint>
#include <fstream>
#include <span>
#include <string>

namespace VoctaRTC {

// Three files of raw 16-bit samples: what the module gets from both sides, and what it makes of it.
class DebugRecording {
 public:
  enum Signal { kFarIn, kNearIn, kNearOut };

  // Replaces earlier files in the directory. Returns false, with none open, unless all three can be written.
  bool Start(const std::string& directory);
  void Stop();
  bool is_on() const { return files_[0].is_open(); }

  void Append(Signal signal, std::span<const int16_t> samples);

 private:
  std::array<std::ofstream, 3> files_;
};

}  // namespace VoctaRTC
