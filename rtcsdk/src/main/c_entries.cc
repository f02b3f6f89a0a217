#include "call_engine/call_manager.h"
#include "common/errors.h"
#include "common/version.h"
#include "http_flv/http_flv_client.h"
#include "main/rtc_engine_impl.h"
#include "media_bridge/chat_engine_wrapper.h"
#include "p2p/peer_manager.h"
#include "plugin_manager/plugin_encryption.h"
#include "web_services/lastmile_tester.h"
#include "web_services/recording_service_client.h"

using namespace vocta::rtc;

namespace {

// What an engine is made of. It works without what isn't here, as if that were switched off.
CallServices services() {
  CallServices services;
  services.encryption = PluginEncryption::load;
  services.callManager = [](CallContext& call) {
    return std::make_unique<CallManager>(call, CallCompanions());
  };
  services.mediaEngine = [](CallContext& call) { return std::make_unique<ChatEngineWrapper>(call); };
  services.peerManager = [](CallContext& call) { return std::make_unique<PeerManager>(call); };
  services.lastmileTester = [](CallContext& call) { return std::make_unique<LastmileTester>(call); };
  services.recordingService = [](CallContext& call) {
    return std::make_unique<RecordingServiceClient>(call);
  };
  services.playStream = [](CallContext& call) { return std::make_unique<HttpFlvClient>(call); };
  return services;
}

}  // namespace

IRtcEngine* createVoctaRtcEngine() { return new RtcEngine(services()); }

const char* getVoctaRtcEngineVersion(int* build) { return getSdkVersion(build); }

const char* getVoctaRtcEngineErrorDescription(int code) { return getErrorDescription(code); }

int registerVoctaPacketObserver(IRtcEngine* engine, IPacketObserver* observer) {
  return engine ? engine->registerPacketObserver(observer) : -kErrorInvalidArgument;
}
