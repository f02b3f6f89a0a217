#include "main/built_in_services.h"

#include "call_engine/call_manager.h"
#include "http_flv/http_flv_client.h"
#include "media_bridge/chat_engine_wrapper.h"
#include "objc/devices/audio_device_manager.h"
#include "objc/devices/video_device_manager.h"
#include "orvex/call_reporter.h"
#include "orvex/report_service.h"
#include "p2p/direct/p2p_transport.h"
#include "p2p/peer_manager.h"
#include "plugin_manager/plugin_encryption.h"
#include "rtc/rtc_engine_ex.h"
#include "tactics/create_net_observer.h"
#include "tactics/policy/policy_service.h"
#include "web_services/lastmile_tester.h"
#include "web_services/recording_service_client.h"

namespace vocta::rtc {
namespace {

CallCompanions companions() {
  return {.directLink = [](CallContext& call) { return std::make_unique<P2pTransport>(call); },
          .netObserver = netob::createNetObserver,
          .reporter = [](CallContext& call) { return std::make_unique<CallReporter>(call); }};
}

}  // namespace

CallServices builtInServices() {
  CallServices services;
  services.encryption = PluginEncryption::load;
  services.callManager = [](CallContext& call) { return std::make_unique<CallManager>(call, companions()); };
  services.mediaEngine = [](CallContext& call) { return std::make_unique<ChatEngineWrapper>(call); };
  services.peerManager = [](CallContext& call) { return std::make_unique<PeerManager>(call); };
  services.lastmileTester = [](CallContext& call) { return std::make_unique<LastmileTester>(call); };
  services.recordingService = [](CallContext& call) {
    return std::make_unique<RecordingServiceClient>(call);
  };
  services.playStream = [](CallContext& call) { return std::make_unique<HttpFlvClient>(call); };
  services.policyService = [](CallContext& call) { return std::make_unique<PolicyService>(call); };
  services.reportService = [](RtcContext& engine) { return std::make_unique<ReportService>(engine); };
  services.audioDeviceManager = [](IRtcEngineEx& engine, std::unique_ptr<MediaEngineLease> lease) {
    return AutoPtr<AudioDeviceManager>(new AudioDeviceManagerImpl(engine, std::move(lease)));
  };
  services.videoDeviceManager = [](IRtcEngineEx& engine, std::unique_ptr<MediaEngineLease> lease) {
    return AutoPtr<VideoDeviceManager>(new VideoDeviceManagerImpl(engine, std::move(lease)));
  };
  services.reportRating = CallReporter::reportRating;
  return services;
}

}  // namespace vocta::rtc
