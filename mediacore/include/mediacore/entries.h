#pragma once

#include "mediacore/i_chat_engine.h"
#include "mediacore/i_trace_service.h"

namespace vocta::media {
class ExternalRenderFactory;
class IAudioFrameObserver;
class IVideoFrameObserver;
struct ParameterKey;
}  // namespace vocta::media

// The functions by which the SDK reaches the media engine.
extern "C" {

// The profile is a JSON text with the settings of the device, or null. It counts for the whole process. The
// caller ends the engine with `release`.
vocta::media::IChatEngine* createChatEngine(const char* profile);
void destroyChatEngine(vocta::media::IChatEngine* engine);

// Returns the built-in profile for a device, or null if there is none.
const char* findChatEngineProfile(const char* deviceModel);

// Returns the declared key of a "che." parameter that can be set, or null.
const vocta::media::ParameterKey* findChatEngineParameter(const char* key);

const char* getChatEngineVersion();
const char* getChatEngineVersionEx(int* build);
const char* getChatEngineSourceVersion();

// Makes a service without a callback. The caller ends it with `release`.
vocta::media::ITraceService* createTraceService();

// Lets the application hear the sound of every call; null ends that. The observer must outlive the engines.
int registerAudioFrameObserver(vocta::media::IAudioFrameObserver* observer);
// These do the same for the pictures, and for drawing them. mediacore/video_source.h has two more, and
// mediacore/i_cm_file_observer.h one for what is coded.
int registerVideoFrameObserver(vocta::media::IVideoFrameObserver* observer);
int registerVideoRenderFactory(vocta::media::ExternalRenderFactory* factory);

// A view is announced on the application's thread, which keeps it alive, and bound later in the same order;
// null unbinds. The canvas isn't used.
void userManagerPendingView(void* canvas, void* view, unsigned uid);
void userManagerBindUserView(unsigned uid, void* view, int renderMode, void* canvas);
// These let go of views that the calling thread has bound: at the end of a call all but the local one and
// this user's, and at the end of an engine all.
void userManagerForgetCall(unsigned keptUid);
void userManagerClearUserViews(void* canvas);
}
