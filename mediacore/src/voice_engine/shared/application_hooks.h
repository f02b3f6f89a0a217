#pragma once

#include <atomic>
#include <memory>

#include "mediacore/i_audio_frame_observer.h"
#include "mediacore/i_cm_file_observer.h"
#include "system_wrappers/threads/application_hook.h"

// What an application registers for the whole process.

namespace VoctaRTC {

struct ICMFileReleaser {
  void operator()(ICMFile* file) const { file->Release(); }
};
using ICMFilePtr = std::unique_ptr<ICMFile, ICMFileReleaser>;

[[clang::no_destroy]] inline ApplicationHook<vocta::media::IAudioFrameObserver> ExternalAudioFrameObserver;
// Must outlive every engine that was created while it was there.
inline std::atomic<ICMFileObserver*> codingModuleFileObserver = nullptr;

}  // namespace VoctaRTC
