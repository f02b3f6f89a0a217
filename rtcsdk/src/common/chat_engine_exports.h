#pragma once

#include <cstdint>
#include <memory>

#include "mediacore/i_trace_service.h"

namespace vocta::media {
class ExternalRenderFactory;
class IAudioFrameObserver;
class IChatEngine;
class IVideoFrameObserver;
struct ParameterKey;
}  // namespace vocta::media

namespace vocta::rtc {

class IRtcEngineEventHandler;

// The entries of the media engine that this process is linked with; null for those that it lacks. The SDK
// runs without them: whoever needs one answers an error.
struct ChatEngineExports {
  const char* (*getChatEngineVersionEx)(int* build);
  const char* (*getChatEngineSourceVersion)();
  media::IChatEngine* (*createChatEngine)(const char* profile);
  media::ITraceService* (*createTraceService)();
  const char* (*findChatEngineProfile)(const char* deviceModel);
  const media::ParameterKey* (*findChatEngineParameter)(const char* key);
  void (*userManagerPendingView)(void* canvas, void* view, unsigned uid);
  void (*userManagerForgetCall)(unsigned keptUid);
  void (*userManagerClearUserViews)(void* canvas);
  void (*userManagerBindUserView)(unsigned uid, void* view, int renderMode, void* canvas);
  int (*registerVideoRenderFactory)(media::ExternalRenderFactory* factory);
  int (*registerAudioFrameObserver)(media::IAudioFrameObserver* observer);
  int (*registerVideoFrameObserver)(media::IVideoFrameObserver* observer);
};

// Fills the table for the rest of the process, and answers whether there is a media engine. Opening the log
// does it, and so does loading the media engine.
bool bindChatEngineExports();
// The entries are all null until then.
const ChatEngineExports& chatEngineExports();

// Without the entry these return "" and "unknown", and leave `build` alone.
const char* getMediaEngineVersion(int* build);
const char* getMediaEngineSourceVersion();
// Returns the media engine's built-in profile for a device, or null.
const char* findChatEngineProfile(const char* deviceModel);
// Returns the declared key of a "che." parameter that can be set, or null.
const media::ParameterKey* findChatEngineParameter(const char* key);

// Each of these returns -7 without its entry.
int registerVideoRenderFactory(media::ExternalRenderFactory* factory);
int registerAudioFrameObserver(media::IAudioFrameObserver* observer);
int registerVideoFrameObserver(media::IVideoFrameObserver* observer);
int userManagerPendingView(void* canvas, void* view, uint32_t uid);
int userManagerBindUserView(uint32_t uid, void* view, int renderMode, void* canvas);
int userManagerForgetCall(uint32_t keptUid);
int clearUserViews(void* canvas);

// Hands each line of the log to the application's `onLogEvent`, on the log's own thread, until it ends.
class TraceCallbackAdapter final : public media::ITraceCallback {
 public:
  explicit TraceCallbackAdapter(IRtcEngineEventHandler& handler) : m_handler(handler) {}
  void print(int level, const char* text, int length) override;

 private:
  IRtcEngineEventHandler& m_handler;
};

// Returns null without a handler, or while the log isn't open.
std::unique_ptr<TraceCallbackAdapter> installTraceCallback(IRtcEngineEventHandler* handler);
void removeTraceCallback(std::unique_ptr<TraceCallbackAdapter> adapter);

}  // namespace vocta::rtc
