#pragma once

#include <string>

#include "rtc/json_value.h"
#include "rtc/network_info.h"
#include "rtc/rtc_engine.h"

namespace vocta::media {
class ExternalRenderFactory;
class IAudioFrameObserver;
class IVideoFrameObserver;
}  // namespace vocta::media

// Without a new interface version only operations are added here, at the end of a class.
namespace vocta::rtc {

class RtcContext;

struct RtcEngineContextEx {
  IRtcEngineEventHandler* eventHandler = nullptr;  // must live until the engine is released
  bool isExHandler = false;  // the handler also wants the operations for extended handlers
  const char* appId = nullptr;
  // Describes the computer, to choose the media engine's profile; empty: found out.
  std::string modelKey = {};
  // Empty directories get the system's defaults.
  std::string storageDirectory = {};  // for what the engine remembers
  std::string cacheDirectory = {};    // the log goes to "Logs" beside it
  std::string pluginDirectory = {};
  std::string qualityReportHost = "localhost";  // the web host of makeQualityReportUrl
};

struct VideoProfileInfo {
  int32_t width = 0;
  int32_t height = 0;
  int32_t bitrate = 0;    // kbit/s
  int32_t frameRate = 0;  // per second
};

// Counters of one user who takes part from a web browser.
struct WebAgentVideoStats {
  uint32_t uid = 0;
  uint32_t counters[4] = {};
};

// Hands the application's own audio and video parts to the media engine, for all engines of the process. Each
// must live until null or another one has taken its place. Registering waits for the running calls of the
// part that goes, but a second at most: hold no lock that they take. Inside one of these calls it doesn't
// wait: register once more from outside before you delete the part. Operations return -7 when the media
// engine lacks the entry.
class MediaEngineRegistrar {
 public:
  virtual void release() = 0;  // does nothing: the object belongs to the engine
  // See mediacore/i_audio_frame_observer.h, i_video_frame_observer.h and i_video_render.h. The application's
  // own pictures go in through mediacore/video_source.h, and i_cm_file_observer.h has what each user sends.
  virtual int registerAudioFrameObserver(media::IAudioFrameObserver* observer) = 0;
  virtual int registerVideoFrameObserver(media::IVideoFrameObserver* observer) = 0;
  virtual int registerVideoRenderFactory(media::ExternalRenderFactory* factory) = 0;

 protected:
  ~MediaEngineRegistrar() = default;
};

// For tools and for layers on top of the SDK. IRtcEngine::queryInterface(kRtcEngineInterface) gives it once
// the engine is initialised.
class IRtcEngineEx : public IRtcEngine {
 public:
  // Takes the place of `initialize`. Get here by a cast, since queryInterface doesn't work yet:
  //   static_cast<IRtcEngineEx&>(*engine).initializeEx(...)
  virtual int initializeEx(const RtcEngineContextEx& context) = 0;

  virtual int setVideoCanvas(const VideoCanvas& canvas) = 0;

  // `json` is an object of parameters. ParameterAccessor is more comfortable.
  virtual int setParameters(const char* json) = 0;
  // `keys` is a JSON array, and `result` becomes an object. Waits for the engine, at most 10 s (-10).
  virtual int getParameters(const char* keys, JsonValue& result) = 0;
  // `profile` is the media engine's profile, a JSON object. It holds for media engines created later.
  virtual int setProfile(const char* profile, bool merge) = 0;
  // Waits for the engine, at most 3 s (-10).
  virtual int getProfile(JsonValue& result) = 0;

  virtual int updateNetworkInfo(const NetworkInfo& info) = 0;
  // Sends at most 1200 bytes to the quality-report servers.
  virtual int sendReportMessage(const char* data, size_t length, int32_t type) = 0;
  virtual int getVideoProfileInfo(int32_t profile, VideoProfileInfo* info) = 0;
  virtual RtcContext* getRtcContext() = 0;

  // Hands the lines of the log to IRtcEngineEventHandler::onLogEvent. Only for extended handlers (-2). All
  // engines have one log, and the last to ask gets its lines.
  virtual int enableTraceCallback(bool enable) = 0;
  // Gives the address of a page about how the listener heard the speaker, or everybody (speaker 0). Format 1
  // asks for HTML.
  virtual int makeQualityReportUrl(const char* channel, uint32_t listenerUid, uint32_t speakerUid,
                                   int32_t format, AutoPtr<IString>& url) = 0;
  virtual const char* getSourceVersion() = 0;
  virtual int reportWebAgentVideoStats(const WebAgentVideoStats& stats) = 0;

  // Writes a line to the SDK's log.
  [[gnu::format(printf, 3, 4)]] virtual void log(uint32_t level, const char* format, ...) = 0;

  // Sets a video profile of the application's own, for all engines of the process. `bitrate` is in kbit/s.
  virtual int setVideoProfileEx(int32_t width, int32_t height, int32_t frameRate, int32_t bitrate) = 0;
};

}  // namespace vocta::rtc
