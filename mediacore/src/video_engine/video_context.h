#pragma once

#include <atomic>
#include <memory>

#include "mediacore/i_chat_engine.h"
#include "modules/video_coding/video_coding.h"
#include "system_wrappers/cpu_info.h"
#include "video_engine/dummy_video_listener.h"
#include "video_engine/video_status.h"
#include "video_engine/video_trace.h"

namespace vocta::media {

struct CodingModuleDestroyer {
  void operator()(VoctaRTC::VideoCodingModule* module) const { VoctaRTC::VideoCodingModule::Destroy(module); }
};
using CodingModulePtr = std::unique_ptr<VoctaRTC::VideoCodingModule, CodingModuleDestroyer>;

// What all parts of the video engine share: whom they tell, and whether the engine is initialised. Callable
// from any thread.
class VideoContext {
 public:
  explicit VideoContext(IChatEngineObserver* observer) : m_observer(observer) {}

  // The listener may be null.
  IVideoListener* listener() const { return m_listener; }
  void setListener(IVideoListener* listener) { m_listener = listener; }

  void report(VideoStatus status) const {
    if (m_observer) m_observer->onStatus(static_cast<uint32_t>(status));
  }
  // Reports the status and returns `result`, as an operation does.
  int answer(VideoStatus status, int result) const {
    report(status);
    return result;
  }
  void reportError(int code) const {
    if (m_observer) m_observer->onError(code);
  }
  void reportCameraState(const char* deviceId, int state) const {
    constexpr int kVideoCaptureDevice = 3;
    if (m_observer) m_observer->onVideoDeviceStateChange(deviceId, kVideoCaptureDevice, state);
  }

  bool isInitialized() const { return m_isInitialized; }
  void setInitialized(bool initialized) { m_isInitialized = initialized; }
  // Returns false, with a line in the trace, unless the engine is initialised.
  bool requireInit(const char* operation, VoctaRTC::TraceLevel level = kTraceError) const {
    if (!m_isInitialized) videoTrace(level, "%s: VideoEngine haven't init", operation);
    return m_isInitialized;
  }

  int cores() const { return m_cores; }

 private:
  IChatEngineObserver* const m_observer;
  DummyVideoListener m_dummyListener;
  std::atomic<IVideoListener*> m_listener = &m_dummyListener;
  std::atomic<bool> m_isInitialized = false;
  const int m_cores = VoctaRTC::CpuInfo::DetectNumberOfCores();
};

}  // namespace vocta::media
