#pragma once

#include <string>

// How the SDK finds code at run time: OpenSSL's functions by name, and shared libraries.

extern "C" {
// Answers the address of a named function, or null.
using VoctaSymbolLoader = void* (*)(const char* name);

// Replaces the process's loader, which at first answers from the OpenSSL linked into the SDK. With null, a
// crypto library is loaded instead. To be called before any engine is made. Always 0.
int setVoctaRtcEngineExternalSymbolLoader(VoctaSymbolLoader loader);
}

namespace vocta::rtc {

// Asks the process's loader, or without one the library (which may be null).
void* findSymbol(void* library, const char* name);

// A bare name is first looked for beside the SDK's own file, then on the system's paths. Null when it can't
// be loaded.
void* loadSharedLibrary(const std::string& name);
void closeSharedLibrary(void* library);

// The folder of the SDK's own file; empty when unknown.
std::string defaultPluginDirectory();

}  // namespace vocta::rtc
