#include "mediacore/entries.h"

#include "chat_engine/chat_engine.h"
#include "chat_engine/chat_engine_parameter_helper.h"
#include "chat_engine/trace_service_impl.h"
#include "mediacore/i_cm_file_observer.h"
#include "modules/audio_coding/codecs/audio_profile.h"
#include "profile/device_profile.h"
#include "voice_engine/shared/application_hooks.h"

using namespace vocta;

namespace {

// The live profile, as the modules below know it.
class LiveProfile final : public VoctaRTC::AudioProfile {
 public:
  int32_t GetInt(const char* key, int32_t absent) const override {
    return profile::get(profile::Setting<int>{key, absent});
  }
  bool GetBool(const char* key, bool absent) const override {
    return profile::get(profile::Setting<bool>{key, absent});
  }
  void SetBool(const char* key, bool value) override { set(profile::Setting<bool>{key}, value); }
};

}  // namespace

media::IChatEngine* createChatEngine(const char* text) {
  static LiveProfile liveProfile;
  VoctaRTC::AudioProfile::Install(&liveProfile);
  profile::SetProfile(text);
  return new media::ChatEngine(
      {.videoEngine = media::createVideoEngine, .streaming = media::createGroupConfStreaming});
}

void destroyChatEngine(media::IChatEngine* engine) {
  if (engine) engine->release();
}

media::ITraceService* createTraceService() { return new media::TraceServiceImpl; }

const char* findChatEngineProfile(const char* deviceModel) { return profile::findProfile(deviceModel); }

const media::ParameterKey* findChatEngineParameter(const char* key) { return media::findParameterKey(key); }

const char* getChatEngineVersion() { return getChatEngineVersionEx(nullptr); }

const char* getChatEngineVersionEx(int* build) {
  if (build) *build = 146;
  return "2.6.8";
}

const char* getChatEngineSourceVersion() { return "4f9e49b"; }

int registerAudioFrameObserver(media::IAudioFrameObserver* observer) {
  VoctaRTC::ExternalAudioFrameObserver.Set(observer);
  return 0;
}

int RegisterICMFileObserver(VoctaRTC::ICMFileObserver* observer) {
  VoctaRTC::codingModuleFileObserver = observer;
  return 0;
}
