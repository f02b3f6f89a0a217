#include "common/errors.h"
#include "common/version.h"
#include "main/built_in_services.h"
#include "main/rtc_engine_impl.h"

using namespace vocta::rtc;

IRtcEngine* createVoctaRtcEngine() { return new RtcEngine(builtInServices()); }

const char* getVoctaRtcEngineVersion(int* build) { return getSdkVersion(build); }

const char* getVoctaRtcEngineErrorDescription(int code) { return getErrorDescription(code); }

int registerVoctaPacketObserver(IRtcEngine* engine, IPacketObserver* observer) {
  return engine ? engine->registerPacketObserver(observer) : -kErrorInvalidArgument;
}
