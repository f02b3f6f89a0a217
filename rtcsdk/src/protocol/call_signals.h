#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "common/signal.h"

namespace vocta::rtc {

class VosClient;
struct AddressEntry;
struct EndpointQuality;
struct JoinChannelCommand;
struct LinkQuality;
struct PeerCodecSwitch;
struct PeerNetStat;
struct QueueStats;
struct VideoSettings;
struct VideoStatsReport;
struct VocsResult;
struct VosAudioReceiveReport;
struct VosSpeakerStat;
struct VosStreamStatList;

// What a media-server link tells of its login and of its loss.
struct VosLoginResult {
  const VosClient* link;
  uint32_t loginCount;  // successful logins of this link, this one included
  uint32_t elapsedMs;   // since the login began
  int32_t code;         // 0 joined, or why it isn't: an ErrorCode
  int32_t serverCode;
};

struct StreamMessageError {
  uint32_t uid;
  uint16_t streamId;
  int32_t error;
  int32_t missed;
  int32_t cached;
};

struct VideoStreamSwitchEvent {
  enum Type : int32_t { kRequested = 1, kAnswered = 2, kUnanswered = 3 };

  Type type;
  uint32_t uid;
  int32_t stream;
  int32_t requestId;
  uint64_t beginMs;
  uint64_t endMs;
};

struct P2pStunStat {
  uint16_t code;  // 20 peer reached, 21 given up
  std::string stunId;
  std::string resource;
  std::string ownPeerId;
  std::string peerId;
  std::string publicAddress;
  std::string peerAddress;
};

// The events of a call. The call context owns them; whoever wants to hear one connects to it. All are emitted
// on the engine thread. Signals without a comment say by their names what they mean.
struct CallSignals {
  Signal<const JoinChannelCommand&> joinChannel;  // a call starts
  Signal<> networkDown;                           // no media server can be reached: new ones are wanted
  Signal<const VocsResult&> vocsResult;           // the directory servers answered, or failed to
  Signal<const VosLoginResult&> vosLoginResult;
  Signal<> echoTestStarted;
  Signal<> leaveChannel;              // also the end of an echo test
  Signal<int> linkJoined;             // link id; each time any link has joined
  Signal<uint32_t, int> peerOnline;   // uid, milliseconds since the join
  Signal<uint32_t, int> peerOffline;  // uid, reason
  Signal<uint32_t, bool> peerAudioMuted;
  Signal<uint32_t, bool> peerVideoMuted;
  Signal<uint32_t, bool> peerVideoEnabled;
  Signal<int> lastmileQuality;
  Signal<uint32_t, const PeerNetStat&> peerAudioTransportStats;
  Signal<uint32_t, const PeerNetStat&> peerVideoTransportStats;
  Signal<uint32_t, int, int> peerNetworkJitter;                 // uid, audio and video jitter: ms, or -1
  Signal<uint32_t, uint16_t, const PeerNetStat&> peerCounters;  // uid, stream kind 1-5 in the low 14 bits
  Signal<const VosAudioReceiveReport&> audioStats;
  Signal<const std::shared_ptr<VideoStatsReport>&> videoStats;
  Signal<uint32_t, const LinkQuality&> vosQualityUpdated;  // link id
  Signal<const VosSpeakerStat&> speakerStat;
  Signal<int, const VosStreamStatList&> vosQualityGrade;  // link id, what the server says of our streams
  Signal<bool, int, int> networkChanged;  // whether "IPv6 only" changed, old and new network type
  Signal<bool, uint32_t, int, int, int> firstVideoFrame;    // local, uid, width, height, elapsed ms
  Signal<uint32_t, int, int, int> firstRemoteVideoDecoded;  // uid, width, height, elapsed ms
  Signal<uint32_t, int> switchVideoStream;                  // uid, stream type
  Signal<const VideoStreamSwitchEvent&> videoStreamSwitchEvent;
  Signal<bool> videoEnabled;
  Signal<const VideoSettings&> videoProfileApplied;  // it was chosen, or a camera or a share begins
  Signal<int, int> clientRoleChanged;                // old and new role
  Signal<> p2pOpen;
  // The arguments are uid, open time, the public address that each ICE server saw, and the local addresses.
  // Times of the direct path are wall-clock ms.
  Signal<uint32_t, uint64_t, const std::map<AddressEntry, AddressEntry>&, const std::vector<AddressEntry>&>
      p2pJoinIce;
  Signal<uint32_t, uint64_t, uint64_t> p2pStartStun;  // uid, open time, join time
  // The arguments are uid, the times of opening, joining and the start of the checks, and the peer's address.
  Signal<uint32_t, uint64_t, uint64_t, uint64_t, const std::string&> p2pStunSucceeded;
  // The same, but the last argument is the time of the first successful check.
  Signal<uint32_t, uint64_t, uint64_t, uint64_t, uint64_t> p2pSendDataBeginning;
  Signal<int> p2pSwitch;
  Signal<const P2pStunStat&> p2pStunStat;
  Signal<QueueStats&> collectCommandStats;   // receivers add theirs
  Signal<QueueStats&> collectCallbackStats;  // receivers add theirs
  Signal<> countersReported;
  Signal<const EndpointQuality&> endpointQuality;
  Signal<uint32_t, const PeerCodecSwitch&> codecSwitchRequested;
  Signal<const StreamMessageError&> streamMessageError;
  Signal<bool> playStreamState;  // true started, false stopped
};

}  // namespace vocta::rtc
