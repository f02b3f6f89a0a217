#pragma once

#include <string>

// How the SDK finds code at run time: OpenSSL's functions by name, and shared libraries.
namespace vocta::rtc {

// Returns whether a loader finds the functions, so that no crypto library has to be opened.
bool hasSymbolLoader();

// Asks the process's loader, which at first answers from the OpenSSL linked into the SDK; the application may
// replace it (setVoctaRtcEngineExternalSymbolLoader). Without a loader the library is asked, which may be
// null.
void* findSymbol(void* library, const char* name);

// Loads a library. A bare name is first looked for beside the SDK's own file, then on the system's paths.
// Returns null when the library can't be loaded.
void* loadSharedLibrary(const std::string& name);
void closeSharedLibrary(void* library);

// Returns the folder of the SDK's own file, which is empty when unknown.
std::string defaultPluginDirectory();

}  // namespace vocta::rtc
