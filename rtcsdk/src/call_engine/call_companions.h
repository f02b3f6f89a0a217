#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string_view>

#include "protocol/link_packet.h"

// What may accompany a call, and what the call manager asks of it. A companion without a factory is absent:
// the call then goes on without it.
namespace vocta::rtc {

class CallContext;
struct PeerStateMessage;
struct WebAgentVideoStats;

// The way from one user to the other without a server. Operations answer whether the way took the packet.
class IDirectLink {
 public:
  virtual ~IDirectLink() = default;
  virtual bool isUsable() const = 0;
  virtual uint16_t peerDelay() const = 0;  // ms, 0 when unknown
  virtual uint32_t transferredBytes() const = 0;
  virtual bool sendVideoPacket(const VideoLinkPacket& packet) = 0;
  virtual bool sendPeerMessage(const PeerLinkPacket& packet) = 0;
  virtual bool sendStreamMessage(const StreamLinkPacket& packet) = 0;
  virtual bool sendStreamSync(uint16_t streamId, uint32_t counter, uint32_t lastSeq) = 0;
  virtual bool sendStreamResendRequest(std::string_view packed) = 0;
};

// Watches a call and adapts it to the network. The four packet operations stand in the call's filter chains:
// anything but 0 ends the packet's way.
class INetObserver {
 public:
  virtual ~INetObserver() = default;
  virtual int onOutgoingAudio(AudioLinkPacket& packet) = 0;
  virtual int onIncomingAudio(AudioLinkPacket& packet) = 0;
  virtual int onOutgoingVideo(VideoLinkPacket& packet) = 0;
  virtual int onIncomingVideo(VideoLinkPacket& packet) = 0;
  virtual void onPeerMessage(uint32_t uid, std::string_view message) = 0;
  virtual void onPeerState(uint32_t uid, const PeerStateMessage& state) = 0;
  virtual void reportNetworkQuality() = 0;
};

// Tells the report servers how the call went.
class ICallReporter {
 public:
  virtual ~ICallReporter() = default;
  // Whoever measures something fills the counters; `reportCounters` sends them.
  virtual std::span<int32_t> counters() = 0;
  virtual void reportCounters() = 0;
  virtual int reportWebAgentVideoStats(const WebAgentVideoStats& stats) = 0;
  // These report what the tactics engine tells: a text, and its packed audio and video reports. They return
  // -2 for an empty one.
  virtual int reportNetOb2(std::string_view text) = 0;
  virtual int reportNetOb3(std::string_view packed) = 0;
  virtual int reportNetOb4(std::string_view packed) = 0;
};

struct CallCompanions {
  template <class Companion>
  using Factory = std::function<std::unique_ptr<Companion>(CallContext&)>;

  Factory<IDirectLink> directLink = {};
  Factory<INetObserver> netObserver = {};
  Factory<ICallReporter> reporter = {};
};

}  // namespace vocta::rtc
