#include "modules/rtp_rtcp/back_channel/message_dispatcher.h"

#include <map>
#include <mutex>
#include <vector>

#include "common_rtp/byte_order.h"

namespace VoctaRTC {
namespace {

class MessageDispatcherImpl final : public MessageDispatcher {
 public:
  explicit MessageDispatcherImpl(UdpMessaging& messaging) : messaging_(messaging) {
    messaging_.StartReceive(this, kBackChannelDatagrams);
  }

  int RegHandler(MessageTypes type, IMessageHandler* handler) override {
    std::scoped_lock hold(handler_lock_);
    handlers_[type] = handler;
    return 0;
  }

  int SendBcMessage(uint32_t uid, const BackChannelMessage& message) override {
    std::scoped_lock hold(send_lock_);
    datagram_ = {static_cast<uint8_t>(message.marker), static_cast<uint8_t>(message.marker >> 8),
                 message.type, static_cast<uint8_t>(message.length),
                 static_cast<uint8_t>(message.length >> 8)};
    datagram_.insert(datagram_.end(), message.payload.begin(), message.payload.end());
    messaging_.Send("", 0, uid, datagram_);
    return 0;
  }

  int OnUdpMessage(std::span<const uint8_t> datagram) override {
    if (datagram.size() < BackChannelMessage::kHeaderSize) return -1;
    if (UdpMessaging::GetReceiverType(datagram) != kBackChannelDatagrams) return -1;
    const BackChannelMessage message{.type = datagram[2],
                                     .length = static_cast<uint16_t>(datagram[3] | datagram[4] << 8),
                                     .payload = datagram.subspan(BackChannelMessage::kHeaderSize)};
    const auto handler = handlers_.find(message.kind());
    if (handler == handlers_.end() || !handler->second || !message.IsWhole()) return -1;
    handler->second->OnMessage(message, static_cast<uint32_t>(datagram.size()));
    return 0;
  }

 private:
  UdpMessaging& messaging_;
  std::mutex handler_lock_;
  std::map<MessageTypes, IMessageHandler*> handlers_;
  std::mutex send_lock_;
  std::vector<uint8_t> datagram_;  // kept for its memory
};

}  // namespace

UdpReceiverType UdpMessaging::GetReceiverType(std::span<const uint8_t> datagram) {
  const bool marked =
      datagram.size() >= 2 && RtpUtility::BufferToUWord16(datagram.data()) == BackChannelMessage::kMarker;
  return marked ? kBackChannelDatagrams : kOtherDatagrams;
}

std::unique_ptr<MessageDispatcher> MessageDispatcher::Create(UdpMessaging* messaging) {
  return std::make_unique<MessageDispatcherImpl>(*messaging);
}

}  // namespace VoctaRTC
