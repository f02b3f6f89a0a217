/*
 * Stands in for the media engine, the call manager and the peer manager, so that one part of a
 * call can be tested without the others. The mocks hold no state and are not connected: a packet
 * given to one goes no further unless a test sets an action that passes it on. Each method is
 * marked `override`, so a signature that no longer fits its interface fails to compile instead of
 * going uncalled.
 */
#pragma once

#include <gmock/gmock.h>

#include "context/call_services.h"

// For tests: services that do nothing and answer 0 or false, unless told otherwise.
namespace vocta::rtc {

struct MockMediaEngine : MediaEngineControl {
  // The packet comes as a mutable reference, so an action set by a test works on the caller's own
  // object and may change it.
  MOCK_METHOD(int, onAudioPacket, (AudioLinkPacket&), (override));
  MOCK_METHOD(int, onVideoPacket, (VideoLinkPacket&), (override));
  MOCK_METHOD(int, onEngineMessage, (uint32_t, std::string&, bool), (override));
  MOCK_METHOD(int, startRender, (uint32_t), (override));
  MOCK_METHOD(int, setAudioCodec, (const AudioCodecSettings&), (override));
  MOCK_METHOD(int, setVideoSettings, (const VideoSettings&), (override));
  MOCK_METHOD(int, requestKeyFrame, (uint32_t), (override));
  // Unless a test sets an action, this returns 0 and leaves the reference as it was. The caller
  // then goes on with whatever it had in the variable, so a test that depends on the bitrate has
  // to fill it in, for example with `SetArgReferee<0>`.
  MOCK_METHOD(int, getSendTargetBitrate, (int32_t&), (override));
  MOCK_METHOD(int, switchVideoStream, (uint32_t, uint32_t), (override));
  MOCK_METHOD(int, setVideoMinimumPlayout, (uint32_t, int32_t), (override));
  MOCK_METHOD(int, setActualSendBitrate, (int32_t, int32_t), (override));
  MOCK_METHOD(int, updateEngineMode, (bool), (override));
  MOCK_METHOD(int, muteLocalAudio, (bool), (override));
  MOCK_METHOD(int, muteLocalVideo, (bool), (override));
  // By default the caller's event data stays as it was, though the returned 0 reads as success.
  MOCK_METHOD(int, getEngineEvents, (media::ChatEngineEventData&), (override));
};

struct MockCallManager : ICallManager {
  MOCK_METHOD(int, join, (const JoinChannelCommand&), (override));
  MOCK_METHOD(int, leave, (), (override));
  MOCK_METHOD(int, startEchoTest, (), (override));
  MOCK_METHOD(int, stopEchoTest, (), (override));
  MOCK_METHOD(int, requestClientRoleChange, (), (override));
  // Null by default, as are `streamCache` and `reporter` below. A test whose code follows one of
  // these pointers must first make it return an object, and keep that object alive as long as the
  // mock may be asked.
  MOCK_METHOD(PacketProcessor*, packetProcessor, (), (override));
  // Returns nothing, so an expectation on the call or an action that copies the packet is the way
  // to see what was sent.
  MOCK_METHOD(void, sendAudioPacket, (AudioLinkPacket&), (override));
  MOCK_METHOD(void, sendVideoPacket, (VideoLinkPacket&), (override));
  MOCK_METHOD(void, sendEngineMessage, (const std::string&, bool), (override));
  MOCK_METHOD(int, sendStreamMessage, (uint16_t, uint32_t, const std::string&), (override));
  MOCK_METHOD(int, sendStreamResendRequest, (const std::string&), (override));
  MOCK_METHOD(void, sendVideoRexferRequest, (uint32_t, uint32_t, const std::set<uint16_t>&, uint8_t),
              (override));
  MOCK_METHOD(int, sendTacticsMessage, (const std::string&), (override));
  MOCK_METHOD(void, onAudioPacket, (AudioLinkPacket&), (override));
  MOCK_METHOD(void, onVideoPacket, (VideoLinkPacket&), (override));
  MOCK_METHOD(void, onPeerMessage, (PeerLinkPacket&), (override));
  MOCK_METHOD(void, onStreamMessage, (StreamLinkPacket&), (override));
  MOCK_METHOD(void, onStreamMessageResend, (StreamLinkPacket&), (override));
  MOCK_METHOD(const StreamRexferCache*, streamCache, (), (const, override));
  MOCK_METHOD(void, onLinkStateChanged, (int, int), (override));
  MOCK_METHOD(void, onLinkJoined, (int), (override));
  MOCK_METHOD(void, updateRtt, (), (override));
  MOCK_METHOD(uint32_t, getJoinedLinkCount, (), (const, override));
  MOCK_METHOD(int, setLinkCount, (uint32_t), (override));
  MOCK_METHOD(int, shutDownLink, (int), (override));
  MOCK_METHOD(ICallReporter*, reporter, (), (const, override));
  // Empty by default, which is not the same as a figure of 0.
  MOCK_METHOD(std::optional<uint32_t>, cpuFigure, (), (const, override));
  // The default is an empty span with no counters to index. A test of code that writes counters
  // returns a span over an array of its own, which must outlive the calls.
  MOCK_METHOD(std::span<int32_t>, reportCounters, (), (override));
  MOCK_METHOD(int, reportWebAgentVideoStats, (const WebAgentVideoStats&), (override));
  MOCK_METHOD(void, onRemoteAudioStat, (const RemoteAudioStat&), (override));
  MOCK_METHOD(void, onVideoCodecStat, (const VideoStatsReport&), (override));
};

struct MockPeerManager : IPeerManager {
  MOCK_METHOD(int, onAudioPacket, (AudioLinkPacket&), (override));
  // The call manager's method of the same name returns nothing; this one has a result, 0 by
  // default.
  MOCK_METHOD(int, onVideoPacket, (VideoLinkPacket&), (override));
  MOCK_METHOD(int, onPeerMessage, (PeerLinkPacket&), (override));
  MOCK_METHOD(int, onStreamMessage, (StreamLinkPacket&), (override));
  MOCK_METHOD(int, onStreamMessageResend, (StreamLinkPacket&), (override));
  MOCK_METHOD(void, onStreamSync, (const VosStreamSync&), (override));
  MOCK_METHOD(size_t, peerCount, (), (const, override));
  // False by default while `peerCount` gives 0, so the two agree on an empty call. A test that
  // adds a peer has to set both, since neither is derived from the other.
  MOCK_METHOD(bool, hasPeer, (uint32_t), (override));
  MOCK_METHOD(uint64_t, lastVideoTime, (), (const, override));
  MOCK_METHOD(void, touchPeer, (uint32_t), (override));
  // An expectation that names arguments needs all three; `std::nullopt` matches a call whose last
  // one is empty.
  MOCK_METHOD(void, removePeer, (uint32_t, OfflineReason, std::optional<uint16_t>), (override));
  MOCK_METHOD(bool, setPeerDelay, (uint32_t, uint16_t), (override));
  // The default false comes with an untouched delay, and what `setPeerDelay` was given is not
  // remembered for it.
  MOCK_METHOD(bool, getPeerDelay, (uint32_t, uint16_t&), (override));
  MOCK_METHOD(void, setVideoStreamDelay, (int), (override));
  MOCK_METHOD(bool, setPeerAudioMuted, (uint32_t, bool), (override));
  MOCK_METHOD(bool, setPeerVideoMuted, (uint32_t, bool), (override));
  MOCK_METHOD(void, setPeerRemoteState, (uint32_t, uint32_t), (override));
  MOCK_METHOD(bool, getRequestedVideoStreamType, (uint32_t, int&), (override));
  MOCK_METHOD(bool, getVideoStreamType, (uint32_t, int&), (override));
  MOCK_METHOD(bool, hasVideoMark, (uint32_t, bool&), (override));
  // Not a mocked method: it adds no states, and a test can neither expect the call nor change what
  // it does.
  void getUserStates(std::vector<RemoteStreamState>&) override {}
  MOCK_METHOD(void, updatePeerVideoInfo, (const PeerVideoInfo&), (override));
  MOCK_METHOD(uint32_t, getPeerLinkValue, (uint32_t), (override));
  // By default the set stays as the caller passed it and the result is false.
  MOCK_METHOD(bool, collectLostAudioSeqs, (const AudioLinkPacket&, uint16_t, std::set<uint16_t>&),
              (override));
};

}  // namespace vocta::rtc
