#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "context/media_engine_lease.h"
#include "rtc/device_managers.h"
#include "rtc/i_string.h"

// Through these interfaces the call context, and the modules of a call among themselves, know what is built
// above them. `CallServices` holds the factories; a service without a factory is absent, and whoever asks for
// it goes on as if it were switched off.
//
// All calls are made on the engine thread, and results are 0 or a negated error code, unless said otherwise.
namespace vocta::media {
struct ChatEngineEventData;
}

namespace vocta::rtc {

class CallContext;
class ICallReporter;
class PluginEncryption;
class RtcContext;
class StreamRexferCache;
struct AudioLinkPacket;
struct JoinChannelCommand;
struct PeerLinkPacket;
struct RemoteStreamState;
struct StreamLinkPacket;
struct VideoLinkPacket;
struct VideoStatsReport;
struct VosStreamSync;
struct WebAgentVideoStats;

// This value of a field in the two records below leaves the setting as it is.
constexpr int32_t kUnchanged = -1;

struct AudioCodecSettings {
  std::optional<std::string> codecName = {};
  int32_t dtx = kUnchanged;
  int32_t framesPerPacket = kUnchanged;
  int32_t interleavesPerPacket = kUnchanged;
  int32_t minPlayoutDelayMs = kUnchanged;
  int32_t maxPlayoutDelayMs = kUnchanged;
};

struct VideoSettings {
  int32_t codec = kUnchanged;
  int32_t width = kUnchanged;
  int32_t height = kUnchanged;
  int32_t bitrateKbps = kUnchanged;
  int32_t frameRate = kUnchanged;
  int32_t fecLevel = kUnchanged;
  int32_t autoResize = kUnchanged;        // 0 or 1
  int32_t lowBitrateStream = kUnchanged;  // 0 or 1

  bool operator==(const VideoSettings&) const = default;
};

// The media engine, as the modules of a call drive it. Operations return -7 when there is no media engine.
class MediaEngineControl {
 public:
  virtual ~MediaEngineControl() = default;

  virtual int onAudioPacket(AudioLinkPacket& packet) = 0;
  virtual int onVideoPacket(VideoLinkPacket& packet) = 0;
  // Takes RTCP and other messages between media engines.
  virtual int onEngineMessage(uint32_t uid, std::string& message, bool fromServer) = 0;

  // uid 0 is the local user.
  virtual int startRender(uint32_t uid) = 0;
  virtual int setAudioCodec(const AudioCodecSettings& settings) = 0;
  virtual int setVideoSettings(const VideoSettings& settings) = 0;
  virtual int requestKeyFrame(uint32_t uid) = 0;
  virtual int getSendTargetBitrate(int32_t& bitrate) = 0;
  virtual int switchVideoStream(uint32_t uid, uint32_t streamType) = 0;
  virtual int setVideoMinimumPlayout(uint32_t uid, int32_t delayMs) = 0;
  virtual int setActualSendBitrate(int32_t freshKbps, int32_t resentKbps) = 0;
  // Sends the engine mode when it changed, or in any case when forced.
  virtual int updateEngineMode(bool force) = 0;
  virtual int muteLocalAudio(bool mute) = 0;
  virtual int muteLocalVideo(bool mute) = 0;
  virtual int getEngineEvents(media::ChatEngineEventData& events) = 0;
};

// Sees each media packet on its way between the media engine and the network and may change its payload: the
// application's packet observer, or the encryption. Called on the media engine's threads.
class PacketProcessor {
 public:
  virtual ~PacketProcessor() = default;
  // Anything but 0 drops the packet.
  virtual int onAudioPacket(AudioLinkPacket& packet) = 0;
  virtual int onVideoPacket(VideoLinkPacket& packet) = 0;
};

// How one remote user's audio was received: figures from the media engine's jitter statistics, and the time
// that they cover.
struct RemoteAudioStat {
  uint16_t missingRedundantFrames;
  uint16_t distinctPackets;
  uint16_t insertedPackets;
  uint16_t latePackets;
  uint16_t decodeCalls;
  uint16_t decodeCallsWithOutput;
  uint32_t periodMs;
};

// The hub of one call or echo test.
class ICallManager {
 public:
  virtual ~ICallManager() = default;

