#pragma once

#include <cstdint>
#include <memory>

namespace VoctaRTC {

class Config;
class TraceCallback;

// The voice of a call: captures, processes, encodes and sends, receives, decodes, mixes and plays. It's used
// through seven interfaces, each got with its `GetInterface` and given back with `Release`; the engine lives
// until the last of them and its creator let it go.
//
//   AudioEngine* engine = AudioEngine::Create();
//   InterfacePtr<ChEBase> base(ChEBase::GetInterface(engine));
//   base->Init();
//   ...
//   base.reset();
//   AudioEngine::Delete(engine);
class AudioEngine {
 public:
  static AudioEngine* Create();
  // The configuration stays the caller's, and outlives the engine.
  static AudioEngine* Create(const Config& config);
  // Lets the engine go and clears the caller's pointer. Returns false for null.
  static bool Delete(AudioEngine*& engine);

  // These set up the process's trace. They return 0, or -1 on failure.
  static int SetTraceFilter(uint32_t filter);
  static int SetTraceFile(const char* path, bool add_file_counter);
  static int SetTraceCallback(TraceCallback* callback);

 protected:
  ~AudioEngine() = default;
};

struct InterfaceReleaser {
  void operator()(auto* interface) const { interface->Release(); }
};

template <class Interface>
using InterfacePtr = std::unique_ptr<Interface, InterfaceReleaser>;

}  // namespace VoctaRTC
