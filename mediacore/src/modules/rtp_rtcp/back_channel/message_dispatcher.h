#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "modules/rtp_rtcp/back_channel/messages.h"

namespace VoctaRTC {

enum UdpReceiverType : int32_t { kOtherDatagrams = 0, kBackChannelDatagrams = 1, kUdpReceiverTypes };

class IUdpMessagingCallback {
 public:
  virtual ~IUdpMessagingCallback() = default;
  // Returns 0 when the datagram was taken, else -1.
  virtual int OnUdpMessage(std::span<const uint8_t> datagram) = 0;
};

// The datagram layer below a dispatcher.
class UdpMessaging {
 public:
  static UdpReceiverType GetReceiverType(std::span<const uint8_t> datagram);

  virtual ~UdpMessaging() = default;
  virtual int Send(std::string_view address, int port, uint32_t uid, std::span<const uint8_t> datagram) = 0;
  virtual int StartReceive(IUdpMessagingCallback* receiver, UdpReceiverType type) = 0;
  virtual int StopReceive(UdpReceiverType type) = 0;
};

class IMessageHandler {
 public:
  virtual ~IMessageHandler() = default;
  // Called with whole messages only.
  virtual void OnMessage(const BackChannelMessage& message, uint32_t datagram_length) = 0;
};

// Turns messages into datagrams, and datagrams into calls of handlers. A datagram without the marker, without
// a handler or shorter than its message is refused.
class MessageDispatcher : public IUdpMessagingCallback {
 public:
  // The dispatcher registers itself for the back-channel datagrams of `messaging`.
  static std::unique_ptr<MessageDispatcher> Create(UdpMessaging* messaging);

  // One handler for each type; all are registered before the first datagram arrives. Returns 0.
  virtual int RegHandler(MessageTypes type, IMessageHandler* handler) = 0;
  // Returns 0, whatever becomes of the datagram.
  virtual int SendBcMessage(uint32_t uid, const BackChannelMessage& message) = 0;
};

}  // namespace VoctaRTC
