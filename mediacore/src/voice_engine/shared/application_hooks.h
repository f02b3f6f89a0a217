#pragma once

#include <atomic>
#include <memory>

#include "mediacore/i_audio_frame_observer.h"
#include "mediacore/i_cm_file_observer.h"

// What an application registers for the whole process. Registered objects must outlive every engine that was
// created while they were there.

namespace VoctaRTC {

struct ICMFileReleaser {
  void operator()(ICMFile* file) const { file->Release(); }
};
using ICMFilePtr = std::unique_ptr<ICMFile, ICMFileReleaser>;

inline std::atomic<vocta::media::IAudioFrameObserver*> ExternalAudioFrameObserver = nullptr;
inline std::atomic<ICMFileObserver*> codingModuleFileObserver = nullptr;

}  // namespace VoctaRTC
