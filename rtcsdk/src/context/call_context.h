#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>

#include "context/call_services.h"
#include "context/parameter_registry.h"
#include "context/rtc_context.h"
#include "context/rtc_parameters.h"
#include "protocol/call_signals.h"

namespace vocta::rtc {

enum class CallState : int32_t { kIdle = 0, kCall = 1, kEchoTest = 2 };

enum class ConnectionState : int32_t { kLost = 1, kConnected = 2, kAborted = 3 };

// What the quality report tells of the time before the call.
struct PreviousSessionInfo {
  LastmileQuality lastmileQuality;
  std::string lastSid;    // of the session that was cut off, if any
  std::string failedSid;  // of the session that never joined, if any
};

// The server's clock, as the directory last told it.
struct ServerTime {
  uint64_t serverMs = 0;
  uint64_t receivedMs = 0;  // steady clock
};

// What is known of the current call. Whoever learns something writes it here; all of it is forgotten when the
// next session starts and when this one ends.
struct CallSession {
  std::string channelName = {};
  std::string info = {};
  std::string sessionId = {};
  uint32_t channelId = 0;   // from the directory
  uint32_t uid = 0;         // the user's own, from the application or else from a server
  uint64_t joinTimeMs = 0;  // steady clock, when the application asked to join
  ServerTime serverTime = {};
  uint16_t linkRttMs = 0;
  bool codecSwitchReceived = false;
  bool roleUpgraded = false;  // from audience to broadcaster
  int32_t countryFlag = -1;   // 1 in "CN"
  ConnectionState connectionState = ConnectionState::kConnected;
  std::set<uint32_t> smallStreamUsers = {};  // whose large stream the application doesn't want
};

// The media engine exists while somebody holds it.
class MediaEngineRef {
 public:
  explicit MediaEngineRef(CallContext& context) : m_context(context) {}
  ~MediaEngineRef() { m_bridge.reset(); }

  void addRef();
  void delRef();

  MediaEngineControl* get() const { return m_bridge.get(); }

 private:
  CallContext& m_context;
  int32_t m_count = 0;
  std::unique_ptr<MediaEngineControl> m_bridge;
};

// One holder of the media engine, who may ask and give up repeatedly.
class MediaEngineHold {
 public:
  explicit MediaEngineHold(MediaEngineRef& engine) : m_engine(engine) {}

  void take() {
    if (!std::exchange(m_held, true)) m_engine.addRef();
  }
  void giveBack() {
    if (std::exchange(m_held, false)) m_engine.delRef();
  }
  bool isTaken() const { return m_held; }

 private:
  MediaEngineRef& m_engine;
  bool m_held = false;
};

// All there is about calls: their settings, signals and state, and the services that live for one call or
// from one call to the next. From the start of the engine to its stop, and on the engine thread, except what
// says "any thread".
class CallContext : public TaskContext, public IParameterHandler {
 public:
  // Applies the settings file of `configDirectory`.
  CallContext(RtcContext& context, const std::string& configDirectory);
  // Ends what still runs.
  ~CallContext() override;

  uint32_t getTaskContextId() const override { return kCallContextId; }

  // The application hears of a refusal as an error event, too.
  int joinChannel(const JoinChannelCommand& request);
  int leaveChannel();
  int startEchoTest();
  int stopEchoTest();

  // These carry out the "rtc." keys that act and store nothing.
  int setParameter(const char* key, const JsonValue& value) override;
  int getParameter(const char* key, const char* arguments, JsonValue& value) override;
  const ParameterKey* findKey(const char* key) const override;

  // Takes the role at once: servers that were asked have agreed.
  void setClientRole(int32_t role);
  int32_t clientRole() const { return m_clientRole; }
  bool isLiveAudience() const;

  // The media engine's wish, which goes by the user's view and by the reception. The application's choice of
  // a smaller stream holds against it.
  void switchRemoteVideoStream(uint32_t uid, int streamType);

  // Returns -1 until the network was looked at; 0 disconnected, 1 LAN, 2 Wi-Fi, 3 2G, 4 3G, 5 4G.
  int getNetworkType() const;
  // Fills in size, frame rate and bitrate of "rtc.video.profile"; false when the profile is unknown.
  bool getVideoProfile(VideoSettings& settings) const;

  // Any thread. Whether media packets pass an observer or the encryption.
  bool isPacketProcessingNeeded() const;

