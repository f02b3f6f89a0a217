#pragma once

#include <atomic>

#include "voice_engine/audio_engine.h"
#include "voice_engine/che_audio_processing_impl.h"
#include "voice_engine/che_base_impl.h"
#include "voice_engine/che_codec_impl.h"
#include "voice_engine/che_hardware_impl.h"
#include "voice_engine/che_network_impl.h"
#include "voice_engine/che_volume_control_impl.h"
#include "voice_engine/shared_data.h"
#include "voice_engine/voe_video_sync_impl.h"

namespace VoctaRTC {

// Deletes itself with its last reference. It begins with none.
class AudioEngineImpl final : public AudioEngine, public EngineReferences {
 public:
  AudioEngineImpl(int32_t instance_id, VoiceModules modules);

  int AddRef() override { return ++references_; }
  int Release() override;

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
