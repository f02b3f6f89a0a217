#include "tactics/create_net_observer.h"

#include "tactics/broadcasting/net_observer.h"
#include "tactics/net_observer.h"

namespace vocta::rtc::netob {

std::unique_ptr<INetObserver> createNetObserver(CallContext& call) {
  const int32_t profile = call.parameters().session.channelProfile();
  if (profile == kChannelCommunication) return std::make_unique<NetObserver>(call);
  if (profile == kChannelLiveBroadcasting && call.clientRole() == kRoleBroadcaster)
    return std::make_unique<broadcasting::NetObserver>(call);
  return nullptr;
}

}  // namespace vocta::rtc::netob