  virtual int join(const JoinChannelCommand& request) = 0;
  virtual int leave() = 0;
  virtual int startEchoTest() = 0;
  virtual int stopEchoTest() = 0;
  // Asks the media servers for the new role; their answer calls `CallContext::setClientRole`.
  virtual int requestClientRoleChange() = 0;

  // Returns null when packets go as they are. Also called on the media engine's threads.
  virtual PacketProcessor* packetProcessor() = 0;

  virtual void sendAudioPacket(AudioLinkPacket& packet) = 0;
  virtual void sendVideoPacket(VideoLinkPacket& packet) = 0;
  virtual void sendEngineMessage(const std::string& packed, bool toServer) = 0;
  virtual int sendStreamMessage(uint16_t streamId, uint32_t sequence, const std::string& data) = 0;
  virtual int sendStreamResendRequest(const std::string& packed) = 0;
  // Asks for lost packets of a user's video; the answers echo the time.
  virtual void sendVideoRexferRequest(uint32_t uid, uint32_t timeMs, const std::set<uint16_t>& seqs,
                                      uint8_t streamType) = 0;
  virtual int sendTacticsMessage(const std::string& packed) = 0;

  virtual void onAudioPacket(AudioLinkPacket& packet) = 0;
  virtual void onVideoPacket(VideoLinkPacket& packet) = 0;
  virtual void onPeerMessage(PeerLinkPacket& packet) = 0;
  virtual void onStreamMessage(StreamLinkPacket& packet) = 0;
  virtual void onStreamMessageResend(StreamLinkPacket& packet) = 0;
  // Holds the stream messages that were sent lately; null before the first.
  virtual const StreamRexferCache* streamCache() const = 0;

  // `code` is 0 when the link has joined, kErrorCanceled when it logged out, else why it isn't joined.
  virtual void onLinkStateChanged(int linkId, int code) = 0;
  virtual void onLinkJoined(int linkId) = 0;
  virtual void updateRtt() = 0;
  virtual uint32_t getJoinedLinkCount() const = 0;
  virtual int setLinkCount(uint32_t count) = 0;
  virtual int shutDownLink(int linkId) = 0;

  // Returns null when the call isn't reported.
  virtual ICallReporter* reporter() const = 0;
  // Returns the process's load in 0.01 %, and nothing while the call isn't measured.
  virtual std::optional<uint32_t> cpuFigure() const = 0;
  // The counters of the quality report; empty when the call isn't reported. Writers check the length.
  virtual std::span<int32_t> reportCounters() = 0;
  virtual int reportWebAgentVideoStats(const WebAgentVideoStats& stats) = 0;
  virtual void onRemoteAudioStat(const RemoteAudioStat& stat) = 0;
  virtual void onVideoCodecStat(const VideoStatsReport& report) = 0;
};

// What the media engine measured of one user's video since the last report.
struct PeerVideoInfo {
  uint32_t uid;
  uint16_t frameRate;
  uint16_t width;
  uint16_t height;
  uint32_t receivedBytes;
};

// The remote users of the call. Operations that return bool answer whether the user is known, and leave their
// output alone when not.
class IPeerManager {
 public:
  enum OfflineReason { kQuit = 0, kDropped = 1, kBecameAudience = 2 };
  static constexpr int kNoStreamRequested = 255;

  virtual ~IPeerManager() = default;

  // The first stage of every receive path: anything but 0 means that the packet was consumed.
  virtual int onAudioPacket(AudioLinkPacket& packet) = 0;
  virtual int onVideoPacket(VideoLinkPacket& packet) = 0;
  virtual int onPeerMessage(PeerLinkPacket& packet) = 0;
  virtual int onStreamMessage(StreamLinkPacket& packet) = 0;
  virtual int onStreamMessageResend(StreamLinkPacket& packet) = 0;
  virtual void onStreamSync(const VosStreamSync& sync) = 0;

  virtual size_t peerCount() const = 0;
  virtual bool hasPeer(uint32_t uid) = 0;
  virtual uint64_t lastVideoTime() const = 0;  // steady-clock ms, 0 before the first video packet
  virtual void touchPeer(uint32_t uid) = 0;
  // `quitClock` is the sender's clock at the moment when the user said good-bye or became audience: what was
  // made later belongs to the user's next stay.
  virtual void removePeer(uint32_t uid, OfflineReason reason, std::optional<uint16_t> quitClock = {}) = 0;

