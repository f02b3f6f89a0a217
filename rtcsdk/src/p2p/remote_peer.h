#pragma once

#include <bitset>
#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "call_engine/streams/seq_history.h"
#include "call_engine/streams/stream_message_screener.h"
#include "call_engine/streams/video_stream.h"
#include "p2p/peer_receive_stat.h"
#include "protocol/link_packet.h"

namespace vocta::rtc {

class CallContext;

// What is known of a remote user's media. The first two are this user's wishes, the others the remote user's
// doing.
enum PeerStateBit : size_t {
  kLocalAudioMuted,
  kLocalVideoMuted,
  kRemoteAudioMuted,
  kRemoteVideoMuted,
  kVideoMark,  // of the last video packet
  kRemoteVideoEnabled,
};
using PeerState = std::bitset<6>;

// When something of a user's came, and when it was made by the user's own clock, if that is known.
struct PeerMoment {
  // Whether something else of the user's was made before it, and comes only now.
  bool hasOvertaken(uint16_t otherClock) const;

  uint64_t receivedMs = 0;  // steady clock; 0 for never
  std::optional<uint16_t> senderClock;
};

// One remote user of a call: sorts out what came before, and measures the rest. The packet operations answer
// 0 for a packet that goes on, and 1 for one that ends here.
class RemotePeer {
 public:
  RemotePeer(CallContext& context, uint32_t uid);

  int onAudioPacket(const AudioLinkPacket& packet);
  int onVideoPacket(const VideoLinkPacket& packet);
  int onPeerMessage(const PeerLinkPacket& packet);
  int onStreamMessage(const StreamLinkPacket& packet);
  int onStreamMessageResend(const StreamLinkPacket& packet);
  void onStreamSync(uint16_t streamId, uint32_t lastSeq);

  void houseKeep(uint64_t nowMs, bool thorough);
  void reportStats(uint64_t nowMs);
  void sendStreamResendRequests(uint64_t nowMs);

  // These are for live broadcasting. The first begins anew with the user's video.
  void resetVideoStream();
  void setVideoStreamDelay(int baseMs);
  // Returns the packets to ask for, when this one came after `lastSeq`.
  std::vector<uint16_t> detectAudioLoss(const AudioLinkPacket& packet, uint16_t lastSeq);

  // Answers whether the bit was another before.
  bool setState(PeerStateBit bit, bool value) {
    const bool changed = state[bit] != value;
    state[bit] = value;
    // Earlier builds go on numbering a muted user's voice packets, though they don't send them.
    if (changed && bit == kRemoteAudioMuted) m_audioStat.reset();
    return changed;
  }

  // Does the same for what the user's own messages say. The application has forgotten a user who left, so it
  // counts as a change, too, when a user who comes back is still muted.
  bool setRemoteState(PeerStateBit bit, bool value) {
    const bool wasForgotten = forgottenState[bit];
    forgottenState[bit] = false;
    return setState(bit, value) || wasForgotten;
  }

  PeerState state;
  PeerState forgottenState;  // what was set when the user left, until it is said again
  PeerMoment firstPacket;
  PeerMoment lastMessage;
  PeerMoment videoEnd;  // of the last message that the video is off
  uint64_t lastActivityMs = 0;
  uint16_t delayMs = 0;       // from the user to the media server
  uint8_t audioLateRate = 0;  // percent of the voice packets that were lost or 800 ms late
  int requestedStreamType;
  int currentStreamType = 0;
  uint32_t linkValue = 0;
  uint16_t width = 0;
  uint16_t height = 0;
  uint16_t frameRate = 0;

 private:
  struct DataStream {
    DataStream(CallContext& context, uint32_t uid, uint16_t id) : screener(context, uid, id) {}

    StreamMessageScreener screener;
    PeerReceiveStat<ReceiveStat2> stat;
  };

  // The times at which something was asked for, first and last.
  struct Request {
    uint64_t firstMs;
    uint64_t lastMs;
    uint16_t senderClock;  // of the packet that showed the gap
  };

  // Where a video packet stands in its stream.
  struct VideoPlace {
    uint16_t seq = 0;
    uint32_t frameNumber = 0;
    uint8_t framePackets = 0;  // 0 when it isn't known
    uint8_t packetIndex = 0;
  };

  bool isLive() const;
  bool isAudioMuted() const;
  // Returns how long to wait before something lost is asked for again.
  uint16_t requestIntervalMs() const;
  bool isOutdatedAnswer(const AudioLinkPacket& packet) const;
  void switchVideoStream(int type);
  uint32_t countOthersBefore(const VideoLinkPacket& packet);
  int screen(const StreamLinkPacket& packet, bool isResent);

  CallContext& m_context;
  const uint32_t m_uid;
  SeqHistory m_audioHistory;
  std::unordered_map<uint16_t, Request> m_audioRequests;  // for what is still missing
  uint64_t m_audioAnswerMs = 0;                           // how long the last answer took
  SeqHistory m_videoHistory;
  SeqHistory m_messageHistory;
  std::unique_ptr<VideoStream> m_videoStream;  // in live broadcasting, in place of the video history
  PeerReceiveStat<ReceiveStat> m_audioStat;
  PeerReceiveStat<ReceiveStat> m_videoStat;
  VideoPlace m_newestVideo;
  std::unordered_map<uint16_t, DataStream> m_dataStreams;
};

}  // namespace vocta::rtc
