#include "voice_engine/audio_engine_impl.h"

#include <utility>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

// Returns the interface, with a reference for its user.
template <class Interface>
Interface* Take(AudioEngine* engine, Interface AudioEngineImpl::*interface) {
  if (engine == nullptr) return nullptr;
  auto* const impl = static_cast<AudioEngineImpl*>(engine);
  impl->AddRef();
  return &(impl->*interface);
}

}  // namespace

AudioEngineImpl::AudioEngineImpl(int32_t instance_id, VoiceModules modules)
    : shared(instance_id, std::move(modules), *this) {}

int AudioEngineImpl::Release() {
  const int left = --references_;
  if (left > 0) return left;
  Trace::Add(kTraceApiCall, kTraceVoice, -1, "AudioEngineImpl self deleting (audioEngine=0x%p)",
             static_cast<void*>(this));
  delete this;
  return 0;
}

AudioEngine* GetAudioEngine(const Config* config, bool owns_config) {
  const int32_t instance_id = ++gChatEngineInstanceCounter;
  auto* const engine = new AudioEngineImpl(instance_id, VoiceModules::Create(instance_id));
  if (owns_config) engine->own_config.reset(config);
  engine->AddRef();
  return engine;
}

AudioEngine* AudioEngine::Create() { return GetAudioEngine(new Config, true); }
AudioEngine* AudioEngine::Create(const Config& config) { return GetAudioEngine(&config, false); }

bool AudioEngine::Delete(AudioEngine*& engine) {
  if (engine == nullptr) return false;
  const int left = static_cast<AudioEngineImpl*>(std::exchange(engine, nullptr))->Release();
  if (left > 0) {
    Trace::Add(kTraceWarning, kTraceVoice, -1,
               "AudioEngine::Delete did not release the very last reference.  %d references remain.", left);
  }
  return true;
}

int AudioEngine::SetTraceFilter(uint32_t filter) {
  const auto trace = [filter] {
    Trace::Add(kTraceApiCall, kTraceVoice, -1, "SetTraceFilter(filter=0x%x)", filter);
  };
  trace();
  // Nothing passed the old filter when it was 0.
  if (Trace::level_filter_.exchange(filter) == 0) trace();
  return 0;
}

int AudioEngine::SetTraceFile(const char* path, bool add_file_counter) {
  const int result = Trace::SetTraceFile(path, add_file_counter ? 2 : 0, 0);
  Trace::Add(kTraceApiCall, kTraceVoice, -1, "SetTraceFile(fileNameUTF8=%s, addFileCounter=%d)",
             path != nullptr ? path : "", add_file_counter);
  return result;
}

int AudioEngine::SetTraceCallback(TraceCallback* callback) {
  Trace::Add(kTraceApiCall, kTraceVoice, -1, "SetTraceCallback(callback=0x%zx)",
             reinterpret_cast<uintptr_t>(callback));
  return Trace::SetTraceCallback(callback);
}

ChEBase* ChEBase::GetInterface(AudioEngine* engine) { return Take(engine, &AudioEngineImpl::base); }

ChEAudioProcessing* ChEAudioProcessing::GetInterface(AudioEngine* engine) {
  return Take(engine, &AudioEngineImpl::audio_processing);
}

ChECodec* ChECodec::GetInterface(AudioEngine* engine) { return Take(engine, &AudioEngineImpl::codec); }

ChEHardware* ChEHardware::GetInterface(AudioEngine* engine) {
  return Take(engine, &AudioEngineImpl::hardware);
}

ChENetwork* ChENetwork::GetInterface(AudioEngine* engine) { return Take(engine, &AudioEngineImpl::network); }

ChEVolumeControl* ChEVolumeControl::GetInterface(AudioEngine* engine) {
  return Take(engine, &AudioEngineImpl::volume_control);
}

VoEVideoSync* VoEVideoSync::GetInterface(AudioEngine* engine) {
  return Take(engine, &AudioEngineImpl::video_sync);
}

}  // namespace VoctaRTC
