#pragma once

#include <cstddef>
#include <cstdint>

#include "mediacore/engine_events.h"
#include "mediacore/i_audio_engine.h"
#include "mediacore/i_string.h"
#include "mediacore/i_video_engine.h"

namespace vocta::media {

// Hears what happens to the media engine and its devices. Called on the engine's threads.
class IChatEngineObserver {
 public:
  virtual void onEvent(int code) = 0;
  virtual void onError(int code) = 0;
  virtual void onWarning(int code) = 0;
  virtual void onStatus(uint32_t status) = 0;
  virtual void onDeviceStateChange(const char* deviceId, int deviceType, int state) = 0;
  virtual void onVideoDeviceStateChange(const char* deviceId, int deviceType, int state) = 0;

 protected:
  ~IChatEngineObserver() = default;
};

// The media engine: voice, video and their settings, for one call at a time. Used from one thread; only the
// receive operations of its two engines may be called from others.
//
// Parameter operations answer 0, -22 for an unknown key or a bad value, -19 for a video key before
// `initVideo`, or the result of what they did.
class IChatEngine {
 public:
  enum MEDIA_ENGINE_ROLE_TYPE : int {
    kRoleCommunication = 0,
    kRoleBroadcaster = 1,
    kRoleSingleBroadcaster = 2,
    kRoleAudience = 3,
  };

  // Ends the engine.
  virtual void release() = 0;
  // Returns -1 when there is no voice engine to be had.
  virtual int init(IChatEngineObserver* observer) = 0;
  // Returns -1 the second time, and -2 when there is no video engine to be had.
  virtual int initVideo() = 0;
  virtual int terminate() = 0;

  virtual int startCall() = 0;
  virtual int stopCall() = 0;
  virtual bool isCalling() = 0;

  virtual int setParameters(const char* json) = 0;
  virtual int getParameters(const char* json, char* out, size_t* length) = 0;

  // The first returns null before `init`, the second before `initVideo`.
  virtual IAudioEngine* getAudioEngine() = 0;
  virtual IVideoEngine* getVideoEngine() = 0;

  virtual int getEngineEvents(ChatEngineEventData& events) = 0;

  virtual int setBoolParameter(const char* key, bool value) = 0;
  virtual int setIntParameter(const char* key, int value) = 0;
  virtual int setNumberParameter(const char* key, double value) = 0;
  virtual int setStringParameter(const char* key, const char* value) = 0;
  // `value` is an object as JSON text.
  virtual int setObjectParameter(const char* key, const char* value) = 0;
  // `arguments` may be null. The value is JSON text; it stays as it was when the result isn't 0.
  virtual int getParameter(const char* key, const char* arguments, util::AutoPtr<util::IString>& value) = 0;

 protected:
  ~IChatEngine() = default;
};

}  // namespace vocta::media
