#include <cstdint>
#include <memory>

#include "system_wrappers/threads/thread_wrapper.h"
#include "system_wrappers/tick_time.h"
#include "video_engine/group_conf_streaming.h"
#include "video_engine/large_group/rendering_algorithm.h"
#include "video_engine/video_trace.h"

namespace vocta::media {
namespace {

using namespace VoctaRTC;

class GroupConfStreamingImpl final : public GroupConfStreaming {
 public:
  explicit GroupConfStreamingImpl(IChatEngine& chatEngine) : m_chatEngine(chatEngine) {}
  ~GroupConfStreamingImpl() override { stopWorkingThread(); }

  void enableLargeGroupCall(bool enable) override;
  void videoEngineWillStart() override;
  void engineStarted() override;
  void willTerminate() override;

 private:
  static constexpr int kPollMs = 200;
  static constexpr int64_t kCycleMs = 4000;

  VideoEngine* videoEngine() { return static_cast<VideoEngine*>(m_chatEngine.getVideoEngine()); }
  void startWorkingThread();
  void stopWorkingThread();
  bool WorkerThreadFun();
  void autoAdjustVideo();
  void processAllUsers(int durationMs);

  IChatEngine& m_chatEngine;
  bool m_isLargeGroup = false;
  std::unique_ptr<ThreadWrapper> m_thread;
  // Used by the thread alone.
  int64_t m_lastCycleMs = 0;
  RenderingAlgorithm m_algorithm;
};

void GroupConfStreamingImpl::enableLargeGroupCall(bool enable) {
  if (m_chatEngine.getAudioEngine() || videoEngine()) return;
  m_isLargeGroup = enable;
  chatEngineTrace(kTraceInfo, "[MYDEBUG] large group call %s", enable ? "true" : "false");
}

void GroupConfStreamingImpl::videoEngineWillStart() {
  if (m_isLargeGroup && videoEngine()) videoEngine()->EnableManyParties(true);
}

void GroupConfStreamingImpl::engineStarted() {
  if (m_isLargeGroup && videoEngine() && !m_thread) startWorkingThread();
}

// A later engine has a baseline of its own.
void GroupConfStreamingImpl::willTerminate() {
  stopWorkingThread();
  m_algorithm = {};
  m_lastCycleMs = 0;
}

void GroupConfStreamingImpl::startWorkingThread() {
  m_thread = ThreadWrapper::CreateThread([this] { return WorkerThreadFun(); }, kLowPriority,
                                         "StreamingModuleThread");
  if (!m_thread->Start()) m_thread.reset();
}

void GroupConfStreamingImpl::stopWorkingThread() {
  if (!m_thread) return;
  chatEngineTrace(kTraceInfo, "[MYDEBUG] Stop streaming module thread ...");
  m_thread.reset();
  chatEngineTrace(kTraceInfo, "[MYDEBUG] Stop thread streaming module done");
}

bool GroupConfStreamingImpl::WorkerThreadFun() {
  SleepMs(kPollMs);
  autoAdjustVideo();
  return true;
}

void GroupConfStreamingImpl::autoAdjustVideo() {
  const int64_t nowMs = TickTime::Milliseconds();
  if (m_lastCycleMs == 0) m_lastCycleMs = nowMs;
  if (nowMs - m_lastCycleMs <= kCycleMs) return;
  processAllUsers(static_cast<int>(nowMs - m_lastCycleMs));
  m_lastCycleMs = nowMs;
}

void GroupConfStreamingImpl::processAllUsers(int durationMs) {
  if (m_algorithm.CollectVideoStatusData(videoEngine(), durationMs) == 0 && m_algorithm.MakeDecision() == 0) {
    m_algorithm.Execution(videoEngine());
  }
}

}  // namespace

std::unique_ptr<GroupConfStreaming> createGroupConfStreaming(IChatEngine& chatEngine) {
  return std::make_unique<GroupConfStreamingImpl>(chatEngine);
}

}  // namespace vocta::media
