#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "rtc/error_codes.h"
#include "rtc/i_string.h"
#include "rtc/rtc_engine_event_handler.h"

// Voice and video calls. People who join a channel of the same name hear and see each other:
//
//   struct Handler : IRtcEngineEventHandler {
//     void onJoinChannelSuccess(const char* channel, uint32_t uid, int elapsed) override { ... }
//     void onUserJoined(uint32_t uid, int elapsed) override { ... }
//   };
//
//   Handler handler;
//   RtcEnginePtr engine(createVoctaRtcEngine());
//   engine->initialize({.eventHandler = &handler, .appId = "..."});
//   engine->joinChannel(nullptr, "meeting", nullptr, 0);
//   ...
//   engine->leaveChannel();
//
// The library's name has the version of its interface, as in librtcsdk.so.1, and a program isn't started with
// another one. Each header says what may be added without a new version; nothing else changes. Here that is
// functions and constants: IRtcEngineEx begins where IRtcEngine ends.
namespace vocta::rtc {

class IPacketObserver;

struct RtcEngineContext {
  IRtcEngineEventHandler* eventHandler = nullptr;  // must live until the engine is released
  const char* appId = nullptr;
};

enum ChannelProfile : int32_t {
  kChannelCommunication = 0,  // everybody speaks
  kChannelLiveBroadcasting = 1,
};

enum ClientRole : int32_t {  // in a live broadcast
  kRoleBroadcaster = 1,
  kRoleAudience = 2,
};

enum InterfaceId : int32_t {
  kAudioDeviceManager = 1,     // AudioDeviceManager
  kVideoDeviceManager = 2,     // VideoDeviceManager
  kParameterAccessor = 3,      // ParameterAccessor
  kMediaEngineRegistrar = 4,   // MediaEngineRegistrar
  kRtcEngineInterface = 44221  // IRtcEngineEx
};

// Where a user's video is shown.
struct VideoCanvas {
  // An NSView; null shows the video nowhere. An application that draws itself registers its render factory
  // first (MediaEngineRegistrar), and then gives what it likes: without the factory, that crashes. Such a
  // view must live until onApiCallExecuted reports the "rtc.api.set_video_canvas" that replaced it. If none
  // does, a remote user's must live until onLeaveChannel, and the local user's until `release`.
  void* view = nullptr;
  int32_t renderMode = 0;
  uint32_t uid = 0;         // 0 the local user
  void* context = nullptr;  // goes to the media engine with the view, as it is
};

// One engine holds one call at a time. Its operations may be called from any thread, except that `initialize`
// and `release` must not overlap with others.
//
// The engines of a process share the devices and the media settings. Only one of them can have video. While
// another takes part in a live broadcast, even as audience, its camera and its echo canceller may stay off.
//
// Operations answer at once, 0 or a negated ErrorCode: -2 an argument is wrong, -7 the engine isn't
// initialised, -1 it can't be reached. What comes of a call is told by the event handler, by the operations
// named below and by onApiCallExecuted.
class IRtcEngine {
 public:
  // Ends the engine and its call; the engine is gone when this returns. With `sync` this first waits for the
  // event that the handler is in, but at most two seconds, since that may be waiting for this very thread.
  // After a longer event, and without `sync`, the handler has to live until its event has returned. Inside an
  // event handler, only `release(false)` may be called. Calls of the application's observers and renderers
  // are waited for, so hold no lock that they take.
  virtual void release(bool sync) = 0;

  // A second call changes nothing. Returns -101 without an application id, and -21 while the process has no
  // thread or descriptor left.
  virtual int initialize(const RtcEngineContext& context) = 0;

  // Hands out a further interface of the engine, as the ids name it. Returns -2 for an unknown id, and -4 for
  // an interface that this engine doesn't have. See also getParameterAccessor.
  virtual int queryInterface(InterfaceId id, void** object) = 0;

  virtual const char* getVersion(int* build) = 0;
  // Returns the text of a positive code, which is empty for a code without one.
  virtual const char* getErrorDescription(int code) = 0;

  // Leads to onJoinChannelSuccess. The name has 1 to 64 letters, digits, spaces or characters of
  // !#$%&()+,-:;<=.>?@[]^_`{|}~ (else -102). Without a key the application id is the key. `info` may be null.
  // With uid 0 a server chooses one; two users of one uid cut each other off.
  virtual int joinChannel(const char* channelKey, const char* channelName, const char* info,
                          uint32_t uid) = 0;
  // Leads to onLeaveChannel, up to half a second later: the others are told first.
  virtual int leaveChannel() = 0;
  // To be called after onRequestChannelKey.
  virtual int renewChannelKey(const char* channelKey) = 0;
  // `profile` is a ChannelProfile. It has to be set before the call, and be the same for all in the channel.
  virtual int setChannelProfile(int32_t profile) = 0;
  // `role` is a ClientRole. Everybody begins as audience, and only listens. With a permission key the servers
  // decide.
  virtual int setClientRole(int32_t role, const char* permissionKey) = 0;

