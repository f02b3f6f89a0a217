#pragma once

#include <mutex>

#include "common_video/i420_video_frame.h"
#include "mediacore/video_source.h"
#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {

// Holds the application's pre-processor.
class YuvProcessor {
 public:
  // Waits for a call that runs.
  void Register(vocta::media::VideoPreProcessor callback, void* user);
  void Process(I420VideoFrame& frame);

 private:
  CriticalSection lock_;
  vocta::media::VideoPreProcessor callback_ = nullptr;
  void* user_ = nullptr;
};

inline YuvProcessor thePreProcessor;

}  // namespace VoctaRTC
