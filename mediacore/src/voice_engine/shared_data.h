#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

#include "common_audio/audio_file/g7221c_codec.h"
#include "modules/audio_coding/audio_coding_module.h"
#include "modules/audio_device/audio_device_module.h"
#include "modules/audio_processing/audio_processing.h"
#include "system_wrappers/threads/critical_section_wrapper.h"
#include "system_wrappers/threads/process_thread.h"
#include "voice_engine/mixer/output_mixer.h"
#include "voice_engine/registration.h"
#include "voice_engine/shared/application_hooks.h"
#include "voice_engine/shared/statistics.h"
#include "voice_engine/shared/voice_callbacks.h"

namespace VoctaRTC {

struct ReferenceReleaser {
  void operator()(auto* object) const { object->Release(); }
};

using DeviceReference = std::unique_ptr<AudioDeviceModule, ReferenceReleaser>;

// What a voice engine is built from.
struct VoiceModules {
  static VoiceModules Create(int32_t instance_id);

  std::unique_ptr<AudioProcessing> near_end;
  std::unique_ptr<AudioProcessing> far_end;
  DeviceReference device;
  std::unique_ptr<AudioCodingModule> coding;
  // For the recording of an intro; without it there is none.
  const G7221cCodec* intro_codec = nullptr;
};

// Counts who uses the engine; it ends with the last.
class EngineReferences {
 public:
  virtual int AddRef() = 0;
  virtual int Release() = 0;

 protected:
  ~EngineReferences() = default;
};

// What the engine's interfaces share.
class SharedData {
 public:
  SharedData(int32_t instance_id, VoiceModules modules, EngineReferences& references);
  ~SharedData();

  // Replaces the device module. May only be called while nothing uses it; on failure the old one stays.
  int set_audio_device_layer(AudioDeviceModule::AudioLayer layer);

  // To be called before a recording begins: sets `microphone_changed` when the microphone is another one.
  void NoteMicrophone();

  // Returns false, with the error recorded, before ChEBase::Init. `operation` is its text.
  bool RequireInit(const char* operation);
  // Records the error and returns -1.
  int Fail(VoiceError error, const std::string& message, TraceLevel level = kTraceError);
  // Records the error unless `result` is 0; returns true when it is.
  bool Check(int result, VoiceError error, const std::string& message, TraceLevel level = kTraceError);

  // Does the same, but returns an operation's result: 0 or -1.
  int Answer(int result, VoiceError error, const std::string& message, TraceLevel level = kTraceError) {
    return Check(result, error, message, level) ? 0 : -1;
  }

  [[gnu::format(printf, 3, 4)]] void AddTrace(TraceLevel level, const char* format, ...) const;

  const int32_t instance_id;
  EngineReferences& references;

  CriticalSection api_lock;  // serialises starting, stopping and the change of devices
  Statistics statistics;
  const std::unique_ptr<AudioProcessing> near_end;  // for what is captured
  const std::unique_ptr<AudioProcessing> far_end;   // for what is received
  const std::unique_ptr<ProcessThread> process_thread;
  DeviceReference device;
  const std::unique_ptr<AudioCodingModule> coding;  // for sending; each remote user has one more
  const G7221cCodec* const intro_codec;             // may be null
  OutputMixer mixer;

  Registration<AudioEngineObserver> observer;
  Registration<ChENetEQ> neteq;
  ICMFile* coding_module_file = nullptr;
  AudioDeviceModule::AudioLayer audio_layer = AudioDeviceModule::kPlatformDefaultAudio;
  // With these, starting leaves the device alone: sound comes or goes in another way.
  bool external_recording = false;
  bool external_playout = false;
  std::atomic<bool> microphone_changed = false;  // until the capture path has seen it

 private:
  std::string microphone_;  // the name of the one that was recorded last
};

// The part of each interface that is the same.
template <class Interface>
class EngineInterface : public Interface {
 public:
  explicit EngineInterface(SharedData& shared) : shared_(shared) {}
  int Release() override { return shared_.references.Release(); }

 protected:
  ~EngineInterface() = default;

  SharedData& shared_;
};

}  // namespace VoctaRTC