  // Any thread. True while at least one link of the call is joined; the call manager sets it.
  bool isJoined() const { return m_joined; }
  void setJoined(bool joined);
  // Returns the time at which isJoined() last became true, on the steady clock; 0 before the first.
  uint64_t joinedMs() const { return m_joinedMs; }

  CallState state() const { return m_state; }
  // Whether the session is a call, of which quality is reported.
  bool isReported() const { return m_reported; }
  CallSession& session() { return m_session; }
  const CallSession& session() const { return m_session; }
  void setSessionId(std::string id) { m_session.sessionId = std::move(id); }
  // The ids of the chosen devices, by the parameters that choose them; empty for the system's default one.
  std::map<std::string, std::string>& chosenDevices() { return m_chosenDevices; }
  PreviousSessionInfo& previousSession() { return m_previousSession; }
  // The directory's "app" value, which broadcasting logins carry.
  const std::string& broadcastLogin() const { return m_broadcastLogin; }
  void setBroadcastLogin(std::string text) { m_broadcastLogin = std::move(text); }

  RtcContext& engineContext() const { return m_context; }
  CallSignals& signals() { return m_signals; }
  RtcParameters& parameters() { return m_parameters; }
  const RtcParameters& parameters() const { return m_parameters; }
  // Both are null outside a call or echo test.
  ICallManager* callManager() const { return m_callManager.get(); }
  IPeerManager* peerManager() const { return m_peerManager.get(); }
  // Returns null while nobody holds the media engine.
  MediaEngineControl* mediaEngine() const { return m_mediaEngine.get(); }

 private:
  void installListeners();
  void applyConfiguration(const std::string& configDirectory);

  void enterCall(CallState state, const JoinChannelCommand* request);
  void exitCall();
  void forgetCallSettings();
  void endShare();
  void resetSession();
  // Returns the negated error, and tells the application of it.
  int refuse(int error, const char* logLine = nullptr);

  int checkChannelProfile(int32_t profile);
  void applyChannelProfile(int32_t profile);
  int onClientRoleRequested(const ClientRoleChoice& choice);
  bool applyRoleSettings(int32_t profile, int32_t role);
  void muteLocalMedia(bool mute);
  int checkVideoProfile(const VideoProfileChoice& choice);
  bool resolveVideoProfile(const VideoProfileChoice& choice, VideoSettings& settings) const;
  int acceptSecret(std::string& secret);
  int checkEncryptionMode(std::string& mode) const;
  void onVideoEnabled(bool enabled);
  void onPreview(bool start);
  void onLastmileTest(bool enabled);
  void enableLastmileTest(bool enabled);

  struct Action {
    ParameterKey key;
    int (CallContext::*run)(const JsonValue&);
  };
  static const Action* findAction(std::string_view key);
  int setLogFilePath(const JsonValue& path);
  int setLogFilterMask(const JsonValue& mask);
  int setRemoteVideoStream(const JsonValue& choice);
  void requestVideoStream(uint32_t uid, int streamType);
  int startRecordingService(const JsonValue& key);
  int stopRecordingService(const JsonValue& key);
  int queryRecordingService(const JsonValue& query);
  int startPlayStream(const JsonValue& url);
  int stopPlayStream(const JsonValue& stop);

  // Each member may use those above it until it ends.
  RtcContext& m_context;
  CallSignals m_signals;
  RtcParameters m_parameters;

  CallState m_state = CallState::kIdle;
  std::atomic<bool> m_joined = false;
  uint64_t m_joinedMs = 0;
  bool m_reported = true;
  int32_t m_clientRole = kRoleAudience;
  CallSession m_session;
  PreviousSessionInfo m_previousSession;
  std::string m_broadcastLogin;
  std::string m_nextSecret;  // set during a call
  std::map<std::string, std::string> m_chosenDevices;

  MediaEngineRef m_mediaEngine{*this};
  MediaEngineHold m_callHold{m_mediaEngine};
  MediaEngineHold m_previewHold{m_mediaEngine};
  MediaEngineHold m_playStreamHold{m_mediaEngine};
  std::unique_ptr<ILastmileTester> m_lastmileTester;
  std::unique_ptr<IPolicyService> m_policyService;
  std::unique_ptr<IRecordingServiceClient> m_recordingService;
  std::unique_ptr<IPlayStreamClient> m_playStream;
  std::unique_ptr<IPeerManager> m_peerManager;
  std::unique_ptr<ICallManager> m_callManager;
};

}  // namespace vocta::rtc
