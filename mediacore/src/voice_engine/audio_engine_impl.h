#pragma once

#include <atomic>

#include "system_wrappers/config.h"
#include "voice_engine/audio_engine.h"
#include "voice_engine/interfaces/che_audio_processing_impl.h"
#include "voice_engine/interfaces/che_base_impl.h"
#include "voice_engine/interfaces/che_codec_impl.h"
#include "voice_engine/interfaces/che_hardware_impl.h"
#include "voice_engine/interfaces/che_network_impl.h"
#include "voice_engine/interfaces/che_volume_control_impl.h"
#include "voice_engine/interfaces/voe_video_sync_impl.h"
#include "voice_engine/shared_data.h"

namespace VoctaRTC {

// Engines made so far; each takes the new count as its id.
inline std::atomic<int32_t> gChatEngineInstanceCounter = 0;

// Makes an engine with one reference.
AudioEngine* GetAudioEngine(const Config* config, bool owns_config);

// The engine deletes itself with its last reference. It begins with none.
class AudioEngineImpl final : public AudioEngine, public EngineReferences {
 public:
  AudioEngineImpl(int32_t instance_id, VoiceModules modules);

  int AddRef() override { return ++references_; }
  int Release() override;

  std::unique_ptr<const Config> own_config;  // null when it is the creator's
  SharedData shared;
  ChEBaseImpl base{shared};
  ChEAudioProcessingImpl audio_processing{shared};
  ChECodecImpl codec{shared};
  ChEHardwareImpl hardware{shared};
  ChENetworkImpl network{shared, base};
  ChEVolumeControlImpl volume_control{shared};
  VoEVideoSyncImpl video_sync{shared};

 private:
  ~AudioEngineImpl() = default;

  std::atomic<int> references_ = 0;
};

}  // namespace VoctaRTC
