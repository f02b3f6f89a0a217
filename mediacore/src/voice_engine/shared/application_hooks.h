#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "mediacore/i_audio_frame_observer.h"
#include "modules/audio_coding/audio_coding_module.h"

// What an application registers for the whole process. Registered objects must outlive every engine that was
// created while they were there.

namespace VoctaRTC {

class VCMVideoFileCallback;

// Listens to one coding module: to what it encodes, or to what it plays of one user.
class ICMFile : public ACMAudioFileCallback {
 public:
  virtual void Start() = 0;
  virtual void Stop() = 0;
  virtual void Release() = 0;

  // The video engine asks for files of its own. Only a file with a callback sees the coded pictures.
  virtual VCMVideoFileCallback* VideoCallback() { return nullptr; }
  virtual void StartVideo() {}
  virtual void SetVideoRotation(int degrees) {}
};

struct ICMFileReleaser {
  void operator()(ICMFile* file) const { file->Release(); }
};
using ICMFilePtr = std::unique_ptr<ICMFile, ICMFileReleaser>;

class ICMFileObserver {
 public:
  virtual ~ICMFileObserver() = default;
  // User 0 is the local one. May return null.
  virtual ICMFile* CreateFile(uint32_t uid) = 0;
  // Gets the voice packets in place of the engine, while the profile's "streamRawAudio" is on.
  virtual int ReceivePacket(uint32_t uid, const void* packet, uint16_t length, int payload_type,
                            uint32_t timestamp, uint16_t sequence_number) = 0;
};

inline std::atomic<vocta::media::IAudioFrameObserver*> ExternalAudioFrameObserver = nullptr;
inline std::atomic<ICMFileObserver*> codingModuleFileObserver = nullptr;

}  // namespace VoctaRTC
