#include "common/chat_engine_exports.h"

#include <atomic>
#include <mutex>
#include <type_traits>
#include <vector>

#include "common/errors.h"
#include "common/log.h"
#include "rtc/rtc_engine_event_handler.h"

namespace {

template <class Entry>
using Function = std::remove_pointer_t<Entry>;
using Exports = vocta::rtc::ChatEngineExports;

}  // namespace

// These are weak, so that what the media engine doesn't have is null and not an error of the linker.
extern "C" {
[[gnu::weak]] Function<decltype(Exports::getChatEngineVersionEx)> getChatEngineVersionEx;
[[gnu::weak]] Function<decltype(Exports::getChatEngineSourceVersion)> getChatEngineSourceVersion;
[[gnu::weak]] Function<decltype(Exports::createChatEngine)> createChatEngine;
[[gnu::weak]] Function<decltype(Exports::createTraceService)> createTraceService;
[[gnu::weak]] Function<decltype(Exports::findChatEngineProfile)> findChatEngineProfile;
[[gnu::weak]] Function<decltype(Exports::findChatEngineParameter)> findChatEngineParameter;
[[gnu::weak]] Function<decltype(Exports::userManagerPendingView)> userManagerPendingView;
[[gnu::weak]] Function<decltype(Exports::userManagerForgetCall)> userManagerForgetCall;
[[gnu::weak]] Function<decltype(Exports::userManagerClearUserViews)> userManagerClearUserViews;
[[gnu::weak]] Function<decltype(Exports::userManagerBindUserView)> userManagerBindUserView;
[[gnu::weak]] Function<decltype(Exports::registerVideoRenderFactory)> registerVideoRenderFactory;
[[gnu::weak]] Function<decltype(Exports::registerAudioFrameObserver)> registerAudioFrameObserver;
[[gnu::weak]] Function<decltype(Exports::registerVideoFrameObserver)> registerVideoFrameObserver;
}

namespace vocta::rtc {
namespace {

constexpr ChatEngineExports kUnbound = {};
std::atomic<const ChatEngineExports*> g_exports = &kUnbound;

// The log has one callback: the last of these.
std::mutex g_traceCallbacksLock;
[[clang::no_destroy]] std::vector<TraceCallbackAdapter*> g_traceCallbacks;

ChatEngineExports bind() {
  log(kLogInfo, "[che] Loading chat engine");
  const ChatEngineExports exports = {
      .getChatEngineVersionEx = ::getChatEngineVersionEx,
      .getChatEngineSourceVersion = ::getChatEngineSourceVersion,
      .createChatEngine = ::createChatEngine,
      .createTraceService = ::createTraceService,
      .findChatEngineProfile = ::findChatEngineProfile,
      .findChatEngineParameter = ::findChatEngineParameter,
      .userManagerPendingView = ::userManagerPendingView,
      .userManagerForgetCall = ::userManagerForgetCall,
      .userManagerClearUserViews = ::userManagerClearUserViews,
      .userManagerBindUserView = ::userManagerBindUserView,
      .registerVideoRenderFactory = ::registerVideoRenderFactory,
      .registerAudioFrameObserver = ::registerAudioFrameObserver,
      .registerVideoFrameObserver = ::registerVideoFrameObserver,
  };
  if (exports.getChatEngineVersionEx) {
    int build = 0;
    const char* version = exports.getChatEngineVersionEx(&build);
    log(kLogInfo, "[che] Chat engine ver %s build %d loaded", version, build);
  }
  return exports;
}

// Returns the entry's own result, or 0 for an entry that has none.
template <class Result, class... Arguments>
int callEntry(Result (*entry)(Arguments...), Arguments... arguments) {
  if (!entry) return -kErrorNotInitialized;
  if constexpr (std::is_void_v<Result>) {
    entry(arguments...);
    return 0;
  } else {
    return entry(arguments...);
  }
}

}  // namespace

bool bindChatEngineExports() {
  static const ChatEngineExports exports = bind();
  g_exports = &exports;
  return exports.createChatEngine;
}

const ChatEngineExports& chatEngineExports() { return *g_exports; }

const char* getMediaEngineVersion(int* build) {
  const auto entry = chatEngineExports().getChatEngineVersionEx;
  return entry ? entry(build) : "";
}

const char* getMediaEngineSourceVersion() {
  const auto entry = chatEngineExports().getChatEngineSourceVersion;
  return entry ? entry() : "unknown";
}

const char* findChatEngineProfile(const char* deviceModel) {
  const auto entry = chatEngineExports().findChatEngineProfile;
  return entry ? entry(deviceModel) : nullptr;
}

const media::ParameterKey* findChatEngineParameter(const char* key) {
  const auto entry = chatEngineExports().findChatEngineParameter;
  return entry ? entry(key) : nullptr;
}

int registerVideoRenderFactory(media::ExternalRenderFactory* factory) {
  return callEntry(chatEngineExports().registerVideoRenderFactory, factory);
}
int registerAudioFrameObserver(media::IAudioFrameObserver* observer) {
  return callEntry(chatEngineExports().registerAudioFrameObserver, observer);
}
int registerVideoFrameObserver(media::IVideoFrameObserver* observer) {
  return callEntry(chatEngineExports().registerVideoFrameObserver, observer);
}
int userManagerPendingView(void* canvas, void* view, uint32_t uid) {
  return callEntry(chatEngineExports().userManagerPendingView, canvas, view, uid);
}
int userManagerBindUserView(uint32_t uid, void* view, int renderMode, void* canvas) {
  return callEntry(chatEngineExports().userManagerBindUserView, uid, view, renderMode, canvas);
}
int userManagerForgetCall(uint32_t keptUid) {
  return callEntry(chatEngineExports().userManagerForgetCall, keptUid);
}
int clearUserViews(void* canvas) { return callEntry(chatEngineExports().userManagerClearUserViews, canvas); }

void TraceCallbackAdapter::print(int level, const char* text, int length) {
  m_handler.onLogEvent(level, text, length);
}

std::unique_ptr<TraceCallbackAdapter> installTraceCallback(IRtcEngineEventHandler* handler) {
  if (!handler) return nullptr;
  auto adapter = std::make_unique<TraceCallbackAdapter>(*handler);
  std::lock_guard lock(g_traceCallbacksLock);
  if (!setLogCallback(adapter.get())) return nullptr;
  g_traceCallbacks.push_back(adapter.get());
  return adapter;
}

void removeTraceCallback(std::unique_ptr<TraceCallbackAdapter> adapter) {
  if (!adapter) return;
  std::lock_guard lock(g_traceCallbacksLock);
  std::erase(g_traceCallbacks, adapter.get());
  setLogCallback(g_traceCallbacks.empty() ? nullptr : g_traceCallbacks.back());
}

}  // namespace vocta::rtc