  virtual bool setPeerDelay(uint32_t uid, uint16_t delayMs) = 0;
  virtual bool getPeerDelay(uint32_t uid, uint16_t& delayMs) = 0;
  virtual void setVideoStreamDelay(int baseMs) = 0;

  virtual bool setPeerAudioMuted(uint32_t uid, bool muted) = 0;
  virtual bool setPeerVideoMuted(uint32_t uid, bool muted) = 0;
  virtual void setPeerRemoteState(uint32_t uid, uint32_t state) = 0;

  virtual bool getRequestedVideoStreamType(uint32_t uid, int& type) = 0;
  virtual bool getVideoStreamType(uint32_t uid, int& type) = 0;
  virtual bool hasVideoMark(uint32_t uid, bool& mark) = 0;

  virtual void getUserStates(std::vector<RemoteStreamState>& states) = 0;
  virtual void updatePeerVideoInfo(const PeerVideoInfo& info) = 0;
  virtual uint32_t getPeerLinkValue(uint32_t uid) = 0;
  // Adds the numbers that are missing between `lastSequence` and the packet. Returns true when any are.
  virtual bool collectLostAudioSeqs(const AudioLinkPacket& packet, uint16_t lastSequence,
                                    std::set<uint16_t>& lost) = 0;
};

struct LastmileQuality {
  int32_t grade = 0;
  int32_t lostPercent = 0;
};

// Measures the network up to the nearest media server for as long as it lives.
class ILastmileTester {
 public:
  virtual ~ILastmileTester() = default;
  virtual LastmileQuality lastQuality() const = 0;
};

// Downloads settings and applies them between calls for as long as it lives.
class IPolicyService {
 public:
  virtual ~IPolicyService() = default;
  // A local configuration holds: downloaded policies are not applied any more.
  virtual void setLocalConfigurationApplied() = 0;
};

class IRecordingServiceClient {
 public:
  virtual ~IRecordingServiceClient() = default;
  virtual int startRecordingService(const std::string& key) = 0;
  virtual int stopRecordingService(const std::string& key) = 0;
  virtual int refreshRecordingServiceStatus() = 0;
};

// Plays a live stream into the call.
class IPlayStreamClient {
 public:
  virtual ~IPlayStreamClient() = default;
  virtual int startPlayingStream(const std::string& url) = 0;
  virtual int stopPlayingStream() = 0;
};

// Carries quality reports to the report servers, also those of calls that ended.
class IReportService {
 public:
  virtual ~IReportService() = default;
  virtual int sendReport(std::span<const uint8_t> report, int retries) = 0;
  virtual void logStats() = 0;
  virtual uint32_t sentBytes() const = 0;
};

struct CallServices {
  template <class Service>
  using CallFactory = std::function<std::unique_ptr<Service>(CallContext&)>;
  // The manager keeps the lease for as long as it lives. Called on the application's threads.
  template <class Manager>
  using DeviceManagerFactory =
      std::function<AutoPtr<Manager>(IRtcEngineEx&, std::unique_ptr<MediaEngineLease>)>;

  CallFactory<ICallManager> callManager;
  CallFactory<IPeerManager> peerManager;
  CallFactory<MediaEngineControl> mediaEngine;
  CallFactory<ILastmileTester> lastmileTester;
  CallFactory<IPolicyService> policyService;
  CallFactory<IRecordingServiceClient> recordingService;
  CallFactory<IPlayStreamClient> playStream;
  DeviceManagerFactory<AudioDeviceManager> audioDeviceManager;
  DeviceManagerFactory<VideoDeviceManager> videoDeviceManager;
  std::function<std::unique_ptr<IReportService>(RtcContext&)> reportService;
  // Sends what the user thinks of a call. `callId` isn't empty, and a complaint has the rating -1.
  std::function<int(RtcContext&, const std::string& callId, int32_t rating, const std::string& description)>
      reportRating;
  // Answers null when the named crypto library can't serve.
  std::function<std::shared_ptr<PluginEncryption>(const char* libraryName)> encryption;
};

}  // namespace vocta::rtc
