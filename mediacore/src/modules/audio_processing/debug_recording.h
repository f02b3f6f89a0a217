#pragma once

#include <array>
#include <cstdint>
#include <cstdio>
#include <memory>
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
  bool is_on() const { return files_[0] != nullptr; }

  void Append(Signal signal, std::span<const int16_t> samples);

 private:
  struct Closer {
    void operator()(std::FILE* file) const { std::fclose(file); }
  };

  std::array<std::unique_ptr<std::FILE, Closer>, 3> files_;
};

}  // namespace VoctaRTC
