#include <cstdlib>
#include <fstream>

#include "rtc/rtc_engine.h"

// Built twice: as a plug-in that serves every engine, and as one that refuses them all with LOAD_RESULT. Both
// note their calls in the file that PLUGIN_TEST_LOG names.
namespace {

void note(const char* what) {
  std::ofstream(std::getenv("PLUGIN_TEST_LOG"), std::ios::app) << what << LOAD_RESULT;
}

}  // namespace

extern "C" int loadVoctaRtcEnginePlugin(vocta::rtc::IRtcEngine*) {
  note("+");
  return LOAD_RESULT;
}

extern "C" void unloadVoctaRtcEnginePlugin(vocta::rtc::IRtcEngine*) { note("-"); }