  // Lets users hear themselves between calls, as the others would. Leads to onJoinChannelSuccess without a
  // name.
  virtual int startEchoTest() = 0;
  virtual int stopEchoTest() = 0;
  // Tests the network between calls, and leads to onLastmileQuality every few seconds.
  virtual int enableLastmileTest() = 0;
  virtual int disableLastmileTest() = 0;

  // With neither a local view nor a render factory the warnings 8 and 16 come, but the others see the user.
  virtual int enableVideo() = 0;
  virtual int disableVideo() = 0;
  // Shows the local video before a call.
  virtual int startPreview() = 0;
  virtual int stopPreview() = 0;
  // Chooses the size, frame rate and bitrate to send. These profiles exist; 30 is the default:
  //   15 pictures a second: 0 (160x120), 13 (240x180), 20 (320x240), 23 (424x240), 36 (480x360), 30 and 38
  //     (640x360), 40 (640x480), 47 (848x480), 54 (960x720), 50 (1280x720), 60 (1920x1080)
  //   24: 39 and 100 (640x360)
  //   30: 35 (360x360), 37 (480x360), 45 (480x480), 33 (640x360), 43 (640x480), 48 (848x480), 55 (960x720),
  //     52 (1280x720), 62 (1920x1080), 66 (2560x1440), 70 (3840x2160)
  //   60: 64 (1920x1080), 67 (2560x1440), 72 (3840x2160)
  // For more than 15, IRtcEngineEx::setProfile first has to merge {"audioEngine": {"maxVideoFrameRate": 60}}.
  virtual int setVideoProfile(int32_t profile, bool swapWidthAndHeight) = 0;
  // The end of a call, or outside one that of an echo test, a preview or a device manager, forgets the views
  // of remote users. The local view stays, and that of a stream which goes on. `release` forgets all.
  virtual int setupRemoteVideo(const VideoCanvas& canvas) = 0;
  virtual int setupLocalVideo(const VideoCanvas& canvas) = 0;

  // Gives the call's name in quality reports. Returns -1 outside a call.
  virtual int getCallId(AutoPtr<IString>& callId) = 0;
  // These tell the report servers what the user thinks of a call. `description` may be null.
  virtual int rate(const char* callId, int32_t rating, const char* description) = 0;
  virtual int complain(const char* callId, const char* description) = 0;

  // Takes effect with the next call. The observer is not owned; null removes it.
  virtual int registerPacketObserver(IPacketObserver* observer) = 0;

  // `mode` is "aes-128-xts", which is also the default, or "aes-256-xts". It has to be set before the call.
  virtual int setEncryptionMode(const char* mode) = 0;
  // Encrypts the media of the next call, for all users with the same secret; those without it hear nothing,
  // or noise. The secret is forgotten with the call: without a new one, the call after it isn't encrypted.
  virtual int setEncryptionSecret(const char* secret) = 0;

  // Data streams carry the application's own small messages to everybody in the channel. There are up to five
  // (-116), which end with the call. Each is reliable and ordered, whatever the flags say: a lost message is
  // sent again, and those after it wait for it, at most 5 s. Whoever joins later hears a stream from about
  // then on.
  virtual int createDataStream(int* streamId, bool reliable, bool ordered) = 0;
  // A message has at most 1024 bytes (-114). In a second, a stream takes 30 messages (-12), and all streams
  // together 6 KB (-115).
  virtual int sendStreamMessage(int streamId, const char* data, size_t length) = 0;

 protected:
  virtual ~IRtcEngine() = default;
};

struct EngineReleaser {
  void operator()(IRtcEngine* engine) const { engine->release(true); }
};
using RtcEnginePtr = std::unique_ptr<IRtcEngine, EngineReleaser>;

}  // namespace vocta::rtc

extern "C" {

vocta::rtc::IRtcEngine* createVoctaRtcEngine();

// `build` may be null.
const char* getVoctaRtcEngineVersion(int* build);
const char* getVoctaRtcEngineErrorDescription(int code);

// Does the same as IRtcEngine::registerPacketObserver.
int registerVoctaPacketObserver(vocta::rtc::IRtcEngine* engine, vocta::rtc::IPacketObserver* observer);

// The loader gives engines the functions of OpenSSL by name, in place of those they bring along. It has to be
// set before any engine is made, and to know EVP_CIPHER_CTX_init and EVP_cleanup too, which are macros in
// OpenSSL 3. Without them, or with a null loader, a call with a secret has neither sound nor pictures.
using VoctaSymbolLoader = void* (*)(const char* name);
int setVoctaRtcEngineExternalSymbolLoader(VoctaSymbolLoader loader);
}
