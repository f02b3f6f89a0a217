#pragma once

#include "mediacore/i_chat_engine.h"
#include "mediacore/i_trace_service.h"

// The functions by which the SDK reaches the media engine.
extern "C" {

// The profile is a JSON text with the settings of the device, or null. The caller ends the engine with
// `release`.
vocta::media::IChatEngine* createChatEngine(const char* profile);
void destroyChatEngine(vocta::media::IChatEngine* engine);

// The built-in profile for a device, or null.
const char* findChatEngineProfile(const char* deviceModel);

const char* getChatEngineVersion();
const char* getChatEngineVersionEx(int* build);
const char* getChatEngineSourceVersion();

// A new service, without a callback. The caller ends it with `release`.
vocta::media::ITraceService* createTraceService();
}
